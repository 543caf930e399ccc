#include "assembler/chips/special_registers.h"

namespace {

constexpr std::string_view firstGeneration[] = {
    "B_IP_0",   "B_LBEG", "B_LEND", "B_MREPS", "B_STATE", "B_RFB",  "I_STATE", "S_STATE", //
    "V_STATE",  "S_ACC",  "V_ACC0", "V_ACC1",  "V_ACC2",  "V_ACC3", "NONE",    "I_AE",    //
    "F_AE",     "C_CSI",  "C_CMU0", "C_CMU1",  "B_SREPS", "NONE",   "NONE",    "NONE",    //
    "ISR_STAT", "ISR_RA", "ISR_SA", "P_CFG",   "P_SVID",  "NONE",   "P_GPI",   "P_GPR",
};

constexpr std::string_view secondGeneration[] = {
    "B_IP_0",   "B_LBEG",  "B_LEND",  "B_MREPS", "B_STATE", "B_RFB",   "V_ACC00", "V_ACC01", //
    "V_ACC02",  "V_ACC03", "V_ACC10", "V_ACC11", "V_ACC12", "V_ACC13", "NONE",    "I_AE",    //
    "F_AE",     "C_CSI",   "C_CMU0",  "C_CMU1",  "B_SREPS", "S_ACC0",  "S_ACC1",  "C_STATE", //
    "ISR_STAT", "ISR_RA",  "ISR_SA",  "P_CFG",   "P_SVID",  "P_VERS",  "P_GPI",   "P_GPR",
};

constexpr std::string_view fourthGeneration[] = {
    "P_GPR",    "P_GPI",    "P_GPO",     "P_ID",      "P_CFG",     "B_ISR_SA",  "B_ISR_RA",  "B_SREPS",   //
    "B_MREPS",  "B_LBEG",   "B_LEND",    "B_IP",      "B_STS",     "B_CFG",     "I_STS",     "I_CCR",     //
    "S_ACC0",   "S_ACC1",   "S_STS",     "S_CCR",     "C_STS",     "C_CCR0",    "C_CCR1",    "C_CCR2",    //
    "C_CCR3",   "C_CCR4",   "C_CCR5",    "C_CCR6",    "C_CCR7",    "UNUSED0",   "UNUSED1",   "V_STS",     //
    "V_ACC0_0", "V_ACC0_1", "V_ACC0_2",  "V_ACC0_3",  "V_ACC0_4",  "V_ACC0_5",  "V_ACC0_6",  "V_ACC0_7",  //
    "V_ACC0_8", "V_ACC0_9", "V_ACC0_10", "V_ACC0_11", "V_ACC0_12", "V_ACC0_13", "V_ACC0_14", "V_ACC0_15", //
    "V_ACC1_0", "V_ACC1_1", "V_ACC1_2",  "V_ACC1_3",  "V_ACC1_4",  "V_ACC1_5",  "V_ACC1_6",  "V_ACC1_7",  //
    "V_ACC1_8", "V_ACC1_9", "V_ACC1_10", "V_ACC1_11", "V_ACC1_12", "V_ACC1_13", "V_ACC1_14", "V_ACC1_15",
};

static_assert(std::size(firstGeneration) == 32 && std::size(secondGeneration) == 32 &&
              std::size(fourthGeneration) == 64);

} // namespace

constinit const RegisterNameTable firstGenerationRegisters = firstGeneration;
constinit const RegisterNameTable secondGenerationRegisters = secondGeneration;
constinit const RegisterNameTable fourthGenerationRegisters = fourthGeneration;

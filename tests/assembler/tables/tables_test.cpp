// Landmarks of the generated tables: where an entry has moved, one of these notices.
#include "assembler/tables/forms.h"
#include "assembler/tables/resources.h"
#include "assembler/tables/timings.h"

#include <gtest/gtest.h>

#include <set>
#include <string>

using namespace tables;

// Looks up entries with known answers in the generated tables of instruction forms, timings and
// resource names, and checks rules that hold across whole tables. Forms and timings are both found
// by mnemonic, as spans whose order is part of what is tested. The two sides meet in the
// mnemonics, which must agree for the newest chips, and in the resource ids that a timing entry
// carries and a family's name table turns into names. The tests share no state, so they can run in
// any order.
TEST(Forms, OfOneMnemonicAreInTheOrderOfTrying) {
    std::span<const InstructionForm> found = findForms(FormTableId::CV8120xx, "BRU.SWP");
    // Has to stop the test on a mismatch, because the lines below index both entries and would
    // read past a shorter span.
    ASSERT_EQ(found.size(), 2u);
    EXPECT_EQ(found[0].width(), 24);
    EXPECT_EQ(found[1].width(), 28);
    EXPECT_EQ(found[1].field(2).kind, FieldKind::IntegerRead);
    EXPECT_EQ(found[1].field(2).value, 1u);
    // A mere prefix of an existing mnemonic must not match, so the lookup has to compare whole
    // names.
    EXPECT_FALSE(hasMnemonic(FormTableId::CV8120xx, "BRU.SW"));
    EXPECT_FALSE(hasMnemonic(FormTableId::CV8120xx, "ZZZ"));
}

// What a form consists of, and of its twin for the second load-store unit.
static std::string describe(InstructionForm form, bool asTwin) {
    std::string text(form.mnemonic());
    // Position 3 is the unit's digit, so LSU0.STO.64 becomes LSU1.STO.64. This needs a mnemonic of
    // at least four characters, which holds because the caller asks for a twin only of names
    // starting with LSU0.
    if (asTwin)
        text[3] = '1';
    for (size_t i = 0; i < form.fieldCount(); ++i) {
        EncodingField field = form.field(i);
        // The twins differ in the value of their last field, which is 7 higher in the second unit:
        // a final 3 is described as 10. Earlier fields have to be equal.
        uint32_t value = field.value + (asTwin && i + 1 == form.fieldCount() ? 7 : 0);
        // The separators keep neighbouring numbers apart; without them kind 1 with value 23 would
        // read like kind 12 with value 3.
        text += " " + std::to_string(int(field.kind)) + ":" + std::to_string(value) + ":" +
                std::to_string(field.width);
    }
    return text;
}

TEST(Forms, OfTheLoadStoreUnitsAreTwins) {
    for (FormTableId table : {FormTableId::Kalmira2, FormTableId::KT7x8x, FormTableId::CV6130xx,
                              FormTableId::CV6470xx, FormTableId::CV8120xx, FormTableId::CV9240xx}) {
        // Multisets ignore the order in the table but still count duplicates, so a form listed
        // twice for one unit and once for the other makes the comparison fail.
        std::multiset<std::string> twins, second;
        for (InstructionForm form : forms(table)) {
            if (form.mnemonic().starts_with("LSU0"))
                twins.insert(describe(form, true));
            // LSU1.LDD64.H is left out because it has no counterpart in the first unit. Should
            // LSU0 gain one, its description would stand in twins alone and the comparison would
            // fail.
            if (form.mnemonic().starts_with("LSU1") && form.mnemonic() != "LSU1.LDD64.H")
                second.insert(describe(form, false));
        }
        EXPECT_EQ(twins, second) << int(table);
    }
    // Each unit tries them in its own order, which decides what is said about an operand that fits none.
    EXPECT_EQ(findForms(FormTableId::CV6470xx, "LSU0.STO.64")[0].fieldCount(), 5u);
    // The comparison above is blind to order, so the differing first forms are checked here: five
    // fields for one unit, six for the other.
    EXPECT_EQ(findForms(FormTableId::CV6470xx, "LSU1.STO.64")[0].fieldCount(), 6u);
}

TEST(Forms, OfChipsWithoutVectorUnitNameNoVectorRegister) {
    for (FormTableId table : {FormTableId::CV6130xx_nn, FormTableId::CV6470xx_nn})
        for (InstructionForm form : forms(table)) {
            EXPECT_FALSE(form.mnemonic().starts_with("VAU")) << form.mnemonic();
            for (size_t i = 0; i < form.fieldCount(); ++i) {
                FieldKind kind = form.field(i).kind;
                // Relies on the order of the enumerators: a vector kind declared outside this
                // range would go unnoticed.
                EXPECT_FALSE(kind >= FieldKind::VectorRead && kind <= FieldKind::VectorPartWrite)
                    << form.mnemonic();
            }
        }
}

// The older chips have instructions without any.
TEST(Timings, OfTheNewestChipsAreComplete) {
    const std::pair<FormTableId, TimingTableId> chips[] = {
        {FormTableId::CV8120xx, TimingTableId::CV8120xx},
        {FormTableId::CV9240xx, TimingTableId::CV9240xx},
    };
    // Both directions are needed: the first loop finds forms without timing, the second finds
    // timings whose mnemonic has no form.
    for (auto [table, timings] : chips) {
        for (InstructionForm form : forms(table))
            EXPECT_FALSE(findAnalyzerEntries(timings, form.mnemonic()).empty()) << form.mnemonic();
        for (AnalyzerEntry entry : analyzerEntries(timings))
            EXPECT_TRUE(hasMnemonic(table, entry.mnemonic())) << entry.mnemonic();
    }
}

TEST(Timings, AreFoundFromTheShortestFormat) {
    std::span<const AnalyzerEntry> found = findAnalyzerEntries(TimingTableId::CV6470xx, "BRU.SWP");
    ASSERT_EQ(found.size(), 2u);
    EXPECT_EQ(found[0].format(), "i");
    EXPECT_EQ(found[1].format(), "ii");
    EXPECT_EQ(found[1].flags(), 0x20u);
    // Counts from zero, so this is the fifth use. Its first holds a resource id, which has a name
    // only in the table of the matching family.
    ResourceUse port = found[1].use(4);
    EXPECT_EQ(ResourceNameTable(ResourceFamily::Third)[port.first].name, "IRFwp2");
    EXPECT_EQ(port.fromCycle, 5);
    EXPECT_TRUE(findAnalyzerEntries(TimingTableId::CV6470xx, "BRU.SW").empty());
}

// The uses of operands stand in the order of the operands, and an instruction writes its first ones.
TEST(Timings, HaveWrittenOperandsFirst) {
    for (TimingTableId table : {TimingTableId::KT7xxx, TimingTableId::KT7x8x, TimingTableId::CV6470xx,
                                TimingTableId::CV8120xx, TimingTableId::CV9240xx})
        for (const AnalyzerEntry &entry : analyzerEntries(table)) {
            // Starts anew for each entry, since the order of reads and writes matters only within
            // one instruction.
            bool isReadBefore = false;
            // Operand uses have a negative first and stand at the front; the loop ends at the
            // first use that names a resource id instead.
            for (size_t i = 0; i < entry.useCount() && entry.use(i).first < 0; ++i) {
                // Stays set once a read was seen. Write, write, read passes, whereas write, read,
                // write fails at the third use.
                isReadBefore |= entry.use(i).kind == UseKind::Read;
                EXPECT_FALSE(isReadBefore && entry.use(i).kind == UseKind::Write) << entry.mnemonic();
            }
        }
    for (const AnalyzerEntry &store : findAnalyzerEntries(TimingTableId::CV6470xx, "LSU1.STA.64"))
        EXPECT_EQ(store.use(0).last, 1) << store.format();
}

// Ids are meaningful only within a family: P_GPR is 654 in the second and 653 in the third.
TEST(Resources, KeepTheirIds) {
    const struct {
        ResourceFamily family;
        const char *name;
        int id;
    } landmarks[] = {
        {ResourceFamily::First, "V31.3", 167},       {ResourceFamily::First, "CCCMU15", 241},
        {ResourceFamily::First, "ISR_STAT", 250},    {ResourceFamily::First, "B_RFB.BASE", 251},
        {ResourceFamily::Second, "V31.15", 551},     {ResourceFamily::Second, "V_ACC03", 610},
        {ResourceFamily::Second, "P_GPR", 654},      {ResourceFamily::Third, "S_ACC1", 639},
        {ResourceFamily::Third, "P_GPR", 653},       {ResourceFamily::Fourth, "S_CCR_CC3", 2188},
        {ResourceFamily::Fourth, "V_STS_CI0", 2270}, {ResourceFamily::Fourth, "V_ACC1_15", 2311},
        {ResourceFamily::Fourth, "B_RFB", 2312},
    };
    for (const auto &landmark : landmarks)
        EXPECT_EQ(ResourceNameTable(landmark.family).find(landmark.name), landmark.id) << landmark.name;
}

// Goes the other way, from a position to a range of ids. The last id is inclusive, so C_CMU1 from
// 234 to 241 covers eight resources and ISR_STAT from 250 to 250 covers one.
TEST(Resources, StandBehindTheSpecialRegisters) {
    const struct {
        ResourceFamily family;
        int position;
        const char *name;
        int firstId;
        int lastId;
    } ranges[] = {
        {ResourceFamily::First, 19, "C_CMU1", 234, 241},
        {ResourceFamily::First, 31, "ISR_STAT", 250, 250},
        {ResourceFamily::Second, 5, "B_RFB", 605, 606},
        {ResourceFamily::Second, 14, "--", 0, 0},
        {ResourceFamily::Third, 23, "C_STATE", 640, 645},
        {ResourceFamily::Third, 31, "P_GPR", 653, 653},
        {ResourceFamily::Fourth, 13, "B_CFG", 2160, 2161},
        {ResourceFamily::Fourth, 61, "V_ACC1_15", 2311, 2311},
    };
    for (const auto &expected : ranges) {
        TrfResourceRange range = TrfResourceMap(expected.family)[expected.position];
        EXPECT_EQ(range.name, expected.name);
        EXPECT_EQ(range.firstId, expected.firstId) << expected.name;
        EXPECT_EQ(range.lastId, expected.lastId) << expected.name;
    }
    // Position 61, checked above, is therefore the last one.
    EXPECT_EQ(TrfResourceMap(ResourceFamily::Fourth).size(), 62);
}

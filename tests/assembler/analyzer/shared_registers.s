/* What instructions may do with the same registers and ports in one cycle.

RUN: not orvaAsm --cv 6540xx %s -o %t.o 2>&1 | FileCheck %s --implicit-check-not=conflicting
*/
.code .text

/* Two read through one port if one of them reads what the other reads, or a part of it. */
LSU1.LD.32 I1, V3.2 || VAU.ADD.I16 V1, V3, V2
NOP 9
VAU.ADD.I16 V1, V3, V2 || LSU1.LD.32 I1, V3.2
NOP 9
VAU.ADD.I16 V1, V3, V2 || LSU1.LD.32 I1, V4.2
NOP 9
/* CHECK: ERROR: Instruction VAU.ADD.I16 is conflicting: {{$}}
   CHECK-NEXT: VRFrp1 is already used at this cycle by LSU1.LD.32 at line [[#@LINE-3]].
*/

/* Elements of one register are apart, in registers with two digits too. */
LSU0.CP.32 V12.1, I5 || LSU1.CP.32 V12.2, I6
NOP 9

/* Each writes its half of the register. */
LSU0.LDIL I1, 5 || LSU1.LDIH I1, 5
NOP 9
LSU0.LDIH I1, 5 || LSU1.LDIL I1, 5
NOP 9
LSU0.LDIH I1, 5 || LSU1.LDIH I1, 5
NOP 9
/* CHECK-NEXT: ERROR: Instruction LSU0.LDIH is conflicting: {{$}}
   CHECK-NEXT: I1 is already written at this cycle by LSU1.LDIH at line [[#@LINE-3]].
*/

/* An address that counts on is read in the first cycle and written in the next. */
LSU0.LDI.32 I2, I3 || IAU.ADD I3, I4, I5
NOP 9
LSU0.LDI.32 I2, I3
IAU.ADD I3, I4, I5
NOP 9
/* CHECK-NEXT: ERROR: Instruction IAU.ADD is conflicting: {{$}}
   CHECK-NEXT: I3 is already written at this cycle by LSU0.LDI.32 at line [[#@LINE-4]].
*/

/* Behind the last register comes the first. */
LSU0.CP.32 V1.1, I5 || CMU.CPZV V31, 1
NOP 9
LSU0.CP.32 V0.1, I5 || CMU.CPZV V31, 1
NOP 9
/* CHECK-NEXT: ERROR: Instruction LSU0.CP.32 is conflicting: {{$}}
   CHECK-NEXT: V0.1 is already written at this cycle by CMU.CPZV at line [[#@LINE-3]].
*/

/* A row is written to half a register, and a column to more than its element. */
LSU0.CP.8 V1.7, I4.0 || CMU.CPVCR.X16 V1.H, V5.0
NOP 9
LSU0.CP.8 V1.15, I4.0 || CMU.CPVCR.X16 V1.H, V5.0
NOP 9
LSU0.CP.8 V1.7, I4.0 || CMU.CPVRC.X16 V1.0, V5.0
NOP 9
/* CHECK-NEXT: ERROR: Instruction LSU0.CP.8 is conflicting: {{$}}
   CHECK-NEXT: V1.1 is already written at this cycle by CMU.CPVCR.X16 at line [[#@LINE-5]].
   CHECK-NEXT: ERROR: Instruction LSU0.CP.8 is conflicting: {{$}}
   CHECK-NEXT: V1.3 is already written at this cycle by CMU.CPVRC.X16 at line [[#@LINE-5]].
*/

/* The second operand counts the special registers behind the first, B_MREPS. Those of loops change a cycle
later. */
CMU.CPZT B_MREPS, 0
BRU.RPI I5
NOP 9
CMU.CPZT B_MREPS, 1 || BRU.RPI I5
NOP 9
CMU.CPZT B_MREPS, 1
BRU.RPI I5
/* CHECK-NEXT: ERROR: Instruction BRU.RPI is conflicting: {{$}}
   CHECK-NEXT: B_STATE.SLINF is already written at this cycle by CMU.CPZT at line [[#@LINE-3]].
   CHECK-NEXT: ERROR: Instruction BRU.RPI is conflicting: {{$}}
   CHECK-NEXT: B_STATE.SLOOP is already written at this cycle by CMU.CPZT at line [[#@LINE-5]].
*/

/* Vector registers of 64 bytes. Their elements are apart from each other, whatever their width, but not from the
register.

RUN: not orvaAsm --cv 8120xx %s -o %t.o 2>&1 | FileCheck %s
RUN: not orvaAsm --cv 9240xx %s -o %t.o 2>&1 | FileCheck %s
*/
.code .text
LSU0.CP.16 V3.5, V7.1 || LSU1.CP.16 V3.6, V8.1
NOP 9
LSU0.LDO.32 V3.0, I7, 0 || LSU1.LDO.32 V3.1, I7, 4
NOP 9
LSU0.LDO.64 V3.6, I7, 8 || LSU1.LDO.64 V3.7, I7, 16
NOP 9
LSU0.CP.16 V3.5, V7.1 || LSU1.CP.16 V3.5, V8.1
NOP 9
LSU0.LDO.64 V3.6, I7, 8 || LSU1.LDO.64 V3.6, I7, 16
NOP 9
LSU0.CP.512 V3, V7 || LSU1.CP.32 V3.13, V8.1
NOP 9
/* CHECK: ERROR: Instruction LSU0.CP.16 is conflicting: {{$}}
   CHECK-NEXT: V3.5 is already written at this cycle by LSU1.CP.16 at line [[#@LINE-7]].
   CHECK-NEXT: ERROR: Instruction LSU0.LDO.64 is conflicting: {{$}}
   CHECK-NEXT: V3.6 is already written at this cycle by LSU1.LDO.64 at line [[#@LINE-7]].
   CHECK-NEXT: ERROR: Instruction LSU0.CP.512 is conflicting: {{$}}
   CHECK-NEXT: V3.13 is already written at this cycle by LSU1.CP.32 at line [[#@LINE-7]].
*/

/* Elements of different widths meet where they have bytes in common, however their numbers are written. */
LSU0.CP.128 V1.0, V2.0 || LSU1.CP.32 V1.0x3, I3
NOP 9
LSU0.CP.128 V1.0, V2.0 || LSU1.CP.32 V1.4, I3
NOP 9
LSU0.CP.8 V1.63, V2.0 || CMU.CP.256.F32.F16 V1.1, V2
NOP 9
LSU0.CP.8 V1.31, V2.0 || CMU.CP.256.F32.F16 V1.1, V2
NOP 9
/* CHECK-NEXT: ERROR: Instruction LSU0.CP.128 is conflicting: {{$}}
   CHECK-NEXT: V1.3 is already written at this cycle by LSU1.CP.32 at line [[#@LINE-9]].
   CHECK-NEXT: ERROR: Instruction LSU0.CP.8 is conflicting: {{$}}
   CHECK-NEXT: V1.1 is already written at this cycle by CMU.CP.256.F32.F16 at line [[#@LINE-7]].
*/

/* An instruction writes the whole register that it names without an element, and CPZV those behind it too. */
LSU0.CP.16 V1.31, V2.0 || CMU.CP.512 V1, V3
NOP 9
LSU0.CP.32 V3.15, I3 || CMU.CPZV V1, 2
NOP 9
LSU0.CP.32 V4.0, I3 || CMU.CPZV V1, 2
NOP 9
/* CHECK-NEXT: ERROR: Instruction LSU0.CP.16 is conflicting: {{$}}
   CHECK-NEXT: V1.0 is already written at this cycle by CMU.CP.512 at line [[#@LINE-7]].
   CHECK-NEXT: ERROR: Instruction LSU0.CP.32 is conflicting: {{$}}
   CHECK-NEXT: V3.15 is already written at this cycle by CMU.CPZV at line [[#@LINE-7]].
*/

/* Of two whole registers is told what the timings of both count. */
CMU.CEX.I32 V1, V2, V3, V4 || VAU.ADD.I32 V1, V5, V6
NOP 9
/* CHECK-NEXT: ERROR: Instruction CMU.CEX.I32 is conflicting: {{$}}
   CHECK-NEXT: V1.0 is already written at this cycle by VAU.ADD.I32 at line [[#@LINE-3]].
*/

/* What reads an element shares the port of what reads its register. */
SAU.EXP I1, V3.31 || CMU.CMVV.F32 V3, V5
NOP 9
SAU.EXP I1, V4.31 || CMU.CMVV.F32 V3, V5
NOP 9
/* CHECK-NEXT: ERROR: Instruction SAU.EXP is conflicting: {{$}}
   CHECK-NEXT: VRFrp2 is already used at this cycle by CMU.CMVV.F32 at line [[#@LINE-3]].
   CHECK-NOT: ERROR
*/

/* This writes a vector register and no other. */
CMU.COMPRESS.X16 V1, V2, I30
IAU.ADD I5, I6, I7

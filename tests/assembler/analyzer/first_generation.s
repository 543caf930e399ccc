/* The first generation shares one adder, and its accumulators delay what reads them in the next cycle.

RUN: not orvaAsm --cv kt7310 -Wall -Wno-40 %s -o %t.o 2>&1 | FileCheck %s
*/
.code .text
SAU.ADD.F16 I1, I2, I3
VAU.ADD.I16 V1, V2, V3
NOP 9
/* CHECK: ERROR: Instruction VAU.ADD.I16 is conflicting: {{$}}
   CHECK-NEXT: A shared resource is already used at this cycle by SAU.ADD.F16 at line [[#@LINE-4]]. in file
*/
/* The element of a row is its half of the register. */
LSU0.CP V1.1, I4 || CMU.CPVCR.X16 V1.1, V5.0
NOP 9
LSU0.CP V1.3, I4 || CMU.CPVCR.X16 V1.1, V5.0
NOP 9
/* CHECK-NEXT: ERROR: Instruction LSU0.CP is conflicting: {{$}}
   CHECK-NEXT: V1.3 is already written at this cycle by CMU.CPVCR.X16 at line [[#@LINE-3]]. in file
*/
VAU.MACP.F32 V2, V3
VAU.MACPW.F32 V1, V2, V3
NOP 7
VAU.ADD.I16 V1, V2, V3
NOP 19
VAU.MACP.F32 V2, V3
NOP
VAU.MACPW.F32 V1, V2, V3
NOP 7
VAU.ADD.I16 V1, V2, V3
NOP 9
/* CHECK: ERROR: Instruction VAU.ADD.I16 is conflicting: {{$}}
   CHECK-NEXT: V1.0 is already written at this cycle by VAU.MACPW.F32 at line [[#@LINE-11]]. in file
   CHECK-NOT: line [[#@LINE-6]]. in file
*/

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
   CHECK-NOT: ERROR
*/

/* This writes a vector register and no other. */
CMU.COMPRESS.X16 V1, V2, I30
IAU.ADD I5, I6, I7

/* Operands for which an instruction has an encoding but no timing, and elements of wide vector registers.

RUN: not orvaAsm --cv 8120xx %s -o %t.o 2>&1 | FileCheck %s
RUN: not orvaAsm --cv 9240xx %s -o %t.o 2>&1 | FileCheck %s
*/
.code .text
CMU.CP.128.U16.U8 V1.0, I4
NOP 9
/* CHECK: ERROR: The CMU.CP.128.U16.U8 doesn't match the "cc" format from the instruction table  in file <{{.*}}formats.s> at line [[#@LINE-2]]
*/
/* Elements of one register are apart from each other, whatever their width. */
LSU0.CP.16 V3.5, V7.1 || LSU1.CP.16 V3.6, V8.1
NOP 9
LSU0.LDO.64 V3.6, I7, 8 || LSU1.LDO.64 V3.7, I7, 16
NOP 9
LSU0.CP.16 V3.5, V7.1 || LSU1.CP.16 V3.5, V8.1
NOP 9
LSU0.LDO.64 V3.6, I7, 8 || LSU1.LDO.64 V3.6, I7, 16
NOP 9
/* CHECK-NEXT: ERROR: Instruction LSU0.CP.16 is conflicting: {{$}}
   CHECK-NEXT: V3.5 is already written at this cycle by LSU1.CP.16 at line [[#@LINE-5]].
   CHECK-NEXT: ERROR: Instruction LSU0.LDO.64 is conflicting: {{$}}
   CHECK-NEXT: V3.6 is already written at this cycle by LSU1.LDO.64 at line [[#@LINE-5]].
   CHECK-NOT: conflicting
*/

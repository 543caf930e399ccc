/* Operands for which an instruction has an encoding but no timing.

RUN: not orvaAsm --cv kt7x8x %s -o %t.o 2>&1 | FileCheck %s
*/
.code .text
BRU.RPIM 100 || CMU.CP.64.U8.U16 I16, V8.1
NOP 9
/* CHECK: ERROR: The CMU.CP.64.U8.U16 doesn't match the "ii" format from the instruction table  in file <{{.*}}formats.s> at line [[#@LINE-2]]
*/

/* Nobody minds them where nothing else happens, */
CMU.CP.128.U32.F32 V1, I11
NOP 9
/* but they are told first if something does. */
CMU.CP.128.U32.F32 V1, I11
CMU.ALIGNVEC V1, V2, V3, 4
NOP 9
CMU.CP.128.U32.F32 V1, I11
LSU0.CP.128 V1, V3
NOP 9
/* CHECK-NEXT: ERROR: Invalid register parameter 4 from the CMU.CP.128.U32.F32 instruction in file <{{.*}}formats.s> at line [[#@LINE-6]]
   CHECK: ERROR: The CMU.CP.128.U32.F32 doesn't match the "vv" format from the instruction table  in file <{{.*}}formats.s> at line [[#@LINE-4]]
*/

/* That says nothing of other operands. */
CMU.CP.128.U32.F32 V1, V2
LSU0.CP.128 V1, V3
/* CHECK: ERROR: Instruction LSU0.CP.128 is conflicting: {{$}}
   CHECK-NEXT: V1.0 is already written at this cycle by CMU.CP.128.U32.F32 at line [[#@LINE-3]].
*/

/* An instruction without timings ends the analysis of the whole file, also of what came before.

RUN: orvaAsm --cv 6540xx %s -o %t.o 2>&1 | FileCheck %s
RUN: orvaAsm --cv 6540xx -a %s -o %t.a.o && cmp %t.o %t.a.o

So does one that moves the end of a loop.

RUN: sed '/^CMU.CLAMP/cCMU.CPIT B_LEND, I1' %s > %t.loop.s && orvaAsm --cv 6540xx %t.loop.s -o %t.o
*/
.code .text
SAU.MUL.I32 I1, I2, I3
NOP
IAU.ADD I1, I4, I5
NOP 9
CMU.CLAMP.U8F I1, I4, I7
/* CHECK-NOT: conflicting
   CHECK: WARNING 35: Implementation limitation: instruction CMU.CLAMP.U8F not configured in analyzer table in file <{{.*}}unknown_timing.s> at line [[#@LINE-2]]
   CHECK-NOT: conflicting
*/

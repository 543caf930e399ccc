/* Loaded data can be told to arrive at another time.

RUN: not orvaAsm --cv 6540xx %s -o %t.o 2>&1 | FileCheck %s --check-prefix=USUAL
RUN: not orvaAsm --cv 6540xx --forceLoadDelay 2 %s -o %t.o 2>&1 | FileCheck %s --check-prefix=SHORT
RUN: not orvaAsm --cv 6540xx --forceLoadDelay 500 %s -o %t.o 2>&1 | FileCheck %s --check-prefix=LONG
*/
.code .text
LSU0.LDO.32 I7, I8, 4
NOP
IAU.ADD I7, I4, I5
NOP 3
IAU.ADD I7, I4, I5
NOP 493
IAU.ADD I7, I4, I5
/* USUAL: I7 is already written at this cycle by LSU0.LDO.32 at line 8. in file <{{.*}}load_delay.s> at line 12
   SHORT: I7 is already written at this cycle by LSU0.LDO.32 at line 8. in file <{{.*}}load_delay.s> at line 10
   LONG: I7 is already written at this cycle by LSU0.LDO.32 at line 8. in file <{{.*}}load_delay.s> at line 14
*/

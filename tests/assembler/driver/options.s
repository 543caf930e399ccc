/* Options that a shell sees the effect of. How each is read is in command_line_test.cpp.

RUN: not orvaAsm --cv 6540xx -a %s -o %t.o -Werror 2>&1 | FileCheck %s --check-prefix=ERRORS
ERRORS: WARNING 30: Deprecated directive nowarn low in file <{{.*}}options.s> at line [[#LINE:]]
ERRORS: INFO: Assembly warnings treated as errors.
ERRORS: INFO: File <{{.*}}options.s> assembled with 2 error(s), 0 warning(s)

RUN: orvaAsm --cv 6540xx -a %s -o %t.o --showWarnings 2 2>&1 | FileCheck %s --check-prefix=LIMIT
LIMIT: WARNING 39:
LIMIT-NEXT: WARNING 30:
LIMIT-NEXT: assembled successfully with 2 warning(s)

Errors and warnings go to one stream, all else to the other.
RUN: orvaAsm --cv 6540xx -a %s -o %t.o > %t.out 2> %t.err
RUN: FileCheck %s --check-prefix=OUT --implicit-check-not=WARNING < %t.out
RUN: FileCheck %s --check-prefix=ERR --implicit-check-not=INFO < %t.err
OUT: INFO: File <{{.*}}options.s> assembled successfully with 2 warning(s)
ERR-COUNT-2: WARNING 30: Deprecated directive nowarn low

RUN: orvaAsm --cv 6540xx -a %s -o %t.o --arch riscv && llvm-readelf -h %t.o | FileCheck %s --check-prefix=ARCH
ARCH: RISC-V
RUN: orvaAsm --cv 6540xx -a %s -o %t.o --arm && llvm-readelf -h %t.o | FileCheck %s --check-prefix=ARM
ARM: ARM
*/
.nowarn low
.nowarn low

/* Expressions of labels that are known only at the end of the source.

RUN: orvaAsm --cv 6540xx -a --noSPrefixing --arch riscv --relocBase -7 %s -o %t.o
RUN: llvm-readelf -r -x .data %t.o | FileCheck %s
CHECK:      .rela.data
CHECK:      0000000c {{.*}} R_RISCV_32 {{.*}} .text + 0
CHECK-NEXT: 00000010 {{.*}} R_RISCV_32 {{.*}} .text + c
CHECK-NEXT: 00000014 {{.*}} R_RISCV_32 {{.*}} .text - 7ffffff9
CHECK:      0x00000000 08000000 0a000000 f8ffffff 00000000
CHECK-NEXT: 0x00000010 00000000 00000000 08

RUN: sed -e 's/^#DEF//' %s > %t.undefined.s
RUN: not orvaAsm --cv 6540xx -a %t.undefined.s 2>&1 | FileCheck %s --check-prefix=UNDEFINED
UNDEFINED: ERROR: Local symbol .Lmissing not defined
UNDEFINED-NOT: ERROR

RUN: sed -e 's/^#BAD//' %s > %t.bad.s
RUN: not orvaAsm --cv 6540xx -a %t.bad.s 2>&1 | FileCheck %s --check-prefix=BAD
BAD: WARNING 45: Conversion from 'int' to 'byte', possible loss of data
BAD: ERROR: Symbols from expression .L2-.Ltable are defined in different sections in file <{{.*}}.bad.s> at line
BAD-COUNT-4: ERROR: Invalid expression in file <{{.*}}.bad.s> at line
BAD-NOT: ERROR
*/
.data .data
.Ltable:
.word .L2-.L1, .L2-.L1+2, .L1-.L2
.word .L2-8, .L2+4, .L2+2147483647
.byte .L2-.L1
#DEF.word .L1-.Lmissing
#BAD.byte .L2-.L1+248
#BAD.byte .L2-.Ltable
#BAD.byte .L1
#BAD.short global
.code .text
.L1:
IAU.ADD I1, I2, 5
IAU.ADD I1, I2, 6
.L2:
#BADBRU.BRA .L1+4
#BADLSU0.LDIL I1, .L2-.L1
NOP

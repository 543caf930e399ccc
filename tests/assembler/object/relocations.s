/* A relocation's type tells what the field is for and at which bit of a byte it begins.

RUN: orvaAsm --cv 6540xx -a --relocBase 2147483647 -DWINDOWS %s -o %t.o
RUN: llvm-readelf -S -r %t.o | FileCheck %s
CHECK:      .symtab SYMTAB {{.*}} 4 4 8
CHECK:      00000002 {{0+}}4ff
CHECK-NEXT: 00000006 {{0+}}401
CHECK-NEXT: 00000009 {{0+}}408
CHECK-NEXT: 00000011 {{0+}}400
CHECK-NEXT: 00000019 {{0+}}402
CHECK-NEXT: 00000020 {{0+}}409
CHECK-NEXT: 00000026 {{0+}}406
CHECK-NEXT: 0000002f {{0+}}405
CHECK:      00000000 {{0+}}307

RUN: orvaAsm --cv 8120xx -a --relocBase 0 %s -o %t.wide.o
RUN: llvm-readelf -r %t.wide.o | FileCheck %s --check-prefix=WIDE
WIDE:      00000002 {{0+}}40b
WIDE-NEXT: 00000007 {{0+}}40d
WIDE-NEXT: 0000000b {{0+}}409
WIDE-NEXT: 00000013 {{0+}}40c
WIDE-NEXT: 0000001b {{0+}}40e
WIDE-NEXT: 00000022 {{0+}}40a

RUN: orvaAsm --cv kt7x5x -a --relocBase 0 -DFIRST %s -o %t.first.o
RUN: llvm-readelf -r %t.first.o | FileCheck %s --check-prefix=FIRST
FIRST:      00000009 {{0+}}404
FIRST-NEXT: 00000010 {{0+}}405
*/
.code
LSU0.LDIL I1, a
LSU0.LDIH I1, a
BRU.BRA a
.ifdef FIRST
BRU.BRA a || LSU1.LD.32 I6, I7
.else
LSU0.LDIL I1, a || CMU.CMPI I5, 100
LSU0.LDIH I1, a || CMU.CMPI I5, 100
BRU.BRA a || CMU.CMPI I5, 100
.endif
.ifdef WINDOWS
LSU0.LDA.32 I1, WINDOW_B, a
LSU0.LDA.32 I1, WINDOW_B, a || CMU.CMPI I5, 100
.endif
.data
/* A local symbol without a definition stands among the local ones, which the table counts. */
.word .Imissing

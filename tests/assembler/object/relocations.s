/* A relocation's type tells what the field is for and at which bit of a byte it begins.

RUN: orvaAsm --cv 6540xx -a --relocBase 2147483647 -DWINDOWS %s -o %t.o
RUN: llvm-readelf -S -r %t.o | FileCheck %s
CHECK:      S.text
CHECK-NEXT: S.plain
CHECK-NEXT: .debug_own
CHECK-NEXT: S.data
CHECK:      .symtab SYMTAB {{.*}} 6 6 8
CHECK:      00000002 {{0+}}6ff
CHECK-NEXT: 00000006 {{0+}}601
CHECK-NEXT: 00000009 {{0+}}608
CHECK-NEXT: 00000011 {{0+}}600
CHECK-NEXT: 00000019 {{0+}}602
CHECK-NEXT: 00000020 {{0+}}609
CHECK-NEXT: 00000026 {{0+}}606
CHECK-NEXT: 0000002f {{0+}}605
CHECK:      00000000 {{0+}}507

RUN: orvaAsm --cv 8120xx -a --relocBase 0 %s -o %t.wide.o
RUN: llvm-readelf -r %t.wide.o | FileCheck %s --check-prefix=WIDE
WIDE:      00000002 {{0+}}60b
WIDE-NEXT: 00000007 {{0+}}60d
WIDE-NEXT: 0000000b {{0+}}609
WIDE-NEXT: 00000013 {{0+}}60c
WIDE-NEXT: 0000001b {{0+}}60e
WIDE-NEXT: 00000022 {{0+}}60a

RUN: orvaAsm --cv kt7x5x -a --relocBase 0 -DFIRST %s -o %t.first.o
RUN: llvm-readelf -r %t.first.o | FileCheck %s --check-prefix=FIRST
FIRST:      00000009 {{0+}}604
FIRST-NEXT: 00000010 {{0+}}605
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
.code plain
.debug .debug_own
.data
/* A local symbol without a definition stands among the local ones, which the table counts. */
.word .Imissing

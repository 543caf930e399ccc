/* Which symbols are functions, and how long they are.

RUN: orvaAsm --cv 6540xx -a %s -o %t.o
RUN: llvm-readelf -s %t.o | FileCheck %s
*/

/* A function goes on when its section does. */
.code .first
split:
.Lfunc_begin0:
IAU.ADD I1, I2, 5
.code .second
whole:
.Lfunc_begin1:
IAU.ADD I1, I2, 5
.Lfunc_end1:
.code .first
IAU.ADD I1, I2, 5
.Lfunc_end0:
/* CHECK-DAG: 00000000     8 FUNC    GLOBAL DEFAULT {{.*}} split
   CHECK-DAG: 00000000     4 FUNC    GLOBAL DEFAULT {{.*}} whole
*/

/* An alias is what its target is, wherever its directive stands. */
.data .data
table:
.word 1
.global other
.code .text
user:
.Lfunc_begin2:
.alias other, table
IAU.ADD I1, I2, 5
.Lfunc_end2:
/* CHECK-DAG: 00000000     4 OBJECT  GLOBAL DEFAULT {{.*}} other
   CHECK-DAG: 00000000     4 FUNC    GLOBAL DEFAULT {{.*}} user
*/

/* A source that builds a table and a function with includes, symbols, macros, repeats and conditionals.

RUN: orvaAsm --cv 6540xx -a -DSTEP:3 %s -o %t.o
RUN: llvm-readobj --hex-dump=S.data.table --hex-dump=S.text %t.o | FileCheck %s

CHECK-LABEL: Hex dump of section 'S.data.table':
CHECK-NEXT: 0x00000000 02000000 0800ffff 6c6f6e67 31000000
CHECK-NEXT: 0x00000010 14000000

CHECK-LABEL: Hex dump of section 'S.text':
CHECK-NEXT: 0x00000000 c6208481 c6408881
*/
.include "Inputs/lengths.inc"

.macro entry name value=0xFFFF
.short \value
.ifc "\name", "long"
.asciiz "\name\@"
.endif
.endm

.data .data.table
.Ltable:
.word SHORT
entry short, (LONG)
entry long
.align 8
.word .Lend-.Ltable
.Lend:

.code
copy:
.irp reg, 1, 2
IAU.ADD I\reg, I\reg, STEP
.endr
.if STEP > 4
IAU.ADD I9, I9, I9
.endif

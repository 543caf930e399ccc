/* Two functions in one section, with padding between them: every line keeps its own address through the linker.

RUN: orvaAsm --cv 6540xx -a --noSPrefixing --arch riscv --relocBase -7 %s -o %t.o
RUN: ld.lld -m elf32lriscv -Ttext 0x1000 -Tdata 0x2000 -e first %t.o -o %t.elf
RUN: llvm-dwarfdump --debug-line %t.elf | FileCheck %s --check-prefix=LINES
LINES:      0x0000000000001000     10      0      1   0             0  is_stmt
LINES-NEXT: 0x0000000000001004     11      0      1   0             0  is_stmt prologue_end
LINES-NEXT: 0x0000000000001010     11      0      1   0             0  is_stmt end_sequence
LINES-NEXT: 0x0000000000001010     20      0      1   0             0  is_stmt
LINES-NEXT: 0x0000000000001014     21      0      1   0             0
LINES-NEXT: 0x0000000000001018 2147483648      0      1   3             0  basic_block epilogue_begin
LINES-NEXT: 0x000000000000101c 2147483648      0      1   0             0
LINES-NEXT: 0x000000000000101c 2147483648      0      1   0             0  end_sequence

RUN: llvm-dwarfdump --debug-frame %t.elf | FileCheck %s --check-prefix=FRAMES
FRAMES: FDE cie=00000000 pc=00001000...00001008
FRAMES: DW_CFA_advance_loc1: 4
FRAMES: DW_CFA_def_cfa_offset_sf: -16
FRAMES: FDE cie=00000000 pc=00001010...0000101c

RUN: llvm-readelf -s %t.elf | FileCheck %s --check-prefix=SYMBOLS
SYMBOLS-DAG: 00001000     8 FUNC    GLOBAL DEFAULT {{.*}} first
SYMBOLS-DAG: 00001010    12 FUNC    GLOBAL DEFAULT {{.*}} second

RUN: llvm-objdump -s -j .data %t.elf | FileCheck %s --check-prefix=DATA
DATA: 2000 10100000 08000000 0c200000
*/
.file 1 "src/a.c"
.code .text
.align 16
.global first
first:
.Lfunc_begin0:
.loc 1 10 0
.cfi_startproc
IAU.ADD I1, I2, 5
.loc 1 11 0 prologue_end
.cfi_def_cfa_offset 16
IAU.ADD I1, I2, 6
.Lfunc_end0:
.cfi_endproc
.align 16
.global second
second:
.Lfunc_begin1:
.loc 1 20 0
.cfi_startproc
IAU.ADD I1, I2, 7
.loc 1 21 0 is_stmt 0
IAU.ADD I1, I2, 8
.loc 1 2147483648 0 basic_block epilogue_begin isa 3
IAU.ADD I1, I2, 9
.Lfunc_end1:
.cfi_endproc
.data .data
.word second, .Lfunc_end0-.Lfunc_begin0, .Lhere
.Lhere:

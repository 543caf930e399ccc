/* Frames of several objects stay readable when they are linked, whatever the code's alignment.

RUN: orvaAsm --cv 6540xx -a --noSPrefixing --arch riscv --relocBase -7 %s -o %t.o
RUN: ld.lld -m elf32lriscv -Ttext 0x1000 -e 0x1000 %t.o %t.o -o %t.elf
RUN: llvm-dwarfdump --debug-frame %t.elf | FileCheck %s
CHECK: FDE cie={{.*}} pc=00001000...00001004
CHECK: DW_CFA_def_cfa_offset_sf: 268435456
CHECK: FDE cie={{.*}} pc=00001010...00001014
*/
.code .text
.align 16
.cfi_startproc
.cfi_def_cfa_offset -268435456
IAU.ADD I1, I2, 5
.cfi_endproc

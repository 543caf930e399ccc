/* With -g the lines are those of the assembly source itself and of what it includes.

RUN: cd %S && orvaAsm --cv 6540xx -a -g --noSPrefixing --arch riscv --relocBase -7 own_lines.s -o %t.o
RUN: ld.lld -m elf32lriscv -Ttext 0x1000 -e 0x1000 %t.o -o %t.elf
RUN: llvm-dwarfdump --debug-line %t.elf | FileCheck %s --check-prefix=LINES
LINES: include_directories[  1] = "Inputs"
LINES: name: "own_lines.s"
LINES: name: "body.s"
LINES:      0x0000000000001000     [[#FIRST:]]      0      1   0             0  is_stmt
LINES-NEXT: 0x0000000000001004      1      0      2   0             0  is_stmt
LINES-NEXT: 0x0000000000001008      2      0      2   0             0  is_stmt
LINES-NEXT: 0x000000000000100c     [[#FIRST+2]]      0      1   0             0  is_stmt
LINES-NEXT: 0x0000000000001013     [[#FIRST+2]]      0      1   0             0  is_stmt end_sequence
LINES-NEXT: 0x{{0*}}[[#%x,OTHER:]]     [[#FIRST+5]]      0      1   0             0  is_stmt
LINES-NEXT: 0x{{0*}}[[#%x,OTHER+4]]     [[#FIRST+5]]      0      1   0             0  is_stmt end_sequence

RUN: llvm-dwarfdump --debug-info --debug-aranges %t.elf | FileCheck %s --check-prefix=UNIT
UNIT: DW_AT_producer	("Orvalis Ltd. Assembly")
UNIT: DW_AT_name	("own_lines.s")
UNIT: DW_AT_comp_dir	("{{.*}}object")
UNIT: Address Range Header
UNIT-NEXT: [0x00001000, 0x00001013)
UNIT-NEXT: [0x{{[0-9a-f]+}}, 0x{{[0-9a-f]+}})
UNIT-NOT: [0x

RUN: cd %S && sed -e 's/^#OWN//' own_lines.s | orvaAsm --cv 6540xx -a -g --noSPrefixing - -o %t.own.o
RUN: llvm-readelf -r %t.own.o | FileCheck %s --check-prefix=OWN
OWN: .debug_line + 3{{$}}
*/
#OWN.debug .debug_line
#OWN.byte 1, 2, 3
.code .text
IAU.ADD I1, I2, 5
.include "Inputs/body.s"
IAU.ADD I3, I4, 6
|| LSU0.LD.32 I1, I2
.code .other
IAU.ADD I3, I4, 6
.code .empty

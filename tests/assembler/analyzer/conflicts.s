/* What gets in each other's way, on chips of the second generation and later.

RUN: not orvaAsm --cv kt7x8x -Wall -Wno-40 %s -o %t.o 2>&1 | FileCheck %s --check-prefixes=ALL,SECOND
RUN: not orvaAsm --cv 6540xx -Wall -Wno-40 %s -o %t.o 2>&1 | FileCheck %s --check-prefixes=ALL,LATER
RUN: orvaAsm --cv 6540xx -a %s -o %t.o
*/
.code .text

/* Both results are due in the same cycle; with a NOP more or less they aren't. */
SAU.MUL.I32 I1, I2, I3
NOP
IAU.ADD I1, I4, I5
NOP 9
SAU.MUL.I32 I1, I2, I3
NOP 2
IAU.ADD I1, I4, I5
NOP 9
/* ALL: ERROR: Instruction IAU.ADD is conflicting: {{$}}
   ALL-NEXT: I1 is already written at this cycle by SAU.MUL.I32 at line [[#@LINE-9]]. in file <{{.*}}conflicts.s> at line [[#@LINE-7]]{{$}}
*/

/* A resource of both units, which only the second generation calls shared. */
SAU.ADD.I32 I1, I2, I3 || VAU.ADD.I32 V1, V2, V3
NOP 9
/* ALL-NEXT: ERROR: Instruction SAU.ADD.I32 is conflicting: {{$}}
   SECOND-NEXT: A shared resource is already used at this cycle by VAU.ADD.I32 at line [[#@LINE-3]].
   LATER-NEXT: SHARED_RES_S0 is already used at this cycle by VAU.ADD.I32 at line [[#@LINE-4]].
*/

/* A comparison only reads the special register that the other instruction writes. */
IAU.ADD I1, I2, I3 || CMU.CMTI I4, C_CSI
NOP 9
/* ALL-NOT: CMU.CMTI
*/

/* Condition codes may be overwritten on purpose. */
SAU.ADD.F32 I1, I2, I3
SAU.ADD.I32 I4, I2, I3
NOP 9
/* ALL: IRFwp1 is already used at this cycle by SAU.ADD.F32 at line [[#@LINE-3]].
   ALL-NEXT: WARNING 38: Instruction SAU.ADD.I32 may be conflicting: {{$}}
   ALL-NEXT: CCR.SAU0 is already written at this cycle by SAU.ADD.F32 at line [[#@LINE-5]] in file
*/

/* Who is in a delay slot may never meet who is behind it. */
BRU.JMP I1
NOP 5
SAU.MUL.I32 I1, I2, I3
NOP
IAU.ADD I1, I4, I5
NOP 9
/* ALL-NEXT: WARNING 38: Instruction IAU.ADD may be conflicting: {{$}}
   ALL-NEXT: I1 is already written
*/

/* Two conditions may exclude each other, but one alone doesn't. */
PEU.PC1I EQ || SAU.MUL.I32 I1, I2, I3
NOP
IAU.ADD I1, I4, I5
NOP 9
PEU.PC1I EQ || SAU.MUL.I32 I1, I2, I3
NOP
PEU.PC1I NEQ || IAU.ADD I1, I4, I5
NOP 9
/* ALL-NEXT: ERROR: Instruction IAU.ADD is conflicting: {{$}}
   ALL-NEXT: I1 is already written at this cycle by SAU.MUL.I32 at line [[#@LINE-9]].
   ALL-NEXT: WARNING 38: Instruction IAU.ADD may be conflicting: {{$}}
   ALL-NEXT: I1 is already written at this cycle by SAU.MUL.I32 at line [[#@LINE-7]] in file
*/

/* Lanes apart from each other, and lanes that overlap. */
PEU.PVEN8 0x0F || VAU.MUL.F32 V1, V2, V3
PEU.PVEN8 0xF0 || VAU.ADD.I32 V1, V2, V3
NOP 9
PEU.PVEN8 0x1F || VAU.MUL.F32 V1, V2, V3
PEU.PVEN8 0xF0 || VAU.ADD.I32 V1, V2, V3
NOP 9
/* ALL-NEXT: WARNING 38: Instruction VAU.ADD.I32 may be conflicting: {{$}}
   ALL-NEXT: V1.0 is already written at this cycle by VAU.MUL.F32 at line [[#@LINE-4]]
*/

/* A repeated bundle meets itself, however often it runs; what follows comes after the last time. */
BRU.RPIM 8000 || LSU0.LDO.32 I7, I8, 4 || LSU1.LDO.32 I9, I8, 4
NOP 4
IAU.ADD I7, I4, I5
NOP 2000000
/* ALL: ERROR: Instruction IAU.ADD is conflicting: {{$}}
   ALL-NEXT: I7 is already written at this cycle by LSU0.LDO.32
*/
/* It can be in its own way, here five times out of ten: it depends on the number of passes what is left. */
BRU.RPIM 100 || LSU0.LDI.32 I2, I2
NOP 4
IAU.ADD I2, I3, I4
NOP 9
BRU.RPIM 105 || LSU0.LDI.32 I2, I2
NOP 4
IAU.ADD I2, I3, I4
/* ALL-NEXT: ERROR: Instruction LSU0.LDI.32 is conflicting: {{$}}
   ALL-NEXT: I2 is already written at this cycle by LSU0.LDI.32 at line [[#@LINE-8]]
   ALL-NEXT: ERROR: Instruction LSU0.LDI.32 is conflicting: {{$}}
   ALL-NEXT: I2 is already written at this cycle by LSU0.LDI.32 at line [[#@LINE-6]]
   ALL-NEXT: ERROR: Instruction IAU.ADD is conflicting: {{$}}
   ALL-NEXT: I2 is already written at this cycle by LSU0.LDI.32 at line [[#@LINE-8]]
   ALL-NOT: conflicting
*/

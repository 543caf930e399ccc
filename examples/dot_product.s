/* The dot product of two arrays of 32-bit integers, as assembler/README.md explains it.

   It finds the arrays' addresses in I1 and I2, their length (at least 1) in I3, where to put the sum in I4, and
   the address to return to in I30.
*/
.set WORD 4

.code
.type dot_product, @function
dot_product:
/* The sum begins at 0. A load of a constant sets half a register. */
LSU0.LDIL I5, 0 || LSU1.LDIH I5, 0

.lalign
.Lnext:
/* Two load-store units fetch two numbers at once. Until these arrive, the integer unit has time to go on to the next
   pair; the assembler fills the rest. */
LSU0.LD.32 I6, I1 || LSU1.LD.32 I7, I2
IAU.ADD I1, I1, WORD
IAU.ADD I2, I2, WORD
IAU.SUB I3, I3, 1
NOP SYNC

SAU.MUL.I32 I8, I6, I7 || CMU.CMZ.I32 I3
/* Back unless I3 has come to 0. The six bundles that follow run in either case, */
PEU.PC1C NEQ || BRU.BRA .Lnext
/* and the product arrives in the first of them. */
NOP
IAU.ADD I5, I5, I8
NOP 4

/* The store happens in the first of the return's six bundles. */
BRU.JMP I30
LSU0.ST.32 I5, I4
NOP 5
.size dot_product, . - dot_product

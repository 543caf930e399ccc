/* Where objects go, and which files a run never touches.

RUN: rm -rf %t && mkdir -p %t/out && cd %t && cp %s a.s && cp %s b.s && cp %s in.o
RUN: orvaAsm --cv 6540xx a.s b.s && test -s a.o && test -s b.o
RUN: orvaAsm --cv 6540xx a.s -o out && test -s out/a.o
RUN: orvaAsm --cv 6540xx a.s -o "out\\c.o" && test -s out/c.o
RUN: echo .byte 1 >> b.s && orvaAsm --cv 6540xx a.s b.s -o:out/first.o -o:out/second.o
RUN: cmp out/first.o a.o && orvaAsm --cv 6540xx b.s && cmp out/second.o b.o && not cmp a.o b.o && cp a.s b.s
RUN: orvaAsm --cv 6540xx - < a.s && test -s ./-.o

An input is neither written over nor deleted.
RUN: not orvaAsm --cv 6540xx a.s -o ./a.s 2>&1 | FileCheck %s --check-prefix=SAME
SAME: ERROR: Cannot create the <./a.s> file
RUN: not orvaAsm --cv 6540xx in.o
RUN: not orvaAsm --cv 6540xx a.s "-o:in.o" in.o "-o:b.o"
RUN: cp a.s new.s && not orvaAsm --cv 6540xx new.s new.o && not test -e new.o
RUN: ln a.s link.o
RUN: not orvaAsm --cv 6540xx a.s -o link.o
RUN: echo bogus >> in.o && not orvaAsm --cv 6540xx in.o
RUN: cmp a.s %s && cmp b.s %s && grep -q bogus in.o

An object that can't be written whole is gone; a device stays.
RUN: not orvaAsm --cv 6540xx a.s -o /dev/full 2>&1 | FileCheck %s --check-prefix=FULL
FULL: ERROR: Cannot create the </dev/full> file
RUN: not orvaAsm --cv 6540xx in.o -o /dev/null
RUN: test -c /dev/full && test -c /dev/null

A source with errors takes the last object with it, unless that is to be kept.
RUN: echo bogus > bad.s && echo old > bad.o
RUN: not orvaAsm --cv 6540xx --keepOutput bad.s && head -c 4 bad.o | grep -q ELF
RUN: not orvaAsm --cv 6540xx bad.s && not test -e bad.o

RUN: ln -s circle circle
RUN: not orvaAsm --cv 6540xx missing.s out circle a.s 2>&1 | FileCheck %s --check-prefix=INPUTS
INPUTS-DAG: ERROR: File <missing.s> does not exist or cannot be opened
INPUTS-DAG: ERROR: File <out> does not exist or cannot be opened
INPUTS-DAG: ERROR: File <circle> does not exist or cannot be opened
INPUTS-DAG: INFO: Assembled 4 files with 3 errors and 0 warnings.
*/
.code .text
NOP

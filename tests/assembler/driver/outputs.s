/* Where objects go, and which files a run never touches.

RUN: rm -rf %t && mkdir -p %t/out && cd %t && cp %s a.s && cp %s b.s && cp %s in.o
RUN: orvaAsm --cv 6540xx a.s b.s && test -s a.o && test -s b.o
RUN: orvaAsm --cv 6540xx a.s -o out && test -s out/a.o
RUN: orvaAsm --cv 6540xx a.s -o "out\\c.o" && test -s out/c.o
RUN: echo .byte 1 >> b.s && orvaAsm --cv 6540xx a.s b.s -o:out/first.o -o:out/second.o
RUN: cmp out/first.o a.o && orvaAsm --cv 6540xx b.s && cmp out/second.o b.o && not cmp a.o b.o && cp a.s b.s
RUN: orvaAsm --cv 6540xx - < a.s && test -s ./-.o

Each is written when its source is done, so the next source can read it.
RUN: mkdir next && cp a.s next && cd next && printf '.data\nx:\n.incbin "a.o"' > b.s
RUN: orvaAsm --cv 6540xx a.s b.s && cp b.o first.o && orvaAsm --cv 6540xx a.s b.s && cmp b.o first.o && cd ..

An input is neither written over nor deleted.
RUN: not orvaAsm --cv 6540xx a.s -o ./a.s 2>&1 | FileCheck %s --check-prefix=SAME
SAME: ERROR: Cannot create the <./a.s> file
RUN: not orvaAsm --cv 6540xx in.o
RUN: not orvaAsm --cv 6540xx a.s "-o:in.o" in.o "-o:b.o"
RUN: ln a.s link.o
RUN: not orvaAsm --cv 6540xx a.s -o link.o
RUN: echo bogus >> in.o && not orvaAsm --cv 6540xx in.o
RUN: cmp a.s %s && cmp b.s %s && grep -q bogus in.o

Neither is any other file that has been read, by whatever name and for whichever input.
RUN: mkdir reads && cp a.s reads && cd reads && echo '.incbin "blob.o"' >> a.s && echo '.include "x.inc"' > b.s
RUN: cp b.s c.s && echo bogus >> c.s
RUN: cp a.s blob.s && echo blob > blob.o && echo .code .text > x.inc && ln -s x.inc y.o && ln x.inc z.o && cp -r . ../copy
RUN: not orvaAsm --cv 6540xx blob.s 2>&1 | FileCheck %s --check-prefix=READ
READ: ERROR: Cannot create the <blob.o> file
RUN: not orvaAsm --cv 6540xx b.s -o x.inc
RUN: not orvaAsm --cv 6540xx c.s -o x.inc
RUN: not orvaAsm --cv 6540xx b.s -o y.o
RUN: not orvaAsm --cv 6540xx b.s -o ../reads/z.o
RUN: not orvaAsm --cv 6540xx - -o a.s < a.s
RUN: not orvaAsm --cv 6540xx - -o /dev/stdin < a.s
RUN: not orvaAsm --cv 6540xx b.s a.s -o:b.o -o:x.inc && rm b.o
RUN: diff -r . ../copy && cd ..

Nor one that a wrong source only names, in whichever line.
RUN: mkdir names && cd names && echo blob > d.o && chmod 0 d.o && echo .data > d.s
RUN: echo '.incbin "d.o"' >> d.s && not orvaAsm --cv 6540xx d.s && test -s d.o
RUN: echo x: >> d.s && echo '.incbin "d.o", 16' >> d.s && not orvaAsm --cv 6540xx d.s && test -s d.o
RUN: echo '.include "d.o' > d.s && not orvaAsm --cv 6540xx d.s && test -s d.o
RUN: echo '.incbin "d.o" /*' > d.s && not orvaAsm --cv 6540xx d.s && test -s d.o
RUN: printf '.if N\n.incbin "d.o"\n.endif' > d.s && not orvaAsm --cv 6540xx d.s && test -s d.o
RUN: printf '.rept 2\n.incbin "d.o"\n.endr' > d.s && not orvaAsm --cv 6540xx d.s && test -s d.o
RUN: echo 'x: .incbin "d.o"' > d.s && not orvaAsm --cv 6540xx d.s && test -s d.o
RUN: echo '.incbin d.o"' > d.s && not orvaAsm --cv 6540xx d.s && test -s d.o
RUN: echo '.INCBIN (16, "d.o")' > d.s && not orvaAsm --cv 6540xx d.s && test -s d.o
RUN: echo '.incbin “d.o”' > d.s && not orvaAsm --cv 6540xx d.s && test -s d.o
RUN: printf 'é\n.incbin "d.o"' > d.s && not orvaAsm --cv 6540xx d.s && test -s d.o
RUN: printf '/*\n.incbin "d.o"' > d.s && not orvaAsm --cv 6540xx d.s && test -s d.o
RUN: echo 'bogus // makes d.o' > d.s && not orvaAsm --cv 6540xx d.s && test -s d.o
RUN: printf '.macro m f\nx: .incbin "\\f"\n.endm\nm d.o' > d.s && not orvaAsm --cv 6540xx d.s && test -s d.o
RUN: cat d.s | not orvaAsm --cv 6540xx - -o d.o && grep -q blob d.o
An included file may break off long before, and a link has another name.
RUN: (echo é && seq 99999 && echo '.incbin "d.o"') > d.inc && echo '.include "d.inc"' > d.s
RUN: not orvaAsm --cv 6540xx d.s && test -s d.o
RUN: chmod 600 d.o && ln -s d.o link && printf '.data\n.incbin "link"' > d.s && not orvaAsm --cv 6540xx d.s
RUN: test -s d.o && cd ..

An object that can't be written whole is gone; a device stays.
RUN: not orvaAsm --cv 6540xx a.s -o /dev/full 2>&1 | FileCheck %s --check-prefix=FULL
FULL: ERROR: Cannot create the </dev/full> file
RUN: not orvaAsm --cv 6540xx in.o -o /dev/null
RUN: test -c /dev/full && test -c /dev/null

A source with errors takes the last object with it, unless that is to be kept.
RUN: echo 'bogus // makes bad.o' > bad.s && echo old > bad.o
RUN: not orvaAsm --cv 6540xx --keepOutput bad.s && head -c 4 bad.o | grep -q ELF
RUN: echo bogus > bad.s && not orvaAsm --cv 6540xx bad.s && not test -e bad.o

But not through a link.
RUN: echo old > log && not orvaAsm --cv 6540xx bad.s -o /dev/stdout >> log && grep -q old log
RUN: ln -s log bad.o && not orvaAsm --cv 6540xx bad.s && grep -q old log

An end that the source asks for is no error.
RUN: printf '.code\nNOP 3\nNOP\n.abort\nbogus' > abort.s && orvaAsm --cv 6540xx abort.s
RUN: llvm-readelf -S abort.o | grep -E 'S.text +PROGBITS +0+ [0-9a-f]+ 000002'

What can't be read is no empty source.
RUN: not orvaAsm --cv 6540xx - -o dir.o < . 2>&1 | FileCheck %s --check-prefix=FOLDER
FOLDER: ERROR: File <-> not found
RUN: not test -e dir.o
RUN: echo '.include "/proc/self/mem"' > mem.s && cp a.s bytes.s
RUN: echo '.incbin "/proc/self/mem"' >> bytes.s && echo bogus >> bytes.s
RUN: not orvaAsm --cv 6540xx mem.s bytes.s 2>&1 | FileCheck %s --check-prefix=UNREADABLE
UNREADABLE: ERROR: File </proc/self/mem> not found in file <mem.s> at line 1
UNREADABLE: ERROR: File <"/proc/self/mem"> not found in file <bytes.s> at line
UNREADABLE: ERROR: Invalid operation "bogus"

RUN: ln -s circle circle
RUN: not orvaAsm --cv 6540xx missing.s out circle a.s 2>&1 | FileCheck %s --check-prefix=INPUTS
INPUTS-DAG: ERROR: File <missing.s> does not exist or cannot be opened
INPUTS-DAG: ERROR: File <out> does not exist or cannot be opened
INPUTS-DAG: ERROR: File <circle> does not exist or cannot be opened
INPUTS-DAG: INFO: Assembled 4 files with 3 errors and 0 warnings.
RUN: not orvaAsm --cv 6540xx 2>&1 | FileCheck %s --check-prefix=NONE
NONE: ERROR: Please specify at least one file to assemble.
*/
.code .text
NOP

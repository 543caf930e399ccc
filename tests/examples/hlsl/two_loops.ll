; A test inside two loops leaves both. Its reads stay inside the buffer for most of the rounds.

; RUN: run_shaders %s | FileCheck %s --match-full-lines --strict-whitespace --implicit-check-not={{.}}
; CHECK:u0 found: 51 19 2 3 4 5 6 7 8 9 10 11 12 13 14 15

;   for (uint i = 0; i < 100; ++i)
;       for (uint j = 0; j < 20; ++j)
;           if (words[words[i] + j] == 70) {
;               found[0] = i;
;               found[1] = j;
;               return;
;           }

%Handle = type { i8* }
%Words = type { i32, i32, i32, i32, i32 }
declare %Handle @dx.op.createHandle(i32, i8, i32, i32, i1)
declare %Words @dx.op.bufferLoad.i32(i32, %Handle, i32, i32)
declare void @dx.op.bufferStore.i32(i32, %Handle, i32, i32, i32, i32, i32, i32, i8)
define void @main() {
start:
  %words = call %Handle @dx.op.createHandle(i32 57, i8 0, i32 0, i32 0, i1 false)
  %found = call %Handle @dx.op.createHandle(i32 57, i8 1, i32 0, i32 0, i1 false)
  br label %outer
outer:
  %i = phi i32 [ 0, %start ], [ %i1, %next ]
  %r = call %Words @dx.op.bufferLoad.i32(i32 68, %Handle %words, i32 %i, i32 0)
  %first = extractvalue %Words %r, 0
  br label %inner
inner:
  %j = phi i32 [ 0, %outer ], [ %j1, %go ]
  %at = add i32 %first, %j
  %s = call %Words @dx.op.bufferLoad.i32(i32 68, %Handle %words, i32 %at, i32 0)
  %v = extractvalue %Words %s, 0
  %isFound = icmp eq i32 %v, 70
  br i1 %isFound, label %end, label %go
go:
  %j1 = add i32 %j, 1
  %more = icmp ult i32 %j1, 20
  br i1 %more, label %inner, label %next
next:
  %i1 = add i32 %i, 1
  %again = icmp ult i32 %i1, 100
  br i1 %again, label %outer, label %end
end:
  %x = phi i32 [ %i, %inner ], [ 7777, %next ]
  %y = phi i32 [ %j, %inner ], [ 8888, %next ]
  call void @dx.op.bufferStore.i32(i32 69, %Handle %found, i32 0, i32 0, i32 %x, i32 undef, i32 undef, i32 undef, i8 1)
  call void @dx.op.bufferStore.i32(i32 69, %Handle %found, i32 1, i32 0, i32 %y, i32 undef, i32 undef, i32 undef, i8 1)
  ret void
}
!dx.entryPoints = !{!3}
!2 = !{!{!{i32 0, i8* undef, !"words", i32 0, i32 0, i32 1, i32 12, i32 0, !{i32 1, i32 4}}}, !{!{i32 0, i8* undef, !"found", i32 0, i32 0, i32 1, i32 12, i1 false, i1 false, i1 false, !{i32 1, i32 4}}}, null, null}
!3 = !{void ()* @main, !"main", null, !2, !{i32 4, !{i32 1, i32 1, i32 1}}}

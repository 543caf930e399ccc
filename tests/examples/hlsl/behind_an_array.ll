; Addresses behind an array: the bytes that fill up a record, which LLVM writes when it copies one, and the end at which
; a loop stops.

; RUN: run_shaders %s | FileCheck %s --match-full-lines --strict-whitespace --implicit-check-not={{.}}
;      CHECK:u0 last: 5 6 7 8 4 5 6 7 8 9 10 11 12 13 14 15
; CHECK-NEXT:u1 rounds: 4 4 4 4 4 5 6 7 8 9 10 11 12 13 14 15

%Handle = type { i8* }
%Record = type { i64, [3 x i16] } ; and two bytes

declare i32 @dx.op.threadId.i32(i32, i32)
declare %Handle @dx.op.createHandle(i32, i8, i32, i32, i1)
declare void @dx.op.rawBufferStore.i32(i32, %Handle, i32, i32, i32, i32, i32, i32, i8, i32)

define void @main() {
  %last = call %Handle @dx.op.createHandle(i32 57, i8 1, i32 0, i32 0, i1 false)
  %rounds = call %Handle @dx.op.createHandle(i32 57, i8 1, i32 1, i32 1, i1 false)
  %i = call i32 @dx.op.threadId.i32(i32 93, i32 0)

  %record = alloca %Record
  %i16 = trunc i32 %i to i16
  %value = add i16 %i16, 5
  %element = getelementptr %Record, %Record* %record, i32 0, i32 1, i32 2
  store i16 %value, i16* %element
  %filling = getelementptr %Record, %Record* %record, i32 0, i32 1, i32 3
  store i16 0, i16* %filling
  %read = load i16, i16* %element
  %word = zext i16 %read to i32
  call void @dx.op.rawBufferStore.i32(i32 140, %Handle %last, i32 %i, i32 0, i32 %word, i32 undef, i32 undef, i32 undef, i8 1, i32 4)

  %numbers = alloca [4 x i32]
  %begin = getelementptr [4 x i32], [4 x i32]* %numbers, i32 0, i32 0
  %end = getelementptr [4 x i32], [4 x i32]* %numbers, i32 0, i32 4
  br label %loop
loop:
  %place = phi i32* [ %begin, %0 ], [ %next, %loop ]
  %count = phi i32 [ 0, %0 ], [ %more, %loop ]
  store i32 %i, i32* %place
  %next = getelementptr i32, i32* %place, i32 1
  %more = add i32 %count, 1
  %isDone = icmp eq i32* %next, %end
  br i1 %isDone, label %done, label %loop
done:
  call void @dx.op.rawBufferStore.i32(i32 140, %Handle %rounds, i32 %i, i32 0, i32 %more, i32 undef, i32 undef, i32 undef, i8 1, i32 4)
  ret void
}

!dx.entryPoints = !{!0}
!0 = !{void ()* @main, !"main", null, !1, !{i32 4, !{i32 4, i32 1, i32 1}}}
!1 = !{null, !{!2, !3}, null, null}
!2 = !{i32 0, i8* undef, !"last", i32 0, i32 0, i32 1, i32 12, i1 false, i1 false, i1 false, !{i32 1, i32 4}}
!3 = !{i32 1, i8* undef, !"rounds", i32 0, i32 1, i32 1, i32 12, i1 false, i1 false, i1 false, !{i32 1, i32 4}}

; Counts the values by their lowest four bits: counts[values[i] & 15] goes up by one for each i.
;
; Threads meet at the same counter, so they add atomically. That works on buffers of plain bytes.

%Handle = type { i8* }
%Words = type { i32, i32, i32, i32, i32 }

declare i32 @dx.op.threadId.i32(i32, i32)
declare %Handle @dx.op.createHandle(i32, i8, i32, i32, i1)
declare %Words @dx.op.rawBufferLoad.i32(i32, %Handle, i32, i32, i8, i32)
declare i32 @dx.op.atomicBinOp.i32(i32, %Handle, i32, i32, i32, i32, i32)

define void @main() {
  %values = call %Handle @dx.op.createHandle(i32 57, i8 0, i32 0, i32 0, i1 false)
  %counts = call %Handle @dx.op.createHandle(i32 57, i8 1, i32 0, i32 0, i1 false)
  %i = call i32 @dx.op.threadId.i32(i32 93, i32 0)
  %words = call %Words @dx.op.rawBufferLoad.i32(i32 139, %Handle %values, i32 %i, i32 0, i8 1, i32 4)
  %value = extractvalue %Words %words, 0
  %bin = and i32 %value, 15
  %byte = shl i32 %bin, 2
  %before = call i32 @dx.op.atomicBinOp.i32(i32 78, %Handle %counts, i32 0, i32 %byte, i32 undef, i32 undef, i32 1)
  ret void
}

!dx.entryPoints = !{!0}
!0 = !{void ()* @main, !"main", null, !1, !{i32 4, !{i32 64, i32 1, i32 1}}}
!1 = !{!{!2}, !{!3}, null, null}
!2 = !{i32 0, i8* undef, !"values", i32 0, i32 0, i32 1, i32 12, i32 0, !{i32 1, i32 4}}
!3 = !{i32 0, i8* undef, !"counts", i32 0, i32 0, i32 1, i32 11, i1 false, i1 false, i1 false, null}

; Smooths a row of pixels of one byte each: every pixel becomes (p[0] + 3 p[1] + 3 p[2] + p[3] + 4) / 8, where p[0] is
; the pixel itself and the others follow it.
;
; A thread makes the four pixels of one word. One dot product of packed bytes weighs four pixels.

%Handle = type { i8* }
%Words = type { i32, i32, i32, i32, i32 }

declare i32 @dx.op.threadId.i32(i32, i32)
declare %Handle @dx.op.createHandle(i32, i8, i32, i32, i1)
declare %Words @dx.op.rawBufferLoad.i32(i32, %Handle, i32, i32, i8, i32)
declare void @dx.op.rawBufferStore.i32(i32, %Handle, i32, i32, i32, i32, i32, i32, i8, i32)
declare i32 @dx.op.dot4AddPacked.i32(i32, i32, i32, i32)

define void @main() {
start:
  %pixels = call %Handle @dx.op.createHandle(i32 57, i8 0, i32 0, i32 0, i1 false)
  %i = call i32 @dx.op.threadId.i32(i32 93, i32 0)
  %byte = shl i32 %i, 2
  %words = call %Words @dx.op.rawBufferLoad.i32(i32 139, %Handle %pixels, i32 %byte, i32 undef, i8 3, i32 4)
  %lower = extractvalue %Words %words, 0
  %upper = extractvalue %Words %words, 1
  %lowerWide = zext i32 %lower to i64
  %upperWide = zext i32 %upper to i64
  %upperPart = shl i64 %upperWide, 32
  %eight = or i64 %upperPart, %lowerWide
  br label %pixel

pixel:
  %shift = phi i32 [ 0, %start ], [ %nextShift, %pixel ]
  %made = phi i32 [ 0, %start ], [ %more, %pixel ]
  %shiftWide = zext i32 %shift to i64
  %window = lshr i64 %eight, %shiftWide
  %four = trunc i64 %window to i32
  ; 0x01030301: the weights. 4 rounds to the nearest.
  %sum = call i32 @dx.op.dot4AddPacked.i32(i32 164, i32 4, i32 %four, i32 16974593)
  %value = lshr i32 %sum, 3
  %placed = shl i32 %value, %shift
  %more = or i32 %made, %placed
  %nextShift = add i32 %shift, 8
  %isDone = icmp eq i32 %nextShift, 32
  br i1 %isDone, label %end, label %pixel

end:
  %smooth = call %Handle @dx.op.createHandle(i32 57, i8 1, i32 0, i32 0, i1 false)
  call void @dx.op.rawBufferStore.i32(i32 140, %Handle %smooth, i32 %i, i32 0, i32 %more, i32 undef, i32 undef, i32 undef, i8 1, i32 4)
  ret void
}

!dx.entryPoints = !{!0}
!0 = !{void ()* @main, !"main", null, !1, !{i32 4, !{i32 64, i32 1, i32 1}}}
!1 = !{!{!2}, !{!3}, null, null}
!2 = !{i32 0, i8* undef, !"pixels", i32 0, i32 0, i32 1, i32 11, i32 0, null}
!3 = !{i32 0, i8* undef, !"smooth", i32 0, i32 0, i32 1, i32 12, i1 false, i1 false, i1 false, !{i32 1, i32 4}}

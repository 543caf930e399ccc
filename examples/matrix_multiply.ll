; product = a * b, for matrices of 32 by 32 floats.
;
; A thread group makes a tile of 8 by 8. It takes a tile of each factor into shared memory, multiplies them, and goes
; on to the next, so each value is read from the buffers four times and not 32 times.

%Handle = type { i8* }
%Floats = type { float, float, float, float, i32 }

@tileA = external addrspace(3) global [64 x float], align 4
@tileB = external addrspace(3) global [64 x float], align 4

declare i32 @dx.op.threadId.i32(i32, i32)
declare i32 @dx.op.threadIdInGroup.i32(i32, i32)
declare void @dx.op.barrier(i32, i32)
declare %Handle @dx.op.createHandle(i32, i8, i32, i32, i1)
declare %Floats @dx.op.rawBufferLoad.f32(i32, %Handle, i32, i32, i8, i32)
declare void @dx.op.rawBufferStore.f32(i32, %Handle, i32, i32, float, float, float, float, i8, i32)

define void @main() {
start:
  %a = call %Handle @dx.op.createHandle(i32 57, i8 0, i32 0, i32 0, i1 false)
  %b = call %Handle @dx.op.createHandle(i32 57, i8 0, i32 1, i32 1, i1 false)
  %column = call i32 @dx.op.threadId.i32(i32 93, i32 0)
  %row = call i32 @dx.op.threadId.i32(i32 93, i32 1)
  %x = call i32 @dx.op.threadIdInGroup.i32(i32 95, i32 0)
  %y = call i32 @dx.op.threadIdInGroup.i32(i32 95, i32 1)
  %rowStart = shl i32 %row, 5
  %tileRow = shl i32 %y, 3
  %place = add i32 %tileRow, %x
  %ownA = getelementptr [64 x float], [64 x float] addrspace(3)* @tileA, i32 0, i32 %place
  %ownB = getelementptr [64 x float], [64 x float] addrspace(3)* @tileB, i32 0, i32 %place
  br label %tile

tile:
  %first = phi i32 [ 0, %start ], [ %nextFirst, %tileDone ]
  %sum = phi float [ 0.0, %start ], [ %newSum, %tileDone ]
  %columnA = add i32 %first, %x
  %indexA = add i32 %rowStart, %columnA
  %as = call %Floats @dx.op.rawBufferLoad.f32(i32 139, %Handle %a, i32 %indexA, i32 0, i8 1, i32 4)
  %valueA = extractvalue %Floats %as, 0
  store float %valueA, float addrspace(3)* %ownA
  %rowB = add i32 %first, %y
  %rowStartB = shl i32 %rowB, 5
  %indexB = add i32 %rowStartB, %column
  %bs = call %Floats @dx.op.rawBufferLoad.f32(i32 139, %Handle %b, i32 %indexB, i32 0, i8 1, i32 4)
  %valueB = extractvalue %Floats %bs, 0
  store float %valueB, float addrspace(3)* %ownB
  call void @dx.op.barrier(i32 80, i32 9)
  br label %multiply

multiply:
  %k = phi i32 [ 0, %tile ], [ %nextK, %multiply ]
  %partial = phi float [ %sum, %tile ], [ %newSum, %multiply ]
  %placeA = add i32 %tileRow, %k
  %otherRow = shl i32 %k, 3
  %placeB = add i32 %otherRow, %x
  %addressA = getelementptr [64 x float], [64 x float] addrspace(3)* @tileA, i32 0, i32 %placeA
  %addressB = getelementptr [64 x float], [64 x float] addrspace(3)* @tileB, i32 0, i32 %placeB
  %factorA = load float, float addrspace(3)* %addressA
  %factorB = load float, float addrspace(3)* %addressB
  %one = fmul float %factorA, %factorB
  %newSum = fadd float %partial, %one
  %nextK = add i32 %k, 1
  %isTileDone = icmp eq i32 %nextK, 8
  br i1 %isTileDone, label %tileDone, label %multiply

tileDone:
  call void @dx.op.barrier(i32 80, i32 9)
  %nextFirst = add i32 %first, 8
  %isDone = icmp eq i32 %nextFirst, 32
  br i1 %isDone, label %end, label %tile

end:
  %product = call %Handle @dx.op.createHandle(i32 57, i8 1, i32 0, i32 0, i1 false)
  %index = add i32 %rowStart, %column
  call void @dx.op.rawBufferStore.f32(i32 140, %Handle %product, i32 %index, i32 0, float %newSum, float undef, float undef, float undef, i8 1, i32 4)
  ret void
}

!dx.entryPoints = !{!0}
!0 = !{void ()* @main, !"main", null, !1, !{i32 4, !{i32 8, i32 8, i32 1}}}
!1 = !{!{!2, !3}, !{!4}, null, null}
!2 = !{i32 0, i8* undef, !"a", i32 0, i32 0, i32 1, i32 12, i32 0, !{i32 1, i32 4}}
!3 = !{i32 1, i8* undef, !"b", i32 0, i32 1, i32 1, i32 12, i32 0, !{i32 1, i32 4}}
!4 = !{i32 0, i8* undef, !"product", i32 0, i32 0, i32 1, i32 12, i1 false, i1 false, i1 false, !{i32 1, i32 4}}

; Within each thread group of 64: sums[i] = values[first of the group] + ... + values[i].
;
; In each step a thread adds what the thread 1, 2, 4, ... places before it has. A barrier parts reading from writing,
; since all threads use the same memory.

%Handle = type { i8* }
%Words = type { i32, i32, i32, i32, i32 }

@running = external addrspace(3) global [64 x i32], align 4

declare i32 @dx.op.threadId.i32(i32, i32)
declare i32 @dx.op.threadIdInGroup.i32(i32, i32)
declare void @dx.op.barrier(i32, i32)
declare %Handle @dx.op.createHandle(i32, i8, i32, i32, i1)
declare %Words @dx.op.rawBufferLoad.i32(i32, %Handle, i32, i32, i8, i32)
declare void @dx.op.rawBufferStore.i32(i32, %Handle, i32, i32, i32, i32, i32, i32, i8, i32)

define void @main() {
start:
  %values = call %Handle @dx.op.createHandle(i32 57, i8 0, i32 0, i32 0, i1 false)
  %i = call i32 @dx.op.threadId.i32(i32 93, i32 0)
  %thread = call i32 @dx.op.threadIdInGroup.i32(i32 95, i32 0)
  %words = call %Words @dx.op.rawBufferLoad.i32(i32 139, %Handle %values, i32 %i, i32 0, i8 1, i32 4)
  %value = extractvalue %Words %words, 0
  %own = getelementptr [64 x i32], [64 x i32] addrspace(3)* @running, i32 0, i32 %thread
  br label %step

step:
  %distance = phi i32 [ 1, %start ], [ %twice, %added ]
  %sum = phi i32 [ %value, %start ], [ %newSum, %added ]
  store i32 %sum, i32 addrspace(3)* %own
  call void @dx.op.barrier(i32 80, i32 9)
  %hasOther = icmp uge i32 %thread, %distance
  br i1 %hasOther, label %add, label %added

add:
  %before = sub i32 %thread, %distance
  %other = getelementptr [64 x i32], [64 x i32] addrspace(3)* @running, i32 0, i32 %before
  %theirs = load i32, i32 addrspace(3)* %other
  %larger = add i32 %sum, %theirs
  br label %added

added:
  %newSum = phi i32 [ %sum, %step ], [ %larger, %add ]
  call void @dx.op.barrier(i32 80, i32 9)
  %twice = shl i32 %distance, 1
  %isDone = icmp eq i32 %twice, 64
  br i1 %isDone, label %end, label %step

end:
  %sums = call %Handle @dx.op.createHandle(i32 57, i8 1, i32 0, i32 0, i1 false)
  call void @dx.op.rawBufferStore.i32(i32 140, %Handle %sums, i32 %i, i32 0, i32 %newSum, i32 undef, i32 undef, i32 undef, i8 1, i32 4)
  ret void
}

!dx.entryPoints = !{!0}
!0 = !{void ()* @main, !"main", null, !1, !{i32 4, !{i32 64, i32 1, i32 1}}}
!1 = !{!{!2}, !{!3}, null, null}
!2 = !{i32 0, i8* undef, !"values", i32 0, i32 0, i32 1, i32 12, i32 0, !{i32 1, i32 4}}
!3 = !{i32 0, i8* undef, !"sums", i32 0, i32 0, i32 1, i32 12, i1 false, i1 false, i1 false, !{i32 1, i32 4}}

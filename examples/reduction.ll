; sums[g] = the sum of the 64 values that belong to thread group g.
;
; The threads of a group add in pairs: 32 of them, then 16, and so on. Each step waits for the one before, at a
; barrier. Every thread of the group has to reach each barrier, so those that have nothing left to add go round the
; loop with the others and don't return early.

%Handle = type { i8* }
%Words = type { i32, i32, i32, i32, i32 }

; Memory that the threads of a group share.
@partial = external addrspace(3) global [64 x i32], align 4

declare i32 @dx.op.threadId.i32(i32, i32)
declare i32 @dx.op.groupId.i32(i32, i32)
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
  %own = getelementptr [64 x i32], [64 x i32] addrspace(3)* @partial, i32 0, i32 %thread
  store i32 %value, i32 addrspace(3)* %own
  br label %step

step:
  %half = phi i32 [ 32, %start ], [ %next, %added ]
  call void @dx.op.barrier(i32 80, i32 9)
  %adds = icmp ult i32 %thread, %half
  br i1 %adds, label %add, label %added

add:
  %opposite = add i32 %thread, %half
  %other = getelementptr [64 x i32], [64 x i32] addrspace(3)* @partial, i32 0, i32 %opposite
  %a = load i32, i32 addrspace(3)* %own
  %b = load i32, i32 addrspace(3)* %other
  %sum = add i32 %a, %b
  store i32 %sum, i32 addrspace(3)* %own
  br label %added

added:
  %next = lshr i32 %half, 1
  %isDone = icmp eq i32 %next, 0
  br i1 %isDone, label %end, label %step

end:
  %isFirst = icmp eq i32 %thread, 0
  br i1 %isFirst, label %write, label %return

write:
  %sums = call %Handle @dx.op.createHandle(i32 57, i8 1, i32 0, i32 0, i1 false)
  %group = call i32 @dx.op.groupId.i32(i32 94, i32 0)
  %total = load i32, i32 addrspace(3)* %own
  call void @dx.op.rawBufferStore.i32(i32 140, %Handle %sums, i32 %group, i32 0, i32 %total, i32 undef, i32 undef, i32 undef, i8 1, i32 4)
  br label %return

return:
  ret void
}

!dx.entryPoints = !{!0}
!0 = !{void ()* @main, !"main", null, !1, !{i32 4, !{i32 64, i32 1, i32 1}}}
!1 = !{!{!2}, !{!3}, null, null}
!2 = !{i32 0, i8* undef, !"values", i32 0, i32 0, i32 1, i32 12, i32 0, !{i32 1, i32 4}}
!3 = !{i32 0, i8* undef, !"sums", i32 0, i32 0, i32 1, i32 12, i1 false, i1 false, i1 false, !{i32 1, i32 4}}

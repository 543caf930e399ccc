; LLVM follows chains of instructions by recursion, and the thread that compiles may have 1 MiB of stack, as here.

; RUN: awk '/^  ; CHAIN/ { for (i = 0; i < 4000; ++i) { \
; RUN:         print "  %m" i " = mul i32 %a" i ", %a" i; \
; RUN:         print "  %a" i + 1 " = add i32 %m" i ", 1" } next } 1' %s > %t.ll
; RUN: (ulimit -s 1024; run_shaders %t.ll) | FileCheck %s --match-full-lines --implicit-check-not={{.}}
; CHECK: u0 result: 3461111898 833855397 3461111898 833855397 4 5 6 7 8 9 10 11 12 13 14 15

%Handle = type { i8* }
declare i32 @dx.op.threadId.i32(i32, i32)
declare void @dx.op.barrier(i32, i32)
declare %Handle @dx.op.createHandle(i32, i8, i32, i32, i1)
declare void @dx.op.bufferStore.i32(i32, %Handle, i32, i32, i32, i32, i32, i32, i8)

define void @main() {
  %result = call %Handle @dx.op.createHandle(i32 57, i8 1, i32 0, i32 0, i1 false)
  %a0 = call i32 @dx.op.threadId.i32(i32 93, i32 0)
  ; CHAIN
  call void @dx.op.barrier(i32 80, i32 9)
  %byte = shl i32 %a0, 2
  call void @dx.op.bufferStore.i32(i32 69, %Handle %result, i32 %byte, i32 undef, i32 %a4000, i32 undef, i32 undef, i32 undef, i8 1)
  ret void
}

!dx.entryPoints = !{!0}
!0 = !{void ()* @main, !"main", null, !1, !{i32 4, !{i32 4, i32 1, i32 1}}}
!1 = !{null, !{!2}, null, null}
!2 = !{i32 0, i8* undef, !"result", i32 0, i32 0, i32 1, i32 11, i1 false, i1 false, i1 false, null}

; What LLVM itself refuses fails the compile and leaves the program that asked for it.

; RUN: not run_shaders %s 2>&1 | FileCheck %s --implicit-check-not={{.}}
; CHECK: {{.*}}forbidden_call.ll can't be compiled: the compiler gives no reason{{$}}

declare void @forbidden() "dontcall-error"

define void @main() {
  call void @forbidden()
  ret void
}
!dx.entryPoints = !{!0}
!0 = !{void ()* @main, !"main", null, null, !{i32 4, !{i32 4, i32 1, i32 1}}}

; RUN: run_passes single-return < %s | FileCheck %s

define i32 @main(i1 %test) {
  br i1 %test, label %a, label %b
a:
  ret i32 1, !is_uniform !0
b:
  ret i32 2, !is_uniform !0
}
; CHECK-LABEL: define i32 @main(
; CHECK:         br label %single_return, !is_uniform
; CHECK:         br label %single_return, !is_uniform
; CHECK:       single_return:
; CHECK-NEXT:    %returns_phi = phi i32 [ 1, %a ], [ 2, %b ], !is_uniform
; CHECK-NEXT:    ret i32 %returns_phi, !is_uniform

define i32 @mixed(i1 %test) {
  br i1 %test, label %a, label %b
a:
  ret i32 1, !is_uniform !0
b:
  ret i32 2
}
; CHECK-LABEL: define i32 @mixed(
; CHECK-NOT:     !is_uniform
; CHECK:         ret i32 %returns_phi

!0 = !{!"is_uniform"}

; Locals keep their alignment: in a loop they go to the first block, and behind barriers every warp's slice is aligned.
;
; RUN: run_passes context-allocations hoist-allocas hoist-group-id < %s | FileCheck %s

target datalayout = "e-p:32:32-n8:16:32"
@group = global i32 0
@shared = external addrspace(3) global i32
!numWarps = !{!0}
!0 = !{i32 3}
!1 = !{i32 1}

declare [5 x i32]* @meta.warp.ctxmalloc(i32, i32, i32)

; CHECK: @__ctxmalloc_store.main.kept = global [96 x i8] undef, align 16

define void @main(i32 %warp) {
entry:
  br label %loop
; CHECK:       entry:
; CHECK-NEXT:    [[LOCAL:%.*]] = alloca [5 x i32], align 32
; CHECK-NEXT:    [[ID:%.*]] = load i32, i32* @group
; CHECK-NEXT:    br label %loop
loop:
  %local = alloca [5 x i32], align 32
  %kept = call [5 x i32]* @meta.warp.ctxmalloc(i32 20, i32 %warp, i32 16)
; CHECK:         mul i32 32, %warp
  %id = load i32, i32* @group, !HoistMe !1
  %first = getelementptr [5 x i32], [5 x i32]* %local, i32 0, i32 %id
; CHECK:         getelementptr [5 x i32], [5 x i32]* [[LOCAL]], i32 0, i32 [[ID]]
  %second = getelementptr [5 x i32], [5 x i32]* %kept, i32 0, i32 0
  store i32 1, i32* %first
  store i32 1, i32* %second
  br label %loop
}

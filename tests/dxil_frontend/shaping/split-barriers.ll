; This pass numbers the continuations from the last barrier on, and writes offsets and functions into the markers.
;
; RUN: run_passes split-barriers size-warpspills < %s | FileCheck %s

target datalayout = "e-p:32:32-i64:64-n8:16:32"
declare void @meta.dx.op.barrier(i32, i8*)
declare i32 @value()

define void @main(i1 %test, i32* %out) {
  %a = call i32 @value()
  %b = zext i32 %a to i64
  %c = trunc i32 %a to i8
  call void @meta.dx.op.barrier(i32 -1, i8* null)
  %a2 = trunc i64 %b to i32
  %a3 = zext i8 %c to i32
  store i32 %a, i32* %out
  store i32 %a2, i32* %out
  store i32 %a3, i32* %out
  br i1 %test, label %one, label %other
one:
  call void @meta.dx.op.barrier(i32 -1, i8* null)
  br label %joined
other:
  call void @meta.dx.op.barrier(i32 -1, i8* null)
  br label %joined
joined:
  store i32 %a, i32* %out
  ret void
}

; The continuations behind the two arms are the same, so one of them is gone, and nothing returns its number.
; CHECK-NOT:     state_check_cf2
; CHECK-LABEL: define i32 @main_CF0(
; CHECK:         call void @meta.warp.spill.i32(i32 %a, i32 -1, i32 0)
; CHECK-NEXT:    call void @meta.warp.spill.i64(i64 %b, i32 -1, i32 4)
; CHECK-NEXT:    call void @meta.warp.spill.i8(i8 %c, i32 -1, i32 12)
; CHECK-NEXT:    call void @meta.dx.op.barrier(i32 3, i8* bitcast (i32 (i1, i32*)* @main_CF3 to i8*))
; CHECK-NEXT:    ret i32 3

; CHECK-LABEL: define i32 @main_CF3(
; CHECK:         %b = call i64 @meta.warp.fill.i64(i32 -1, i32 4)
; CHECK:         call void @meta.dx.op.barrier(i32 1, i8* bitcast (i32 (i1, i32*)* @main_CF1 to i8*))
; CHECK-NEXT:    ret i32 1
; CHECK:         call void @meta.dx.op.barrier(i32 1, i8* bitcast (i32 (i1, i32*)* @main_CF1 to i8*))
; CHECK-NEXT:    ret i32 1

; CHECK-NOT:   @main_CF2
; CHECK:       !spillFillWarpSize = !{[[SIZE:![0-9]+]]}
; CHECK:       [[SIZE]] = !{i32 13}

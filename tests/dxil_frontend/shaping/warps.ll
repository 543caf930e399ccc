; A vectorised function computes four threads along x. Each row of six threads needs two warps.
;
; RUN: run_passes warps spill-buffer warp-lowering < %s | FileCheck %s
; RUN: run_passes --no-spreel warps < %s | FileCheck %s --check-prefix=SCALAR
; RUN: sed 's/!simd_width !1/!simd_width !1 !simd_dim !2/' %s | run_passes warps | FileCheck %s --check-prefix=COLUMNS

target datalayout = "e-p:32:32-n8:16:32"
@ThreadGroupSize_X = constant i32 6
@ThreadGroupSize_Y = constant i32 3
@ThreadGroupSize_Z = constant i32 1
!spillFillWarpSize = !{!0}
!0 = !{i32 12}
!1 = !{i32 4}
!2 = !{i32 1}

declare i32 @dx.op.threadIdInGroup.i32(i32, i32)
declare float @pexa.PexISA.DCL.SystemValue.f32(i32)
declare i32 @meta.warp.spill(double, i32, i32)
declare i32 @meta.warp.spill.1(i32, i32, i32)
declare double @meta.warp.fill(i32)
declare i32 @meta.warp.fill.1(i32)

define i32 @main(i32* %out) !simd_width !1 {
  %d = call double @meta.warp.fill(i32 0)
  %i = call i32 @meta.warp.fill.1(i32 0)
  %y = call i32 @dx.op.threadIdInGroup.i32(i32 95, i32 1)
  store i32 %y, i32* %out
  %x = call float @pexa.PexISA.DCL.SystemValue.f32(i32 17)
  %bits = bitcast float %x to i32
  %next = call i32 @meta.warp.spill(double %d, i32 0, i32 0)
  %end = call i32 @meta.warp.spill.1(i32 %i, i32 0, i32 %next)
  ret i32 %bits
}

; Two warps in each of three rows.
; CHECK:       @__barrier_context_store = global [72 x i8] zeroinitializer, align 4
; CHECK-LABEL: define i32 @main(
; CHECK:         %phi.tid.in.group.x = phi i32 [ 0, %warp_loop_header_y ], [ [[NEXT:%.*]], %warp_loop_footer_x ]
; CHECK:         [[OFFSET:%.*]] = mul i32 12, %warp.counter.phi.x
; CHECK:         load double, double* {{.*}}, align 1
; CHECK:         [[SECOND:%.*]] = add i32 8, {{%.*}}
; CHECK:         load i32, i32* {{.*}}, align 1
; CHECK:         store i32 %phi.tid.in.group.y, i32* %out
; CHECK:         bitcast i32 %phi.tid.in.group.x to float
; CHECK-NOT:     @meta
; CHECK:         [[NEXT]] = add i32 %phi.tid.in.group.x, 4
; CHECK:         %return_phi = phi i32
; CHECK-NEXT:    ret i32 %return_phi
; CHECK:       !numWarps = !{[[WARPS:![0-9]+]]}
; CHECK:       [[WARPS]] = !{i32 6}

; A compile that doesn't vectorise ignores the width.
; SCALAR:      !numWarps = !{[[WARPS:![0-9]+]]}
; SCALAR:      [[WARPS]] = !{i32 18}

; Along y, one warp for each of the six columns: three threads and a lane without one.
; COLUMNS:     define i32 @main({{.*}} !DMask [[MASK:![0-9]+]]
; COLUMNS:       %phi.tid.in.group.x = phi i32 [ 0, %warp_loop_header_y ], [ [[X:%.*]], %warp_loop_footer_x ]
; COLUMNS:       [[X]] = add i32 %phi.tid.in.group.x, 1
; COLUMNS:       add i32 %phi.tid.in.group.y, 4
; COLUMNS:     !numWarps = !{[[WARPS:![0-9]+]]}
; COLUMNS-DAG: [[WARPS]] = !{i32 6}
; COLUMNS-DAG: [[MASK]] = !{<4 x i1> <i1 true, i1 true, i1 true, i1 false>}

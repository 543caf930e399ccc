; The entry becomes a loop over continuations. What a barrier's spills write, the fills behind it read in that order.
; What is made of a few numbers that a thread finds again is worked out anew, except floats.
;
; RUN: run_passes barriers < %s | FileCheck %s
; RUN: env KNOB_MAX_SPILL_OPT_COST=4294967295 run_passes barriers < %s | FileCheck %s --check-prefix=CHEAP
; RUN: rm -rf %t && mkdir %t && env TMPDIR=%t KNOB_DUMP_SHADER_IR=1 run_passes barriers < %s
; RUN: ls -R %t | FileCheck %s --check-prefix=FILES

target datalayout = "e-p:32:32-i64:64-n8:16:32"
declare void @meta.dx.op.barrier(i32, i8*)
declare i32 @value()
declare i32 @dx.op.threadIdInGroup.i32(i32, i32)

define void @main(i32 %a, i32* %out) section ".entrypoint" {
  %b = mul i32 %a, %a
  %c = mul i32 %b, %b
  %m1 = mul i32 %c, %c
  %m2 = mul i32 %m1, %c
  %m3 = mul i32 %m2, %c
  %m4 = mul i32 %m3, %c
  %m5 = mul i32 %m4, %c
  %m6 = mul i32 %m5, %c
  %m7 = mul i32 %m6, %c
  %m8 = mul i32 %m7, %c
  %m9 = mul i32 %m8, %c
  %m10 = mul i32 %m9, %c
  %m11 = mul i32 %m10, %c
  %m12 = mul i32 %m11, %c
  %m13 = mul i32 %m12, %c
  %m14 = mul i32 %m13, %c
  %long = mul i32 %m14, %c
  %x = uitofp i32 %a to float
  %w = fmul float %x, %x
  %d = call i32 @value()
  %wide = zext i32 %d to i64
  %thread = call i32 @dx.op.threadIdInGroup.i32(i32 95, i32 0)
  %place = shl i32 %thread, 2
  call void @meta.dx.op.barrier(i32 -1, i8* null)
  store i32 %c, i32* %out
  store i32 %long, i32* %out
  %bits = bitcast float %w to i32
  store i32 %bits, i32* %out
  store i32 %d, i32* %out
  %low = trunc i64 %wide to i32
  store i32 %low, i32* %out
  store i32 %place, i32* %out
  call void @meta.dx.op.barrier(i32 -1, i8* null)
  store i32 %c, i32* %out
  ret void
}

; CHECK-LABEL: define void @main(i32 %a, i32* %out) section ".entrypoint" {
; CHECK:         %state_phi = phi i32 [ 0, %entry ], [ %next_state_phi, %state_done ]
; CHECK:       state_exec_cf2:
; CHECK-NEXT:    %next_state2 = call i32 @main_CF2(i32 %a, i32* %out)
; CHECK:         %next_state_phi = phi i32 [ %next_state0, %state_exec_cf0 ], [ %next_state1, %state_exec_cf1 ], [ %next_state2, %state_exec_cf2 ]

; CHECK-LABEL: define i32 @main_CF0(i32 %a, i32* %out) {
; CHECK:         call void @meta.dx.op.barrier(i32 1, i8* null)
; CHECK-NEXT:    [[FIRST:%.*]] = call i32 @meta.warp.spill(i32 %long, i32 0, i32 0)
; CHECK-NEXT:    [[SECOND:%.*]] = call i32 @meta.warp.spill.1(float %w, i32 0, i32 [[FIRST]])
; CHECK-NEXT:    [[THIRD:%.*]] = call i32 @meta.warp.spill(i32 %d, i32 0, i32 [[SECOND]])
; CHECK-NEXT:    call i32 @meta.warp.spill.2(i64 %wide, i32 0, i32 [[THIRD]])
; CHECK-NEXT:    ret i32 1

; CHECK-LABEL: define i32 @main_CF1(i32 %a, i32* %out) {
; CHECK-NEXT:  .postbarrier.1:
; CHECK-NEXT:    [[B:%.*]] = mul i32 %a, %a
; CHECK-NEXT:    %c = mul i32 [[B]], [[B]]
; CHECK-NEXT:    %long = call i32 @meta.warp.fill(i32 0)
; CHECK-NEXT:    %w = call float @meta.warp.fill.{{[0-9]+}}(i32 0)
; CHECK-NEXT:    %d = call i32 @meta.warp.fill(i32 0)
; CHECK-NEXT:    %wide = call i64 @meta.warp.fill.{{[0-9]+}}(i32 0)
; CHECK-NEXT:    [[THREAD:%.*]] = call i32 @dx.op.threadIdInGroup.i32(i32 95, i32 0)
; CHECK-NEXT:    %place = shl i32 [[THREAD]], 2
; CHECK-NEXT:    store i32 %c, i32* %out
; CHECK-NOT:     meta.warp.spill
; CHECK:         ret i32 2

; CHECK-LABEL: define i32 @main_CF2(
; CHECK:         ret i32 -1

; One that is allowed to cost anything may be made of many.
; CHEAP-LABEL: define i32 @main_CF1(
; CHEAP-NOT:     fill
; CHEAP:         %long = mul
; CHEAP-NEXT:    %w = call float @meta.warp.fill

; CHECK:       !hasBarriers = !{[[ONE:![0-9]+]]}
; CHECK:       !spillFillWarpSize = !{[[SIZE:![0-9]+]]}
; CHECK:       [[ONE]] = !{i32 1}
; CHECK:       [[SIZE]] = !{i32 20}

; Every step leaves a dump, of the entry or of the continuation that it is about.
; FILES-DAG: {{^}}main.barriers.splitblocks.ll
; FILES-DAG: {{^}}main.barriers.pre_fixup_fills.ll
; FILES-DAG: {{^}}main.barriers.fixup_fills.ll
; FILES-DAG: {{^}}main_CF2.barriers.pre_fixup_phis.ll
; FILES-DAG: {{^}}main_CF2.barriers.fixup_phis.ll
; FILES-DAG: {{^}}cfg.main.barriers.dot

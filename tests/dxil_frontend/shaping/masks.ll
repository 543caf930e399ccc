; What only foreign programs ask for: accesses under a mask, and a hull shader's loop over its control points.
;
; RUN: run_passes mask-accesses hull-warps < %s | FileCheck %s

target datalayout = "e-p:32:32-n8:16:32"
@HSOutputControlPointCount = constant i32 3
!hasBarriers = !{!0}
!0 = !{i32 1}
declare void @meta.entry.mask.marker(i1)
declare i32 @pexa.PexISA.patchInstanceId()

define void @main(i1 %mask, i32* %at) {
  call void @meta.entry.mask.marker(i1 %mask)
  %old = load i32, i32* %at, align 4
  %point = call i32 @pexa.PexISA.patchInstanceId()
  %new = add i32 %old, %point
  store i32 %new, i32* %at, align 4
  ret void
}

; CHECK:         icmp ult i32 %phi.tess.out.ctrlpnt.counter, 3
; CHECK:         [[MASK:%.*]] = insertelement <1 x i1> zeroinitializer, i1 %mask, i64 0
; CHECK:         call <1 x i32> @llvm.masked.load.v1i32.p0v1i32(<1 x i32>* {{%.*}}, i32 4, <1 x i1> [[MASK]], <1 x i32> {{undef|poison}})
; CHECK:         add i32 {{%.*}}, %phi.tess.out.ctrlpnt.counter
; CHECK:         call void @llvm.masked.store.v1i32.p0v1i32(

; Instructions marked `fast` still keep infinities and NaN: hidden elements have no weight in a softmax, isnan()
; finds what the logarithm of a negative number gave, and 2 / sqrt(0) is infinite. The limits are chosen by
; branches, since passes that come before the lowering work on those.

; RUN: run_shaders %s | FileCheck %s --match-full-lines --strict-whitespace --implicit-check-not={{.}}
;      CHECK:u0 weights: 1 0 4 0 16 0 64 0 256 0 1024 0 4096 0 16384 0
; CHECK-NEXT:u1 undefined: 1 1 1 0 0 0 0 0 0 0 0 0 0 0 0 0
; CHECK-NEXT:u2 limited: 0 -inf 4 -inf 8 -inf 12 -inf 16 -inf 20 -inf 24 -inf 28 -inf
; CHECK-NEXT:u3 marks: 0 2 2 2 4 2 6 2 8 2 10 2 12 2 14 2
; CHECK-NEXT:u4 inverseRoots: inf 2 inf 0.666667 inf 0.4 inf 0.285714 inf 0.222222 inf 0.181818 inf 0.153846 inf 0.133333

target datalayout = "e-m:e-p:32:32-i1:32-i8:32-i16:32-i32:32-i64:64-f16:32-f32:32-f64:64-n8:16:32:64"
target triple = "dxil-ms-dx"

%dx.types.Handle = type { i8* }
%struct.RWByteAddressBuffer = type { i32 }

define void @main() {
  %1 = call %dx.types.Handle @dx.op.createHandle(i32 57, i8 1, i32 4, i32 4, i1 false)
  %2 = call %dx.types.Handle @dx.op.createHandle(i32 57, i8 1, i32 3, i32 3, i1 false)
  %3 = call %dx.types.Handle @dx.op.createHandle(i32 57, i8 1, i32 2, i32 2, i1 false)
  %4 = call %dx.types.Handle @dx.op.createHandle(i32 57, i8 1, i32 1, i32 1, i1 false)
  %5 = call %dx.types.Handle @dx.op.createHandle(i32 57, i8 1, i32 0, i32 0, i1 false)
  %6 = call i32 @dx.op.threadId.i32(i32 93, i32 0)
  %7 = shl i32 %6, 2
  %8 = and i32 %6, 1
  %9 = icmp ne i32 %8, 0
  %10 = uitofp i32 %6 to float
  %11 = select i1 %9, float 0xFFF0000000000000, float 0.000000e+00
  %12 = fadd fast float %11, %10
  %13 = call float @dx.op.unary.f32(i32 21, float %12)
  call void @dx.op.bufferStore.f32(i32 69, %dx.types.Handle %5, i32 %7, i32 undef, float %13, float undef, float undef, float undef, i8 1)
  %14 = fadd fast float %10, -3.000000e+00
  %15 = call float @dx.op.unary.f32(i32 23, float %14)
  %16 = fmul fast float %15, 5.000000e-01
  %17 = call i1 @dx.op.isSpecialFloat.f32(i32 8, float %16)
  %18 = zext i1 %17 to i32
  call void @dx.op.bufferStore.i32(i32 69, %dx.types.Handle %4, i32 %7, i32 undef, i32 %18, i32 undef, i32 undef, i32 undef, i8 1)
  %19 = select i1 %9, float %10, float 0.000000e+00
  %20 = fmul fast float %19, %19
  %21 = call float @dx.op.unary.f32(i32 25, float %20)
  %22 = fmul fast float %21, 2.000000e+00
  call void @dx.op.bufferStore.f32(i32 69, %dx.types.Handle %1, i32 %7, i32 undef, float %22, float undef, float undef, float undef, i8 1)
  br i1 %9, label %23, label %24

; <label>:23
  call void @dx.op.bufferStore.i32(i32 69, %dx.types.Handle %2, i32 %7, i32 undef, i32 1, i32 undef, i32 undef, i32 undef, i8 1)
  br label %24

; <label>:24
  %25 = phi i1 [ true, %23 ], [ false, %0 ]
  %26 = phi float [ 0xFFF0000000000000, %23 ], [ %10, %0 ]
  %27 = fadd fast float %26, %10
  call void @dx.op.bufferStore.f32(i32 69, %dx.types.Handle %3, i32 %7, i32 undef, float %27, float undef, float undef, float undef, i8 1)
  br i1 %25, label %28, label %29

; <label>:28
  call void @dx.op.bufferStore.i32(i32 69, %dx.types.Handle %2, i32 %7, i32 undef, i32 2, i32 undef, i32 undef, i32 undef, i8 1)
  br label %29

; <label>:29
  ret void
}

declare i32 @dx.op.threadId.i32(i32, i32) #0
declare float @dx.op.unary.f32(i32, float) #0
declare i1 @dx.op.isSpecialFloat.f32(i32, float) #0
declare %dx.types.Handle @dx.op.createHandle(i32, i8, i32, i32, i1) #1
declare void @dx.op.bufferStore.f32(i32, %dx.types.Handle, i32, i32, float, float, float, float, i8) #2
declare void @dx.op.bufferStore.i32(i32, %dx.types.Handle, i32, i32, i32, i32, i32, i32, i8) #2

attributes #0 = { nounwind readnone }
attributes #1 = { nounwind readonly }
attributes #2 = { nounwind }

!dx.version = !{!0}
!dx.valver = !{!0}
!dx.shaderModel = !{!1}
!dx.resources = !{!2}
!dx.entryPoints = !{!9}

!0 = !{i32 1, i32 0}
!1 = !{!"cs", i32 6, i32 0}
!2 = !{null, !3, null, null}
!3 = !{!4, !5, !6, !7, !8}
!4 = !{i32 0, %struct.RWByteAddressBuffer* undef, !"weights", i32 0, i32 0, i32 1, i32 11, i1 false, i1 false, i1 false, null}
!5 = !{i32 1, %struct.RWByteAddressBuffer* undef, !"undefined", i32 0, i32 1, i32 1, i32 11, i1 false, i1 false, i1 false, null}
!6 = !{i32 2, %struct.RWByteAddressBuffer* undef, !"limited", i32 0, i32 2, i32 1, i32 11, i1 false, i1 false, i1 false, null}
!7 = !{i32 3, %struct.RWByteAddressBuffer* undef, !"marks", i32 0, i32 3, i32 1, i32 11, i1 false, i1 false, i1 false, null}
!8 = !{i32 4, %struct.RWByteAddressBuffer* undef, !"inverseRoots", i32 0, i32 4, i32 1, i32 11, i1 false, i1 false, i1 false, null}
!9 = !{void ()* @main, !"main", null, !2, !10}
!10 = !{i32 0, i64 16, i32 4, !11}
!11 = !{i32 16, i32 1, i32 1}

; The largest and the smallest of many numbers, of which every third isn't one and doesn't count. For every third thread
; that is the first.

; RUN: run_shaders %s | FileCheck %s --match-full-lines --strict-whitespace --implicit-check-not={{.}}
;      CHECK:u0 largest: 236 236 246 251 251 261 266 266 276 281 281 291 296 296 306 311
; CHECK-NEXT:u1 smallest: 6 6 11 21 21 26 36 36 41 51 51 56 66 66 71 81

;   static const float table[64] = {NaN, 6, 11, NaN, 21, …};
;   RWByteAddressBuffer largest, smallest;
;   [numthreads(16, 1, 1)] void main(uint t : SV_DispatchThreadID) {
;       float most = table[t], least = most;
;       for (uint k = 1; k < 48; ++k)
;           most = max(most, table[k + t]);
;       for (uint n = 1; n < 48; ++n)
;           least = min(least, table[n + t]);
;       largest.Store(4 * t, most);
;       smallest.Store(4 * t, least);
;   }

target datalayout = "e-m:e-p:32:32-i1:32-i8:32-i16:32-i32:32-i64:64-f16:32-f32:32-f64:64-n8:16:32:64"
target triple = "dxil-ms-dx"

%dx.types.Handle = type { i8* }
%struct.RWByteAddressBuffer = type { i32 }

@table = internal unnamed_addr constant [64 x float] [float 0x7FF8000000000000, float 6.000000e+00, float 1.100000e+01, float 0x7FF8000000000000, float 2.100000e+01, float 2.600000e+01, float 0x7FF8000000000000, float 3.600000e+01, float 4.100000e+01, float 0x7FF8000000000000, float 5.100000e+01, float 5.600000e+01, float 0x7FF8000000000000, float 6.600000e+01, float 7.100000e+01, float 0x7FF8000000000000, float 8.100000e+01, float 8.600000e+01, float 0x7FF8000000000000, float 9.600000e+01, float 1.010000e+02, float 0x7FF8000000000000, float 1.110000e+02, float 1.160000e+02, float 0x7FF8000000000000, float 1.260000e+02, float 1.310000e+02, float 0x7FF8000000000000, float 1.410000e+02, float 1.460000e+02, float 0x7FF8000000000000, float 1.560000e+02, float 1.610000e+02, float 0x7FF8000000000000, float 1.710000e+02, float 1.760000e+02, float 0x7FF8000000000000, float 1.860000e+02, float 1.910000e+02, float 0x7FF8000000000000, float 2.010000e+02, float 2.060000e+02, float 0x7FF8000000000000, float 2.160000e+02, float 2.210000e+02, float 0x7FF8000000000000, float 2.310000e+02, float 2.360000e+02, float 0x7FF8000000000000, float 2.460000e+02, float 2.510000e+02, float 0x7FF8000000000000, float 2.610000e+02, float 2.660000e+02, float 0x7FF8000000000000, float 2.760000e+02, float 2.810000e+02, float 0x7FF8000000000000, float 2.910000e+02, float 2.960000e+02, float 0x7FF8000000000000, float 3.060000e+02, float 3.110000e+02, float 0x7FF8000000000000], align 4

define void @main() {
  %1 = call %dx.types.Handle @dx.op.createHandle(i32 57, i8 1, i32 1, i32 1, i1 false)
  %2 = call %dx.types.Handle @dx.op.createHandle(i32 57, i8 1, i32 0, i32 0, i1 false)
  %3 = call i32 @dx.op.threadId.i32(i32 93, i32 0)
  %4 = getelementptr inbounds [64 x float], [64 x float]* @table, i32 0, i32 %3
  %5 = load float, float* %4, align 4
  br label %6

6:
  %7 = phi float [ %5, %0 ], [ %12, %6 ]
  %8 = phi i32 [ 1, %0 ], [ %13, %6 ]
  %9 = add i32 %8, %3
  %10 = getelementptr inbounds [64 x float], [64 x float]* @table, i32 0, i32 %9
  %11 = load float, float* %10, align 4
  %12 = call float @dx.op.binary.f32(i32 35, float %7, float %11)
  %13 = add nuw nsw i32 %8, 1
  %14 = icmp eq i32 %13, 48
  br i1 %14, label %15, label %6

15:
  %16 = phi float [ %5, %6 ], [ %21, %15 ]
  %17 = phi i32 [ 1, %6 ], [ %22, %15 ]
  %18 = add i32 %17, %3
  %19 = getelementptr inbounds [64 x float], [64 x float]* @table, i32 0, i32 %18
  %20 = load float, float* %19, align 4
  %21 = call float @dx.op.binary.f32(i32 36, float %16, float %20)
  %22 = add nuw nsw i32 %17, 1
  %23 = icmp eq i32 %22, 48
  br i1 %23, label %24, label %15

24:
  %25 = shl i32 %3, 2
  call void @dx.op.bufferStore.f32(i32 69, %dx.types.Handle %2, i32 %25, i32 undef, float %12, float undef, float undef, float undef, i8 1)
  call void @dx.op.bufferStore.f32(i32 69, %dx.types.Handle %1, i32 %25, i32 undef, float %21, float undef, float undef, float undef, i8 1)
  ret void
}

declare i32 @dx.op.threadId.i32(i32, i32) #0
declare float @dx.op.binary.f32(i32, float, float) #0
declare %dx.types.Handle @dx.op.createHandle(i32, i8, i32, i32, i1) #1
declare void @dx.op.bufferStore.f32(i32, %dx.types.Handle, i32, i32, float, float, float, float, i8) #2

attributes #0 = { nounwind readnone }
attributes #1 = { nounwind readonly }
attributes #2 = { nounwind }

!dx.version = !{!0}
!dx.valver = !{!0}
!dx.shaderModel = !{!1}
!dx.resources = !{!2}
!dx.entryPoints = !{!6}

!0 = !{i32 1, i32 0}
!1 = !{!"cs", i32 6, i32 0}
!2 = !{null, !3, null, null}
!3 = !{!4, !5}
!4 = !{i32 0, %struct.RWByteAddressBuffer* undef, !"largest", i32 0, i32 0, i32 1, i32 11, i1 false, i1 false, i1 false, null}
!5 = !{i32 1, %struct.RWByteAddressBuffer* undef, !"smallest", i32 0, i32 1, i32 1, i32 11, i1 false, i1 false, i1 false, null}
!6 = !{void ()* @main, !"main", null, !2, !7}
!7 = !{i32 0, i64 16, i32 4, !8}
!8 = !{i32 16, i32 1, i32 1}

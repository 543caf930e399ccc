; Loops long enough for LLVM's vectoriser, which would lose what they find: a variable that has no value before the
; loop, and a table that repeats, read with a step.

; RUN: run_shaders %s | FileCheck %s --match-full-lines --strict-whitespace --implicit-check-not={{.}}
;      CHECK:u0 found: 7 107 207 307 407 507 607 707 807 907 1007 1107 1207 1307 1407 1507
; CHECK-NEXT:u1 sums: 72530 72531 72532 72533 72534 72535 72536 72537 72538 72539 72540 72541 72542 72543 72544 72545

;   static const float table[64] = {0, 1, 4, 9, 16, …, 3969};
;   RWByteAddressBuffer found, sums;
;   [numthreads(16, 1, 1)] void main(uint t : SV_DispatchThreadID) {
;       uint value;
;       for (uint i = 0; i < 256; ++i)
;           if (i == 3 * t)
;               value = 100 * t + 7;
;       found.Store(4 * t, value);
;       float sum = t;
;       for (uint k = 0; k < 180; k += 3)
;           sum += table[k & 63];
;       sums.Store(4 * t, sum);
;   }

target datalayout = "e-m:e-p:32:32-i1:32-i8:32-i16:32-i32:32-i64:64-f16:32-f32:32-f64:64-n8:16:32:64"
target triple = "dxil-ms-dx"

%dx.types.Handle = type { i8* }
%struct.RWByteAddressBuffer = type { i32 }

@table = internal unnamed_addr constant [64 x float] [float 0.000000e+00, float 1.000000e+00, float 4.000000e+00, float 9.000000e+00, float 1.600000e+01, float 2.500000e+01, float 3.600000e+01, float 4.900000e+01, float 6.400000e+01, float 8.100000e+01, float 1.000000e+02, float 1.210000e+02, float 1.440000e+02, float 1.690000e+02, float 1.960000e+02, float 2.250000e+02, float 2.560000e+02, float 2.890000e+02, float 3.240000e+02, float 3.610000e+02, float 4.000000e+02, float 4.410000e+02, float 4.840000e+02, float 5.290000e+02, float 5.760000e+02, float 6.250000e+02, float 6.760000e+02, float 7.290000e+02, float 7.840000e+02, float 8.410000e+02, float 9.000000e+02, float 9.610000e+02, float 1.024000e+03, float 1.089000e+03, float 1.156000e+03, float 1.225000e+03, float 1.296000e+03, float 1.369000e+03, float 1.444000e+03, float 1.521000e+03, float 1.600000e+03, float 1.681000e+03, float 1.764000e+03, float 1.849000e+03, float 1.936000e+03, float 2.025000e+03, float 2.116000e+03, float 2.209000e+03, float 2.304000e+03, float 2.401000e+03, float 2.500000e+03, float 2.601000e+03, float 2.704000e+03, float 2.809000e+03, float 2.916000e+03, float 3.025000e+03, float 3.136000e+03, float 3.249000e+03, float 3.364000e+03, float 3.481000e+03, float 3.600000e+03, float 3.721000e+03, float 3.844000e+03, float 3.969000e+03], align 4

define void @main() {
  %1 = call %dx.types.Handle @dx.op.createHandle(i32 57, i8 1, i32 1, i32 1, i1 false)
  %2 = call %dx.types.Handle @dx.op.createHandle(i32 57, i8 1, i32 0, i32 0, i1 false)
  %3 = call i32 @dx.op.threadId.i32(i32 93, i32 0)
  %4 = mul i32 %3, 3
  %5 = mul i32 %3, 100
  %6 = add i32 %5, 7
  br label %7

7:
  %8 = phi i32 [ undef, %0 ], [ %11, %7 ]
  %9 = phi i32 [ 0, %0 ], [ %12, %7 ]
  %10 = icmp eq i32 %9, %4
  %11 = select i1 %10, i32 %6, i32 %8
  %12 = add nuw nsw i32 %9, 1
  %13 = icmp eq i32 %12, 256
  br i1 %13, label %14, label %7

14:
  %15 = shl i32 %3, 2
  call void @dx.op.bufferStore.i32(i32 69, %dx.types.Handle %2, i32 %15, i32 undef, i32 %11, i32 undef, i32 undef, i32 undef, i8 1)
  %16 = uitofp i32 %3 to float
  br label %17

17:
  %18 = phi i32 [ 0, %14 ], [ %24, %17 ]
  %19 = phi float [ %16, %14 ], [ %23, %17 ]
  %20 = and i32 %18, 63
  %21 = getelementptr inbounds [64 x float], [64 x float]* @table, i32 0, i32 %20
  %22 = load float, float* %21, align 4
  %23 = fadd fast float %22, %19
  %24 = add i32 %18, 3
  %25 = icmp ult i32 %24, 180
  br i1 %25, label %17, label %26

26:
  call void @dx.op.bufferStore.f32(i32 69, %dx.types.Handle %1, i32 %15, i32 undef, float %23, float undef, float undef, float undef, i8 1)
  ret void
}

declare i32 @dx.op.threadId.i32(i32, i32) #0
declare %dx.types.Handle @dx.op.createHandle(i32, i8, i32, i32, i1) #1
declare void @dx.op.bufferStore.i32(i32, %dx.types.Handle, i32, i32, i32, i32, i32, i32, i8) #2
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
!4 = !{i32 0, %struct.RWByteAddressBuffer* undef, !"found", i32 0, i32 0, i32 1, i32 11, i1 false, i1 false, i1 false, null}
!5 = !{i32 1, %struct.RWByteAddressBuffer* undef, !"sums", i32 0, i32 1, i32 1, i32 11, i1 false, i1 false, i1 false, null}
!6 = !{void ()* @main, !"main", null, !2, !7}
!7 = !{i32 0, i64 16, i32 4, !8}
!8 = !{i32 16, i32 1, i32 1}

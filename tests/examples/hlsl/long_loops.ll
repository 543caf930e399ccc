; Loops long enough for LLVM's vectoriser, which would lose what they find: a variable that has no value before the
; loop, a table that repeats, read with a step, a number that wraps, and an array that each round makes anew.

; RUN: run_shaders %s | FileCheck %s --match-full-lines --strict-whitespace --implicit-check-not={{.}}
;      CHECK:u0 found: 7 107 207 307 407 507 607 707 807 907 1007 1107 1207 1307 1407 1507
; CHECK-NEXT:u1 sums: 72530 72531 72532 72533 72534 72535 72536 72537 72538 72539 72540 72541 72542 72543 72544 72545
; CHECK-NEXT:u2 wrapped: 23604 23605 23606 23607 23608 23609 23610 23611 23612 23613 23614 23615 23616 23617 23618 23619
; CHECK-NEXT:u3 rounds: 6000 6000 6000 6000 6000 6000 6000 6000 6000 6000 6000 6000 6000 6000 6000 6000

;   static const float table[64] = {0, 1, 4, 9, 16, …, 3969};
;   RWByteAddressBuffer found, sums, wrapped, rounds;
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
;       uint total = t;
;       for (uint n = 0, place = 0; n < 200; ++n) {
;           total += place;
;           place = (place & 255) + 3;
;       }
;       wrapped.Store(4 * t, total);
;   }

target datalayout = "e-m:e-p:32:32-i1:32-i8:32-i16:32-i32:32-i64:64-f16:32-f32:32-f64:64-n8:16:32:64"
target triple = "dxil-ms-dx"

%dx.types.Handle = type { i8* }
%struct.RWByteAddressBuffer = type { i32 }

@table = internal unnamed_addr constant [64 x float] [float 0.000000e+00, float 1.000000e+00, float 4.000000e+00, float 9.000000e+00, float 1.600000e+01, float 2.500000e+01, float 3.600000e+01, float 4.900000e+01, float 6.400000e+01, float 8.100000e+01, float 1.000000e+02, float 1.210000e+02, float 1.440000e+02, float 1.690000e+02, float 1.960000e+02, float 2.250000e+02, float 2.560000e+02, float 2.890000e+02, float 3.240000e+02, float 3.610000e+02, float 4.000000e+02, float 4.410000e+02, float 4.840000e+02, float 5.290000e+02, float 5.760000e+02, float 6.250000e+02, float 6.760000e+02, float 7.290000e+02, float 7.840000e+02, float 8.410000e+02, float 9.000000e+02, float 9.610000e+02, float 1.024000e+03, float 1.089000e+03, float 1.156000e+03, float 1.225000e+03, float 1.296000e+03, float 1.369000e+03, float 1.444000e+03, float 1.521000e+03, float 1.600000e+03, float 1.681000e+03, float 1.764000e+03, float 1.849000e+03, float 1.936000e+03, float 2.025000e+03, float 2.116000e+03, float 2.209000e+03, float 2.304000e+03, float 2.401000e+03, float 2.500000e+03, float 2.601000e+03, float 2.704000e+03, float 2.809000e+03, float 2.916000e+03, float 3.025000e+03, float 3.136000e+03, float 3.249000e+03, float 3.364000e+03, float 3.481000e+03, float 3.600000e+03, float 3.721000e+03, float 3.844000e+03, float 3.969000e+03], align 4

; Each round has a fresh array of 1s, one of which becomes 3.
define i32 @count(i32 %i) noinline {
  br label %loop
loop:
  %k = phi i32 [ 0, %0 ], [ %next, %loop ]
  %sum = phi i32 [ 0, %0 ], [ %more, %loop ]
  %array = alloca [1024 x i32]
  %own = getelementptr [1024 x i32], [1024 x i32]* %array, i32 0, i32 %i
  %bytes = bitcast [1024 x i32]* %array to i8*
  call void @llvm.memset.p0i8.i32(i8* %bytes, i8 1, i32 4096, i1 false)
  %turn = and i32 %k, 3
  %other = getelementptr [1024 x i32], [1024 x i32]* %array, i32 0, i32 %turn
  store i32 3, i32* %other
  %read = load i32, i32* %own
  %low = and i32 %read, 3
  %more = add i32 %sum, %low
  %next = add i32 %k, 1
  %goesOn = icmp ult i32 %next, 4000
  br i1 %goesOn, label %loop, label %end
end:
  ret i32 %more
}

define void @main() {
  %1 = call %dx.types.Handle @dx.op.createHandle(i32 57, i8 1, i32 2, i32 2, i1 false)
  %2 = call %dx.types.Handle @dx.op.createHandle(i32 57, i8 1, i32 1, i32 1, i1 false)
  %3 = call %dx.types.Handle @dx.op.createHandle(i32 57, i8 1, i32 0, i32 0, i1 false)
  %4 = call i32 @dx.op.threadId.i32(i32 93, i32 0)
  %5 = mul i32 %4, 3
  %6 = mul i32 %4, 100
  %7 = add i32 %6, 7
  br label %8

8:
  %9 = phi i32 [ undef, %0 ], [ %12, %8 ]
  %10 = phi i32 [ 0, %0 ], [ %13, %8 ]
  %11 = icmp eq i32 %10, %5
  %12 = select i1 %11, i32 %7, i32 %9
  %13 = add nuw nsw i32 %10, 1
  %14 = icmp eq i32 %13, 256
  br i1 %14, label %15, label %8

15:
  %16 = shl i32 %4, 2
  call void @dx.op.bufferStore.i32(i32 69, %dx.types.Handle %3, i32 %16, i32 undef, i32 %12, i32 undef, i32 undef, i32 undef, i8 1)
  %17 = uitofp i32 %4 to float
  br label %18

18:
  %19 = phi i32 [ 0, %15 ], [ %25, %18 ]
  %20 = phi float [ %17, %15 ], [ %24, %18 ]
  %21 = and i32 %19, 63
  %22 = getelementptr inbounds [64 x float], [64 x float]* @table, i32 0, i32 %21
  %23 = load float, float* %22, align 4
  %24 = fadd fast float %23, %20
  %25 = add i32 %19, 3
  %26 = icmp ult i32 %25, 180
  br i1 %26, label %18, label %27

27:
  call void @dx.op.bufferStore.f32(i32 69, %dx.types.Handle %2, i32 %16, i32 undef, float %24, float undef, float undef, float undef, i8 1)
  br label %28

28:
  %29 = phi i32 [ 0, %27 ], [ %34, %28 ]
  %30 = phi i32 [ 0, %27 ], [ %35, %28 ]
  %31 = phi i32 [ %4, %27 ], [ %32, %28 ]
  %32 = add i32 %31, %29
  %33 = and i32 %29, 255
  %34 = add nuw nsw i32 %33, 3
  %35 = add nuw nsw i32 %30, 1
  %36 = icmp eq i32 %35, 200
  br i1 %36, label %37, label %28

37:
  call void @dx.op.bufferStore.i32(i32 69, %dx.types.Handle %1, i32 %16, i32 undef, i32 %32, i32 undef, i32 undef, i32 undef, i8 1)
  %38 = call %dx.types.Handle @dx.op.createHandle(i32 57, i8 1, i32 3, i32 3, i1 false)
  %39 = and i32 %4, 3
  %40 = call i32 @count(i32 %39)
  call void @dx.op.bufferStore.i32(i32 69, %dx.types.Handle %38, i32 %16, i32 undef, i32 %40, i32 undef, i32 undef, i32 undef, i8 1)
  ret void
}

declare void @llvm.memset.p0i8.i32(i8*, i8, i32, i1)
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
!3 = !{!4, !5, !9, !10}
!4 = !{i32 0, %struct.RWByteAddressBuffer* undef, !"found", i32 0, i32 0, i32 1, i32 11, i1 false, i1 false, i1 false, null}
!5 = !{i32 1, %struct.RWByteAddressBuffer* undef, !"sums", i32 0, i32 1, i32 1, i32 11, i1 false, i1 false, i1 false, null}
!6 = !{void ()* @main, !"main", null, !2, !7}
!7 = !{i32 0, i64 16, i32 4, !8}
!8 = !{i32 16, i32 1, i32 1}
!9 = !{i32 2, %struct.RWByteAddressBuffer* undef, !"wrapped", i32 0, i32 2, i32 1, i32 11, i1 false, i1 false, i1 false, null}
!10 = !{i32 3, %struct.RWByteAddressBuffer* undef, !"rounds", i32 0, i32 3, i32 1, i32 11, i1 false, i1 false, i1 false, null}

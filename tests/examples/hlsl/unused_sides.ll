; Both sides of `&&` are computed. Where one doesn't count, a number out of range or a place behind the end of an
; array must not spoil the other. And integers wrap, with a sign too.

; RUN: run_shaders %s | FileCheck %s --match-full-lines --strict-whitespace --implicit-check-not={{.}}
; CHECK:u0 result: 3 11 1 2500000000 77 5 6 7 8 9 10 11 12 13 14 15

;   static const uint table[16] = {1, 5, 5, 7, 9, 1, 1, 9, 1, 9, 7, 9, 7, 7, 9, 1};
;   [numthreads(1, 1, 1)] void main() {
;       uint count = 0, places = 0;
;       for (int k = 0; k <= 4; ++k)
;           count += k > 0 && (int)(6.0 / k) < 4;
;       for (uint i = 0; i < 70; ++i)
;           places += i < 16 && table[i] < 8;
;       int x = counts[0] + 50000, square = x * x;
;       result = { count, places, square < 0, square, square >= 0 ? table[square] : 77 };
;   }

target datalayout = "e-m:e-p:32:32-i1:32-i8:32-i16:32-i32:32-i64:64-f16:32-f32:32-f64:64-n8:16:32:64"
target triple = "dxil-ms-dx"

%dx.types.Handle = type { i8* }
%dx.types.ResRet.i32 = type { i32, i32, i32, i32, i32 }
%struct.ByteAddressBuffer = type { i32 }

@table = internal unnamed_addr constant [16 x i32] [i32 1, i32 5, i32 5, i32 7, i32 9, i32 1, i32 1, i32 9, i32 1, i32 9, i32 7, i32 9, i32 7, i32 7, i32 9, i32 1], align 4

define void @main() {
  %result = call %dx.types.Handle @dx.op.createHandle(i32 57, i8 1, i32 0, i32 0, i1 false)
  %counts = call %dx.types.Handle @dx.op.createHandle(i32 57, i8 0, i32 0, i32 0, i1 false)
  br label %1

1:
  %k = phi i32 [ 0, %0 ], [ %8, %1 ]
  %count = phi i32 [ 0, %0 ], [ %7, %1 ]
  %2 = sitofp i32 %k to float
  %3 = fdiv fast float 6.0, %2
  %4 = fptosi float %3 to i32
  %5 = icmp slt i32 %4, 4
  %isPositive = icmp sgt i32 %k, 0
  %6 = and i1 %isPositive, %5
  %one = zext i1 %6 to i32
  %7 = add i32 %count, %one
  %8 = add nsw i32 %k, 1
  %9 = icmp slt i32 %8, 5
  br i1 %9, label %1, label %10

10:
  %i = phi i32 [ 0, %1 ], [ %17, %10 ]
  %places = phi i32 [ 0, %1 ], [ %16, %10 ]
  %isInside = icmp ult i32 %i, 16
  %11 = getelementptr inbounds [16 x i32], [16 x i32]* @table, i32 0, i32 %i
  %12 = load i32, i32* %11, align 4
  %13 = icmp ult i32 %12, 8
  %14 = and i1 %isInside, %13
  %15 = zext i1 %14 to i32
  %16 = add i32 %places, %15
  %17 = add i32 %i, 1
  %18 = icmp ult i32 %17, 70
  br i1 %18, label %10, label %19

19:
  %read = call %dx.types.ResRet.i32 @dx.op.bufferLoad.i32(i32 68, %dx.types.Handle %counts, i32 0, i32 undef)
  %zero = extractvalue %dx.types.ResRet.i32 %read, 0
  %x = add nsw i32 %zero, 50000
  %square = mul nsw i32 %x, %x
  %20 = icmp slt i32 %square, 0
  %21 = zext i1 %20 to i32
  call void @dx.op.bufferStore.i32(i32 69, %dx.types.Handle %result, i32 0, i32 undef, i32 %7, i32 %16, i32 %21, i32 %square, i8 15)
  %22 = getelementptr inbounds [16 x i32], [16 x i32]* @table, i32 0, i32 %square
  %23 = load i32, i32* %22, align 4
  %24 = icmp sgt i32 %square, -1
  %25 = select i1 %24, i32 %23, i32 77
  call void @dx.op.bufferStore.i32(i32 69, %dx.types.Handle %result, i32 16, i32 undef, i32 %25, i32 undef, i32 undef, i32 undef, i8 1)
  ret void
}

declare %dx.types.Handle @dx.op.createHandle(i32, i8, i32, i32, i1) #0
declare %dx.types.ResRet.i32 @dx.op.bufferLoad.i32(i32, %dx.types.Handle, i32, i32) #0
declare void @dx.op.bufferStore.i32(i32, %dx.types.Handle, i32, i32, i32, i32, i32, i32, i8) #1

attributes #0 = { nounwind readonly }
attributes #1 = { nounwind }

!dx.version = !{!0}
!dx.valver = !{!0}
!dx.shaderModel = !{!1}
!dx.resources = !{!2}
!dx.entryPoints = !{!7}

!0 = !{i32 1, i32 0}
!1 = !{!"cs", i32 6, i32 0}
!2 = !{!3, !5, null, null}
!3 = !{!4}
!4 = !{i32 0, %struct.ByteAddressBuffer* undef, !"counts", i32 0, i32 0, i32 1, i32 11, i32 0, null}
!5 = !{!6}
!6 = !{i32 0, %struct.ByteAddressBuffer* undef, !"result", i32 0, i32 0, i32 1, i32 11, i1 false, i1 false, i1 false, null}
!7 = !{void ()* @main, !"main", null, !2, !8}
!8 = !{i32 0, i64 16, i32 4, !9}
!9 = !{i32 1, i32 1, i32 1}

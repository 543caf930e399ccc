; Each thread owns a copy of a static variable, which starts from its initialiser and outlasts barriers.

; RUN: run_shaders %s | FileCheck %s --match-full-lines --strict-whitespace --implicit-check-not={{.}}
;  CHECK:u0 result: 311 112 411 112 311 112 411 112 311 112 411 112 311 112 411 112

;   static uint t[2] = {1, 2};
;   static uint digits[4] = {3, 1, 4, 1};
;   RWByteAddressBuffer result;
;   [numthreads(16, 1, 1)] void main(uint thread : SV_GroupIndex) {
;       t[thread & 1] += 10;
;       GroupMemoryBarrierWithGroupSync();
;       result.Store(4 * thread, t[thread & 1] + 100 * digits[thread & 3]);
;   }

target datalayout = "e-m:e-p:32:32-i1:32-i8:32-i16:32-i32:32-i64:64-f16:32-f32:32-f64:64-n8:16:32:64"
target triple = "dxil-ms-dx"

%dx.types.Handle = type { i8* }
%struct.RWByteAddressBuffer = type { i32 }

@"\01?t@@3PAIA" = internal unnamed_addr global [2 x i32] [i32 1, i32 2], align 4
@"\01?digits@@3PAIA" = internal unnamed_addr global [4 x i32] [i32 3, i32 1, i32 4, i32 1], align 4

define void @main() {
  %1 = call %dx.types.Handle @dx.op.createHandle(i32 57, i8 1, i32 0, i32 0, i1 false)
  %2 = call i32 @dx.op.flattenedThreadIdInGroup.i32(i32 96)
  %3 = and i32 %2, 1
  %4 = getelementptr inbounds [2 x i32], [2 x i32]* @"\01?t@@3PAIA", i32 0, i32 %3
  %5 = load i32, i32* %4, align 4
  %6 = add i32 %5, 10
  store i32 %6, i32* %4, align 4
  call void @dx.op.barrier(i32 80, i32 9)
  %7 = load i32, i32* %4, align 4
  %8 = and i32 %2, 3
  %9 = getelementptr inbounds [4 x i32], [4 x i32]* @"\01?digits@@3PAIA", i32 0, i32 %8
  %10 = load i32, i32* %9, align 4
  %11 = mul i32 %10, 100
  %12 = add i32 %7, %11
  %13 = shl i32 %2, 2
  call void @dx.op.bufferStore.i32(i32 69, %dx.types.Handle %1, i32 %13, i32 undef, i32 %12, i32 undef, i32 undef, i32 undef, i8 1)
  ret void
}

declare i32 @dx.op.flattenedThreadIdInGroup.i32(i32) #0
declare %dx.types.Handle @dx.op.createHandle(i32, i8, i32, i32, i1) #1
declare void @dx.op.bufferStore.i32(i32, %dx.types.Handle, i32, i32, i32, i32, i32, i32, i8) #2
declare void @dx.op.barrier(i32, i32) #3

attributes #0 = { nounwind readnone }
attributes #1 = { nounwind readonly }
attributes #2 = { nounwind }
attributes #3 = { noduplicate nounwind }

!dx.version = !{!0}
!dx.valver = !{!1}
!dx.shaderModel = !{!2}
!dx.resources = !{!3}
!dx.entryPoints = !{!6}

!0 = !{i32 1, i32 0}
!1 = !{i32 1, i32 6}
!2 = !{!"cs", i32 6, i32 0}
!3 = !{null, !4, null, null}
!4 = !{!5}
!5 = !{i32 0, %struct.RWByteAddressBuffer* undef, !"result", i32 0, i32 0, i32 1, i32 11, i1 false, i1 false, i1 false, null}
!6 = !{void ()* @main, !"main", null, !3, !7}
!7 = !{i32 0, i64 16, i32 4, !8}
!8 = !{i32 16, i32 1, i32 1}

; dot2add() rounds its products to halves, but not their sum, which may be more than any half.

; RUN: run_shaders %s | FileCheck %s --match-full-lines --strict-whitespace --implicit-check-not={{.}}
; CHECK:u0 result: 1 16385 32769 49153 65537 81921 98305 114689 8 9 10 11 12 13 14 15

;   [numthreads(8, 1, 1)] void main(uint t : SV_GroupIndex) {
;       result[t] = dot2add(half2(256, 256), half2(32 * t, 32 * t), 1.0);
;   }

target datalayout = "e-m:e-p:32:32-i1:32-i8:32-i16:32-i32:32-i64:64-f16:32-f32:32-f64:64-n8:16:32:64"
target triple = "dxil-ms-dx"

%dx.types.Handle = type { i8* }
%"class.RWStructuredBuffer<float>" = type { float }

define void @main() {
  %result = call %dx.types.Handle @dx.op.createHandle(i32 57, i8 1, i32 0, i32 0, i1 false)
  %t = call i32 @dx.op.flattenedThreadIdInGroup.i32(i32 96)
  %1 = shl i32 %t, 5
  %2 = uitofp i32 %1 to half
  %3 = call float @dx.op.dot2AddHalf.f32(i32 162, float 1.0, half 256.0, half 256.0, half %2, half %2)
  call void @dx.op.rawBufferStore.f32(i32 140, %dx.types.Handle %result, i32 %t, i32 0, float %3, float undef, float undef, float undef, i8 1, i32 4)
  ret void
}

declare i32 @dx.op.flattenedThreadIdInGroup.i32(i32) #0
declare float @dx.op.dot2AddHalf.f32(i32, float, half, half, half, half) #0
declare %dx.types.Handle @dx.op.createHandle(i32, i8, i32, i32, i1) #1
declare void @dx.op.rawBufferStore.f32(i32, %dx.types.Handle, i32, i32, float, float, float, float, i8, i32) #2

attributes #0 = { nounwind readnone }
attributes #1 = { nounwind readonly }
attributes #2 = { nounwind }

!dx.version = !{!0}
!dx.valver = !{!0}
!dx.shaderModel = !{!1}
!dx.resources = !{!2}
!dx.entryPoints = !{!6}

!0 = !{i32 1, i32 4}
!1 = !{!"cs", i32 6, i32 4}
!2 = !{null, !3, null, null}
!3 = !{!4}
!4 = !{i32 0, %"class.RWStructuredBuffer<float>"* undef, !"result", i32 0, i32 0, i32 1, i32 12, i1 false, i1 false, i1 false, !5}
!5 = !{i32 1, i32 4}
!6 = !{void ()* @main, !"main", null, !2, !7}
!7 = !{i32 0, i64 8388640, i32 4, !8}
!8 = !{i32 8, i32 1, i32 1}

; A shader from a file finds 0, 1, 2, ... in each of its buffers, as floats where it takes them for floats.

; RUN: run_shaders %s | FileCheck %s --match-full-lines --strict-whitespace --implicit-check-not={{.}}
;      CHECK:u0 words: 3 4 5 6 4 5 6 7 8 9 10 11 12 13 14 15
; CHECK-NEXT:u7 floats: 0 0.5 1 1.5 4 5 6 7 8 9 10 11 12 13 14 15

%Handle = type { i8* }
%Words = type { i32, i32, i32, i32 }
%Floats = type { float, float, float, float, i32 }
declare i32 @dx.op.threadId.i32(i32, i32)
declare %Handle @dx.op.createHandle(i32, i8, i32, i32, i1)
declare %Words @dx.op.cbufferLoadLegacy.i32(i32, %Handle, i32)
declare %Floats @dx.op.bufferLoad.f32(i32, %Handle, i32, i32)
declare void @dx.op.bufferStore.i32(i32, %Handle, i32, i32, i32, i32, i32, i32, i8)
declare void @dx.op.bufferStore.f32(i32, %Handle, i32, i32, float, float, float, float, i8)

define void @main() {
  %words = call %Handle @dx.op.createHandle(i32 57, i8 1, i32 0, i32 0, i1 false)
  %floats = call %Handle @dx.op.createHandle(i32 57, i8 1, i32 1, i32 7, i1 false)
  %constants = call %Handle @dx.op.createHandle(i32 57, i8 2, i32 0, i32 1, i1 false)
  %i = call i32 @dx.op.threadId.i32(i32 93, i32 0)
  %byte = shl i32 %i, 2

  %row = call %Words @dx.op.cbufferLoadLegacy.i32(i32 59, %Handle %constants, i32 0)
  %three = extractvalue %Words %row, 3
  %sum = add i32 %three, %i
  call void @dx.op.bufferStore.i32(i32 69, %Handle %words, i32 %byte, i32 undef, i32 %sum, i32 undef, i32 undef, i32 undef, i8 1)

  %read = call %Floats @dx.op.bufferLoad.f32(i32 68, %Handle %floats, i32 %byte, i32 undef)
  %number = extractvalue %Floats %read, 0
  %half = fmul float %number, 0.5
  call void @dx.op.bufferStore.f32(i32 69, %Handle %floats, i32 %byte, i32 undef, float %half, float undef, float undef, float undef, i8 1)
  ret void
}

!dx.entryPoints = !{!0}
!0 = !{void ()* @main, !"main", null, !1, !{i32 4, !{i32 4, i32 1, i32 1}}}
!1 = !{null, !{!2, !3}, !{!4}, null}
!2 = !{i32 0, i8* undef, !"words", i32 0, i32 0, i32 1, i32 11, i1 false, i1 false, i1 false, null}
!3 = !{i32 1, i8* undef, !"floats", i32 2, i32 7, i32 1, i32 11, i1 false, i1 false, i1 false, null}
!4 = !{i32 0, i8* undef, !"constants", i32 0, i32 1, i32 1, i32 16, null}

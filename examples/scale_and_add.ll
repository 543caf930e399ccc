; result[i] = max(scale * x[i] + y[i], lowest), with one thread for each i.
;
; This file explains what the other examples take for granted. A shader is LLVM's textual IR. Memory, thread
; numbers and much of arithmetic are calls of "dx.op" functions, whose first argument is always the operation's
; number. Messages call that one operand 0.
;
; "./run FILE" gives each buffer 64 KiB, which is room for 16384 floats.

%Handle = type { i8* }
%Floats = type { float, float, float, float, i32 }
%Constants = type { float, float, float, float }

declare i32 @dx.op.threadId.i32(i32, i32)
declare %Handle @dx.op.createHandle(i32, i8, i32, i32, i1)
declare %Constants @dx.op.cbufferLoadLegacy.f32(i32, %Handle, i32)
declare %Floats @dx.op.rawBufferLoad.f32(i32, %Handle, i32, i32, i8, i32)
declare void @dx.op.rawBufferStore.f32(i32, %Handle, i32, i32, float, float, float, float, i8, i32)
declare float @dx.op.tertiary.f32(i32, float, float, float)
declare float @dx.op.binary.f32(i32, float, float)

define void @main() {
  ; A handle for each buffer: its list (0 to read, 1 to write, 2 constants), its place in that list (see the end of
  ; this file), and its register.
  %x = call %Handle @dx.op.createHandle(i32 57, i8 0, i32 0, i32 0, i1 false)
  %y = call %Handle @dx.op.createHandle(i32 57, i8 0, i32 1, i32 1, i1 false)
  %result = call %Handle @dx.op.createHandle(i32 57, i8 1, i32 0, i32 0, i1 false)
  %constants = call %Handle @dx.op.createHandle(i32 57, i8 2, i32 0, i32 0, i1 false)

  ; The thread's number in the whole dispatch, along the first dimension.
  %i = call i32 @dx.op.threadId.i32(i32 93, i32 0)

  ; Constants come in rows of four.
  %row = call %Constants @dx.op.cbufferLoadLegacy.f32(i32 59, %Handle %constants, i32 0)
  %lowest = extractvalue %Constants %row, 0
  %scale = extractvalue %Constants %row, 1

  ; Loads take the element, the byte in it, a mask (1 for one component, 3 for two, 7, 15) and the alignment.
  %xs = call %Floats @dx.op.rawBufferLoad.f32(i32 139, %Handle %x, i32 %i, i32 0, i8 1, i32 4)
  %xi = extractvalue %Floats %xs, 0
  %ys = call %Floats @dx.op.rawBufferLoad.f32(i32 139, %Handle %y, i32 %i, i32 0, i8 1, i32 4)
  %yi = extractvalue %Floats %ys, 0

  ; 46 multiplies and adds, 35 is the maximum. Plain instructions such as fadd work as well. LLVM takes 0.5 as it
  ; stands, but no float is exactly 0.1: write 0x3FB99999A0000000, the nearest one's bits as a double, or let LLVM find
  ; it: fptrunc (double 0.1 to float).
  %sum = call float @dx.op.tertiary.f32(i32 46, float %scale, float %xi, float %yi)
  %value = call float @dx.op.binary.f32(i32 35, float %sum, float %lowest)
  call void @dx.op.rawBufferStore.f32(i32 140, %Handle %result, i32 %i, i32 0, float %value, float undef, float undef, float undef, i8 1, i32 4)
  ret void
}

; What the shader is: its function, its resources, and (behind "i32 4") the size of a thread group.
!dx.entryPoints = !{!0}
!0 = !{void ()* @main, !"main", null, !1, !{i32 4, !{i32 64, i32 1, i32 1}}}

; The buffers to read, to write, and with constants: three lists, and null for the samplers, which the cores don't have.
!1 = !{!{!2, !3}, !{!4}, !{!5}, null}

; In each: its place in the list, undef, its name, register space, register, number of buffers, and kind: 12 for
; elements of one size, which the last number gives in bytes, or 11 for plain bytes. Constants have their size there.
!2 = !{i32 0, i8* undef, !"x", i32 0, i32 0, i32 1, i32 12, i32 0, !{i32 1, i32 4}}
!3 = !{i32 1, i8* undef, !"y", i32 0, i32 1, i32 1, i32 12, i32 0, !{i32 1, i32 4}}
!4 = !{i32 0, i8* undef, !"result", i32 0, i32 0, i32 1, i32 12, i1 false, i1 false, i1 false, !{i32 1, i32 4}}
!5 = !{i32 0, i8* undef, !"constants", i32 0, i32 0, i32 1, i32 8, null}

; A shader may call everything of its own like the C library's functions, and still take a sine. Its entry may
; have a name that is to be taken as it stands, too.
;
;   groupshared float exp2f_[4];
;   static const float sinf[4] = {1, 3, 9, 27};
;   [noinline] float cosf(float x) { return x + 64; }
;   void log2f(uint t : SV_DispatchThreadID) {
;       exp2f_[t] = exp2(t);
;       GroupMemoryBarrierWithGroupSync();
;       float x = exp2f_[3 - t];
;       result[t] = float4(sinf[t] + x, log2(x), sin(t) * sin(t) + cos(t) * cos(t), cosf(1));
;   }

; RUN: run_shaders %s | FileCheck %s --match-full-lines --strict-whitespace --implicit-check-not={{.}}
; RUN: sed 's/@log2f/@"\\01log2f"/' %s > %t.ll
; RUN: run_shaders %t.ll | FileCheck %s --match-full-lines --strict-whitespace --implicit-check-not={{.}}
; CHECK:u0 result: 9 3 1 65 7 2 1 65 11 1 1 65 28 0 1 65

target datalayout = "e-m:e-p:32:32-i1:32-i8:32-i16:32-i32:32-i64:64-f16:32-f32:32-f64:64-n8:16:32:64"
target triple = "dxil-ms-dx"

%dx.types.Handle = type { i8* }
%"class.RWStructuredBuffer<vector<float, 4> >" = type { <4 x float> }

@exp2f_ = external addrspace(3) global [4 x float], align 4
@sinf = internal unnamed_addr constant [4 x float] [float 1.000000e+00, float 3.000000e+00, float 9.000000e+00, float 2.700000e+01], align 4

; Function Attrs: noinline nounwind readnone
define internal float @cosf(float %x) #0 {
  %1 = fadd fast float %x, 6.400000e+01
  ret float %1
}

define void @log2f() {
  %1 = call %dx.types.Handle @dx.op.createHandle(i32 57, i8 1, i32 0, i32 0, i1 false)
  %2 = call i32 @dx.op.threadId.i32(i32 93, i32 0)
  %3 = uitofp i32 %2 to float
  %Exp = call float @dx.op.unary.f32(i32 21, float %3)
  %4 = getelementptr inbounds [4 x float], [4 x float] addrspace(3)* @exp2f_, i32 0, i32 %2
  store float %Exp, float addrspace(3)* %4, align 4
  call void @dx.op.barrier(i32 80, i32 9)
  %5 = sub i32 3, %2
  %6 = getelementptr inbounds [4 x float], [4 x float] addrspace(3)* @exp2f_, i32 0, i32 %5
  %7 = load float, float addrspace(3)* %6, align 4
  %8 = getelementptr inbounds [4 x float], [4 x float]* @sinf, i32 0, i32 %2
  %9 = load float, float* %8, align 4
  %10 = fadd fast float %9, %7
  %Log = call float @dx.op.unary.f32(i32 23, float %7)
  %Sin = call float @dx.op.unary.f32(i32 13, float %3)
  %11 = fmul fast float %Sin, %Sin
  %Cos = call float @dx.op.unary.f32(i32 12, float %3)
  %12 = fmul fast float %Cos, %Cos
  %13 = fadd fast float %11, %12
  %14 = call fast float @cosf(float 1.000000e+00)
  call void @dx.op.bufferStore.f32(i32 69, %dx.types.Handle %1, i32 %2, i32 0, float %10, float %Log, float %13, float %14, i8 15)
  ret void
}

; Function Attrs: nounwind readnone
declare i32 @dx.op.threadId.i32(i32, i32) #1

; Function Attrs: nounwind readnone
declare float @dx.op.unary.f32(i32, float) #1

; Function Attrs: noduplicate nounwind
declare void @dx.op.barrier(i32, i32) #4

; Function Attrs: nounwind readonly
declare %dx.types.Handle @dx.op.createHandle(i32, i8, i32, i32, i1) #2

; Function Attrs: nounwind
declare void @dx.op.bufferStore.f32(i32, %dx.types.Handle, i32, i32, float, float, float, float, i8) #3

attributes #0 = { noinline nounwind readnone }
attributes #1 = { nounwind readnone }
attributes #2 = { nounwind readonly }
attributes #3 = { nounwind }
attributes #4 = { noduplicate nounwind }

!dx.version = !{!0}
!dx.valver = !{!0}
!dx.shaderModel = !{!1}
!dx.resources = !{!2}
!dx.entryPoints = !{!6}

!0 = !{i32 1, i32 0}
!1 = !{!"cs", i32 6, i32 0}
!2 = !{null, !3, null, null}
!3 = !{!4}
!4 = !{i32 0, %"class.RWStructuredBuffer<vector<float, 4> >"* undef, !"result", i32 0, i32 0, i32 1, i32 12, i1 false, i1 false, i1 false, !5}
!5 = !{i32 1, i32 16}
!6 = !{void ()* @log2f, !"log2f", null, !2, !7}
!7 = !{i32 0, i64 16, i32 4, !8}
!8 = !{i32 4, i32 1, i32 1}

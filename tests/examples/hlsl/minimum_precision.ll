; min16float and min16int compute with 16 bits here and take 32 in buffers and constants. In group-shared
; memory they are the shader's own affair.

; RUN: run_shaders %s | FileCheck %s --match-full-lines --strict-whitespace --implicit-check-not={{.}}
;      CHECK:u0 reversed: 0.75 0.5 0.25 0 1.75 1.5 1.25 1 2.75 2.5 2.25 2 3.75 3.5 3.25 3
; CHECK-NEXT:u1 halves: {{.*}}
; CHECK-NEXT:u2 constants: 100 101 102 103 104 105 106 107 108 109 110 111 112 113 114 115
; CHECK-NEXT:u3 neighbours: 1.5 0.5 3.5 2.5 4 5 6 7 8 9 10 11 12 13 14 15

target datalayout = "e-m:e-p:32:32-i1:32-i8:32-i16:32-i32:32-i64:64-f16:32-f32:32-f64:64-n8:16:32:64"
target triple = "dxil-ms-dx"

%dx.types.Handle = type { i8* }
%dx.types.ResRet.f16 = type { half, half, half, half, i32 }
%dx.types.ResRet.f32 = type { float, float, float, float, i32 }
%dx.types.CBufRet.i16 = type { i16, i16, i16, i16 }
%struct.RWByteAddressBuffer = type { i32 }
%Constants = type { [4 x <4 x i16>] }

@"\01?tile@@3PA$min16f@A" = external addrspace(3) global [4 x half], align 4

define void @main() {
  %1 = call %dx.types.Handle @dx.op.createHandle(i32 57, i8 1, i32 3, i32 3, i1 false)
  %2 = call %dx.types.Handle @dx.op.createHandle(i32 57, i8 1, i32 2, i32 2, i1 false)
  %3 = call %dx.types.Handle @dx.op.createHandle(i32 57, i8 1, i32 1, i32 1, i1 false)
  %4 = call %dx.types.Handle @dx.op.createHandle(i32 57, i8 1, i32 0, i32 0, i1 false)
  %5 = call %dx.types.Handle @dx.op.createHandle(i32 57, i8 2, i32 0, i32 0, i1 false)
  %6 = call i32 @dx.op.threadId.i32(i32 93, i32 0)
  %7 = shl i32 %6, 4
  %8 = uitofp i32 %6 to float
  %9 = fadd fast float %8, 2.500000e-01
  %10 = fadd fast float %8, 5.000000e-01
  %11 = fadd fast float %8, 7.500000e-01
  call void @dx.op.bufferStore.f32(i32 69, %dx.types.Handle %3, i32 %7, i32 undef, float %8, float %9, float %10, float %11, i8 15)
  %12 = call %dx.types.ResRet.f16 @dx.op.bufferLoad.f16(i32 68, %dx.types.Handle %3, i32 %7, i32 undef)
  %13 = extractvalue %dx.types.ResRet.f16 %12, 0
  %14 = extractvalue %dx.types.ResRet.f16 %12, 1
  %15 = extractvalue %dx.types.ResRet.f16 %12, 2
  %16 = extractvalue %dx.types.ResRet.f16 %12, 3
  call void @dx.op.bufferStore.f16(i32 69, %dx.types.Handle %3, i32 %7, i32 undef, half %16, half %15, half %14, half %13, i8 15)
  %17 = call %dx.types.ResRet.f32 @dx.op.bufferLoad.f32(i32 68, %dx.types.Handle %3, i32 %7, i32 undef)
  %18 = extractvalue %dx.types.ResRet.f32 %17, 0
  %19 = extractvalue %dx.types.ResRet.f32 %17, 1
  %20 = extractvalue %dx.types.ResRet.f32 %17, 2
  %21 = extractvalue %dx.types.ResRet.f32 %17, 3
  call void @dx.op.bufferStore.f32(i32 69, %dx.types.Handle %4, i32 %7, i32 undef, float %18, float %19, float %20, float %21, i8 15)
  %22 = call %dx.types.CBufRet.i16 @dx.op.cbufferLoadLegacy.i16(i32 59, %dx.types.Handle %5, i32 %6)
  %23 = extractvalue %dx.types.CBufRet.i16 %22, 0
  %24 = extractvalue %dx.types.CBufRet.i16 %22, 1
  %25 = extractvalue %dx.types.CBufRet.i16 %22, 2
  %26 = extractvalue %dx.types.CBufRet.i16 %22, 3
  %27 = add i16 %23, 100
  %28 = add i16 %24, 100
  %29 = add i16 %25, 100
  %30 = add i16 %26, 100
  %31 = sext i16 %27 to i32
  %32 = sext i16 %28 to i32
  %33 = sext i16 %29 to i32
  %34 = sext i16 %30 to i32
  call void @dx.op.bufferStore.i32(i32 69, %dx.types.Handle %2, i32 %7, i32 undef, i32 %31, i32 %32, i32 %33, i32 %34, i8 15)
  %35 = getelementptr [4 x half], [4 x half] addrspace(3)* @"\01?tile@@3PA$min16f@A", i32 0, i32 %6
  store half %15, half addrspace(3)* %35, align 4
  call void @dx.op.barrier(i32 80, i32 9)
  %36 = xor i32 %6, 1
  %37 = getelementptr [4 x half], [4 x half] addrspace(3)* @"\01?tile@@3PA$min16f@A", i32 0, i32 %36
  %38 = load half, half addrspace(3)* %37, align 4
  %39 = fpext half %38 to float
  %40 = shl i32 %6, 2
  call void @dx.op.bufferStore.f32(i32 69, %dx.types.Handle %1, i32 %40, i32 undef, float %39, float undef, float undef, float undef, i8 1)
  ret void
}

declare i32 @dx.op.threadId.i32(i32, i32) #0
declare %dx.types.Handle @dx.op.createHandle(i32, i8, i32, i32, i1) #1
declare %dx.types.CBufRet.i16 @dx.op.cbufferLoadLegacy.i16(i32, %dx.types.Handle, i32) #1
declare %dx.types.ResRet.f16 @dx.op.bufferLoad.f16(i32, %dx.types.Handle, i32, i32) #1
declare %dx.types.ResRet.f32 @dx.op.bufferLoad.f32(i32, %dx.types.Handle, i32, i32) #1
declare void @dx.op.bufferStore.f16(i32, %dx.types.Handle, i32, i32, half, half, half, half, i8) #2
declare void @dx.op.bufferStore.f32(i32, %dx.types.Handle, i32, i32, float, float, float, float, i8) #2
declare void @dx.op.bufferStore.i32(i32, %dx.types.Handle, i32, i32, i32, i32, i32, i32, i8) #2
declare void @dx.op.barrier(i32, i32) #3

attributes #0 = { nounwind readnone }
attributes #1 = { nounwind readonly }
attributes #2 = { nounwind }
attributes #3 = { noduplicate nounwind }

!dx.version = !{!0}
!dx.valver = !{!0}
!dx.shaderModel = !{!1}
!dx.resources = !{!2}
!dx.entryPoints = !{!10}

!0 = !{i32 1, i32 0}
!1 = !{!"cs", i32 6, i32 0}
!2 = !{null, !3, !8, null}
!3 = !{!4, !5, !6, !7}
!4 = !{i32 0, %struct.RWByteAddressBuffer* undef, !"reversed", i32 0, i32 0, i32 1, i32 11, i1 false, i1 false, i1 false, null}
!5 = !{i32 1, %struct.RWByteAddressBuffer* undef, !"halves", i32 0, i32 1, i32 1, i32 11, i1 false, i1 false, i1 false, null}
!6 = !{i32 2, %struct.RWByteAddressBuffer* undef, !"constants", i32 0, i32 2, i32 1, i32 11, i1 false, i1 false, i1 false, null}
!7 = !{i32 3, %struct.RWByteAddressBuffer* undef, !"neighbours", i32 0, i32 3, i32 1, i32 11, i1 false, i1 false, i1 false, null}
!8 = !{!9}
!9 = !{i32 0, %Constants* undef, !"Constants", i32 0, i32 0, i32 1, i32 64, null}
!10 = !{void ()* @main, !"main", null, !2, !11}
!11 = !{i32 0, i64 48, i32 4, !12}
!12 = !{i32 4, i32 1, i32 1}

; What never got a value is 0 wherever it is used: a register, a member of a structure, a function's argument.
; To LLVM it could be one number in the test and another in the division.

; RUN: run_shaders %s | FileCheck %s --match-full-lines --strict-whitespace --implicit-check-not={{.}}
; CHECK:u0 result: 7 7 7 3 4 5 6 7 8 9 10 11 12 13 14 15

;   [noinline] uint share(uint d) { return d != 0 ? 1000 / d : 7; }
;   uint r0, d;
;   struct { uint first, second; } pair;
;   pair.first = 5;
;   result = { r0 != 0 ? 1000 / r0 : 7, pair.second != 0 ? 1000 / pair.second : 7, share(d) };

target datalayout = "e-m:e-p:32:32-i1:32-i8:32-i16:32-i32:32-i64:64-f16:32-f32:32-f64:64-n8:16:32:64"
target triple = "dxil-ms-dx"

%dx.types.Handle = type { i8* }
%struct.Pair = type { i32, i32 }
%struct.RWByteAddressBuffer = type { i32 }

; Function Attrs: noinline nounwind readnone
define internal i32 @"\01?share@@YAII@Z"(i32 %d) #0 {
  %1 = icmp ne i32 %d, 0
  %2 = udiv i32 1000, %d
  %3 = select i1 %1, i32 %2, i32 7
  ret i32 %3
}

define void @main() {
  %1 = call %dx.types.Handle @dx.op.createHandle(i32 57, i8 1, i32 0, i32 0, i1 false)
  %2 = call i32 @dx.op.tempRegLoad.i32(i32 0, i32 0)
  %3 = icmp ne i32 %2, 0
  %4 = udiv i32 1000, %2
  %5 = select i1 %3, i32 %4, i32 7
  %6 = insertvalue %struct.Pair undef, i32 5, 0
  %7 = extractvalue %struct.Pair %6, 1
  %8 = icmp ne i32 %7, 0
  %9 = udiv i32 1000, %7
  %10 = select i1 %8, i32 %9, i32 7
  %11 = call i32 @"\01?share@@YAII@Z"(i32 undef)
  call void @dx.op.bufferStore.i32(i32 69, %dx.types.Handle %1, i32 0, i32 undef, i32 %5, i32 %10, i32 %11, i32 undef, i8 7)
  ret void
}

; Function Attrs: nounwind readonly
declare i32 @dx.op.tempRegLoad.i32(i32, i32) #1
declare %dx.types.Handle @dx.op.createHandle(i32, i8, i32, i32, i1) #1

; Function Attrs: nounwind
declare void @dx.op.bufferStore.i32(i32, %dx.types.Handle, i32, i32, i32, i32, i32, i32, i8) #2

attributes #0 = { noinline nounwind readnone }
attributes #1 = { nounwind readonly }
attributes #2 = { nounwind }

!dx.version = !{!0}
!dx.valver = !{!0}
!dx.shaderModel = !{!1}
!dx.resources = !{!2}
!dx.entryPoints = !{!5}

!0 = !{i32 1, i32 0}
!1 = !{!"cs", i32 6, i32 0}
!2 = !{null, !3, null, null}
!3 = !{!4}
!4 = !{i32 0, %struct.RWByteAddressBuffer* undef, !"result", i32 0, i32 0, i32 1, i32 11, i1 false, i1 false, i1 false, null}
!5 = !{void ()* @main, !"main", null, !2, !6}
!6 = !{i32 0, i64 16, i32 4, !7}
!7 = !{i32 1, i32 1, i32 1}

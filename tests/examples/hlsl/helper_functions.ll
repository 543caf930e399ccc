; Functions that stay functions: each is called, also from one another.
;
;   [noinline] uint plus(uint t) { return t + 100; }
;   [noinline] uint times(uint t) { return (t + 1) * 7; }
;   [noinline] uint both(uint t) { return times(plus(t)); }
;   result[t] = uint3(plus(t), times(t), both(t));

; RUN: run_shaders %s | FileCheck %s --match-full-lines --strict-whitespace --implicit-check-not={{.}}
; CHECK:u0 result: 100 7 707 101 14 714 102 21 721 103 28 728 12 13 14 15

target datalayout = "e-m:e-p:32:32-i1:32-i8:32-i16:32-i32:32-i64:64-f16:32-f32:32-f64:64-n8:16:32:64"
target triple = "dxil-ms-dx"

%dx.types.Handle = type { i8* }
%"class.RWStructuredBuffer<vector<unsigned int, 3> >" = type { <3 x i32> }

; Function Attrs: noinline nounwind readnone
define internal i32 @"\01?plus@@YAII@Z"(i32 %t) #0 {
  %1 = add i32 %t, 100
  ret i32 %1
}

; Function Attrs: noinline nounwind readnone
define internal i32 @"\01?times@@YAII@Z"(i32 %t) #0 {
  %1 = add i32 %t, 1
  %2 = mul i32 %1, 7
  ret i32 %2
}

; Function Attrs: noinline nounwind readnone
define internal i32 @"\01?both@@YAII@Z"(i32 %t) #0 {
  %1 = call i32 @"\01?plus@@YAII@Z"(i32 %t)
  %2 = call i32 @"\01?times@@YAII@Z"(i32 %1)
  ret i32 %2
}

define void @main() {
  %1 = call %dx.types.Handle @dx.op.createHandle(i32 57, i8 1, i32 0, i32 0, i1 false)
  %2 = call i32 @dx.op.threadId.i32(i32 93, i32 0)
  %3 = call i32 @"\01?plus@@YAII@Z"(i32 %2)
  %4 = call i32 @"\01?times@@YAII@Z"(i32 %2)
  %5 = call i32 @"\01?both@@YAII@Z"(i32 %2)
  call void @dx.op.bufferStore.i32(i32 69, %dx.types.Handle %1, i32 %2, i32 0, i32 %3, i32 %4, i32 %5, i32 undef, i8 7)
  ret void
}

; Function Attrs: nounwind readnone
declare i32 @dx.op.threadId.i32(i32, i32) #1

; Function Attrs: nounwind readonly
declare %dx.types.Handle @dx.op.createHandle(i32, i8, i32, i32, i1) #2

; Function Attrs: nounwind
declare void @dx.op.bufferStore.i32(i32, %dx.types.Handle, i32, i32, i32, i32, i32, i32, i8) #3

attributes #0 = { noinline nounwind readnone }
attributes #1 = { nounwind readnone }
attributes #2 = { nounwind readonly }
attributes #3 = { nounwind }

!dx.version = !{!0}
!dx.valver = !{!0}
!dx.shaderModel = !{!1}
!dx.resources = !{!2}
!dx.entryPoints = !{!6}

!0 = !{i32 1, i32 0}
!1 = !{!"cs", i32 6, i32 0}
!2 = !{null, !3, null, null}
!3 = !{!4}
!4 = !{i32 0, %"class.RWStructuredBuffer<vector<unsigned int, 3> >"* undef, !"result", i32 0, i32 0, i32 1, i32 12, i1 false, i1 false, i1 false, !5}
!5 = !{i32 1, i32 12}
!6 = !{void ()* @main, !"main", null, !2, !7}
!7 = !{i32 0, i64 16, i32 4, !8}
!8 = !{i32 4, i32 1, i32 1}

; firstbitlow() of 0 is -1, by which shaders know that no bit is set. So is firstbithigh(), which their compiler
; takes from a count of zeros.

; RUN: run_shaders %s | FileCheck %s --match-full-lines --strict-whitespace --implicit-check-not={{.}}
;      CHECK:u0 low: 4294967295 0 1 0 2 0 1 0 3 0 1 0 2 0 1 0
; CHECK-NEXT:u1 high: 4294967295 0 1 1 2 2 2 2 3 3 3 3 3 3 3 3
; CHECK-NEXT:u2 lowOf64: 4294967295 40 41 40 42 40 41 40 43 40 41 40 42 40 41 40
; CHECK-NEXT:u3 none: 1 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0

target datalayout = "e-m:e-p:32:32-i1:32-i8:32-i16:32-i32:32-i64:64-f16:32-f32:32-f64:64-n8:16:32:64"
target triple = "dxil-ms-dx"

%dx.types.Handle = type { i8* }
%struct.RWByteAddressBuffer = type { i32 }

define void @main() {
  %1 = call %dx.types.Handle @dx.op.createHandle(i32 57, i8 1, i32 3, i32 3, i1 false)
  %2 = call %dx.types.Handle @dx.op.createHandle(i32 57, i8 1, i32 2, i32 2, i1 false)
  %3 = call %dx.types.Handle @dx.op.createHandle(i32 57, i8 1, i32 1, i32 1, i1 false)
  %4 = call %dx.types.Handle @dx.op.createHandle(i32 57, i8 1, i32 0, i32 0, i1 false)
  %5 = call i32 @dx.op.threadId.i32(i32 93, i32 0)
  %6 = shl i32 %5, 2
  %7 = call i32 @dx.op.unaryBits.i32(i32 32, i32 %5)
  call void @dx.op.bufferStore.i32(i32 69, %dx.types.Handle %4, i32 %6, i32 undef, i32 %7, i32 undef, i32 undef, i32 undef, i8 1)
  %8 = call i32 @dx.op.unaryBits.i32(i32 33, i32 %5)
  %9 = sub i32 31, %8
  %10 = icmp eq i32 %5, 0
  %11 = select i1 %10, i32 -1, i32 %9
  call void @dx.op.bufferStore.i32(i32 69, %dx.types.Handle %3, i32 %6, i32 undef, i32 %11, i32 undef, i32 undef, i32 undef, i8 1)
  %12 = zext i32 %5 to i64
  %13 = shl i64 %12, 40
  %14 = call i32 @dx.op.unaryBits.i64(i32 32, i64 %13)
  call void @dx.op.bufferStore.i32(i32 69, %dx.types.Handle %2, i32 %6, i32 undef, i32 %14, i32 undef, i32 undef, i32 undef, i8 1)
  %15 = icmp eq i32 %7, -1
  %16 = zext i1 %15 to i32
  call void @dx.op.bufferStore.i32(i32 69, %dx.types.Handle %1, i32 %6, i32 undef, i32 %16, i32 undef, i32 undef, i32 undef, i8 1)
  ret void
}

declare i32 @dx.op.threadId.i32(i32, i32) #0
declare i32 @dx.op.unaryBits.i32(i32, i32) #0
declare i32 @dx.op.unaryBits.i64(i32, i64) #0
declare %dx.types.Handle @dx.op.createHandle(i32, i8, i32, i32, i1) #1
declare void @dx.op.bufferStore.i32(i32, %dx.types.Handle, i32, i32, i32, i32, i32, i32, i8) #2

attributes #0 = { nounwind readnone }
attributes #1 = { nounwind readonly }
attributes #2 = { nounwind }

!dx.version = !{!0}
!dx.valver = !{!0}
!dx.shaderModel = !{!1}
!dx.resources = !{!2}
!dx.entryPoints = !{!8}

!0 = !{i32 1, i32 0}
!1 = !{!"cs", i32 6, i32 0}
!2 = !{null, !3, null, null}
!3 = !{!4, !5, !6, !7}
!4 = !{i32 0, %struct.RWByteAddressBuffer* undef, !"low", i32 0, i32 0, i32 1, i32 11, i1 false, i1 false, i1 false, null}
!5 = !{i32 1, %struct.RWByteAddressBuffer* undef, !"high", i32 0, i32 1, i32 1, i32 11, i1 false, i1 false, i1 false, null}
!6 = !{i32 2, %struct.RWByteAddressBuffer* undef, !"lowOf64", i32 0, i32 2, i32 1, i32 11, i1 false, i1 false, i1 false, null}
!7 = !{i32 3, %struct.RWByteAddressBuffer* undef, !"none", i32 0, i32 3, i32 1, i32 11, i1 false, i1 false, i1 false, null}
!8 = !{void ()* @main, !"main", null, !2, !9}
!9 = !{i32 0, i64 1048592, i32 4, !10}
!10 = !{i32 16, i32 1, i32 1}

; A read outside a buffer gives 0, and a write there does nothing, in front of the start as well as behind the end.
; Of several components each counts by itself.

; RUN: run_shaders %s | FileCheck %s --match-full-lines --strict-whitespace --implicit-check-not={{.}}
;      CHECK:u0 read: 16380 16381 16382 16383 0 1 2 3 4 5 6 7 8 9 10 11
; CHECK-NEXT:u1 written: 108 109 110 111 112 113 114 115 8 9 10 11 12 13 14 15
; CHECK-NEXT:u2 bytes: 93 94 2 3 16382 16383 0 0 0 9 10 11 12 13 14 15

;   StructuredBuffer<uint> words;    // 16,384
;   [numthreads(16, 1, 1)] void main(uint t : SV_GroupIndex) {
;       read[t] = words[t - 4] + words[16380 + t];
;       written[t - 8] = 100 + t;
;       written[0x40000000 + t] = 7;             // 4 GiB behind the start
;       if (t == 0) {
;           bytes.Store4(-8, uint4(91, 92, 93, 94));
;           bytes.Store4(16, bytes.Load4(65528));
;           uint old;
;           bytes.InterlockedAdd(65536, 1, old);
;           bytes.Store(32, old);
;       }
;   }

target datalayout = "e-m:e-p:32:32-i1:32-i8:32-i16:32-i32:32-i64:64-f16:32-f32:32-f64:64-n8:16:32:64"
target triple = "dxil-ms-dx"

%dx.types.Handle = type { i8* }
%dx.types.ResRet.i32 = type { i32, i32, i32, i32, i32 }
%"class.StructuredBuffer<unsigned int>" = type { i32 }
%struct.RWByteAddressBuffer = type { i32 }

define void @main() {
  %bytes = call %dx.types.Handle @dx.op.createHandle(i32 57, i8 1, i32 2, i32 2, i1 false)
  %written = call %dx.types.Handle @dx.op.createHandle(i32 57, i8 1, i32 1, i32 1, i1 false)
  %read = call %dx.types.Handle @dx.op.createHandle(i32 57, i8 1, i32 0, i32 0, i1 false)
  %words = call %dx.types.Handle @dx.op.createHandle(i32 57, i8 0, i32 0, i32 0, i1 false)
  %t = call i32 @dx.op.flattenedThreadIdInGroup.i32(i32 96)
  %1 = add i32 %t, -4
  %2 = call %dx.types.ResRet.i32 @dx.op.bufferLoad.i32(i32 68, %dx.types.Handle %words, i32 %1, i32 0)
  %3 = extractvalue %dx.types.ResRet.i32 %2, 0
  %4 = add i32 %t, 16380
  %5 = call %dx.types.ResRet.i32 @dx.op.bufferLoad.i32(i32 68, %dx.types.Handle %words, i32 %4, i32 0)
  %6 = extractvalue %dx.types.ResRet.i32 %5, 0
  %7 = add i32 %6, %3
  call void @dx.op.bufferStore.i32(i32 69, %dx.types.Handle %read, i32 %t, i32 0, i32 %7, i32 undef, i32 undef, i32 undef, i8 1)
  %8 = add i32 %t, 100
  %9 = add i32 %t, -8
  call void @dx.op.bufferStore.i32(i32 69, %dx.types.Handle %written, i32 %9, i32 0, i32 %8, i32 undef, i32 undef, i32 undef, i8 1)
  %10 = add i32 %t, 1073741824
  call void @dx.op.bufferStore.i32(i32 69, %dx.types.Handle %written, i32 %10, i32 0, i32 7, i32 undef, i32 undef, i32 undef, i8 1)
  %11 = icmp eq i32 %t, 0
  br i1 %11, label %12, label %19

12:
  call void @dx.op.bufferStore.i32(i32 69, %dx.types.Handle %bytes, i32 -8, i32 undef, i32 91, i32 92, i32 93, i32 94, i8 15)
  %13 = call %dx.types.ResRet.i32 @dx.op.bufferLoad.i32(i32 68, %dx.types.Handle %bytes, i32 65528, i32 undef)
  %14 = extractvalue %dx.types.ResRet.i32 %13, 0
  %15 = extractvalue %dx.types.ResRet.i32 %13, 1
  %16 = extractvalue %dx.types.ResRet.i32 %13, 2
  %17 = extractvalue %dx.types.ResRet.i32 %13, 3
  call void @dx.op.bufferStore.i32(i32 69, %dx.types.Handle %bytes, i32 16, i32 undef, i32 %14, i32 %15, i32 %16, i32 %17, i8 15)
  %18 = call i32 @dx.op.atomicBinOp.i32(i32 78, %dx.types.Handle %bytes, i32 0, i32 65536, i32 undef, i32 undef, i32 1)
  call void @dx.op.bufferStore.i32(i32 69, %dx.types.Handle %bytes, i32 32, i32 undef, i32 %18, i32 undef, i32 undef, i32 undef, i8 1)
  br label %19

19:
  ret void
}

declare i32 @dx.op.flattenedThreadIdInGroup.i32(i32) #0
declare %dx.types.Handle @dx.op.createHandle(i32, i8, i32, i32, i1) #1
declare %dx.types.ResRet.i32 @dx.op.bufferLoad.i32(i32, %dx.types.Handle, i32, i32) #1
declare void @dx.op.bufferStore.i32(i32, %dx.types.Handle, i32, i32, i32, i32, i32, i32, i8) #2
declare i32 @dx.op.atomicBinOp.i32(i32, %dx.types.Handle, i32, i32, i32, i32, i32) #2

attributes #0 = { nounwind readnone }
attributes #1 = { nounwind readonly }
attributes #2 = { nounwind }

!dx.version = !{!0}
!dx.valver = !{!0}
!dx.shaderModel = !{!1}
!dx.resources = !{!2}
!dx.entryPoints = !{!10}

!0 = !{i32 1, i32 0}
!1 = !{!"cs", i32 6, i32 0}
!2 = !{!3, !6, null, null}
!3 = !{!4}
!4 = !{i32 0, %"class.StructuredBuffer<unsigned int>"* undef, !"words", i32 0, i32 0, i32 1, i32 12, i32 0, !5}
!5 = !{i32 1, i32 4}
!6 = !{!7, !8, !9}
!7 = !{i32 0, %"class.StructuredBuffer<unsigned int>"* undef, !"read", i32 0, i32 0, i32 1, i32 12, i1 false, i1 false, i1 false, !5}
!8 = !{i32 1, %"class.StructuredBuffer<unsigned int>"* undef, !"written", i32 0, i32 1, i32 1, i32 12, i1 false, i1 false, i1 false, !5}
!9 = !{i32 2, %struct.RWByteAddressBuffer* undef, !"bytes", i32 0, i32 2, i32 1, i32 11, i1 false, i1 false, i1 false, null}
!10 = !{void ()* @main, !"main", null, !2, !11}
!11 = !{i32 0, i64 16, i32 4, !12}
!12 = !{i32 16, i32 1, i32 1}

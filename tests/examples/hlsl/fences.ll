; Only a barrier "with group sync" makes threads wait. The others order memory, and any thread may pass them alone.

; RUN: run_shaders %s | FileCheck %s --match-full-lines --strict-whitespace --implicit-check-not={{.}}
;  CHECK:u0 result: 1150 141 132 123 110 101 92 83 70 61 52 43 12 13 14 15

;   groupshared uint slots[16];
;   RWByteAddressBuffer result;
;   [numthreads(16, 1, 1)] void main(uint thread : SV_GroupIndex) {
;       slots[thread] = 10 * thread;
;       GroupMemoryBarrier();  // every thread passes it once, so it works as if they waited
;       uint value = slots[15 - thread];
;       if (thread == 0) {
;           DeviceMemoryBarrier();
;           value += 1000;
;       }
;       for (uint i = 0; i < (thread & 3); ++i) {
;           AllMemoryBarrier();
;           ++value;
;       }
;       if (thread >= 12)
;           return;
;       DeviceMemoryBarrier();
;       result.Store(4 * thread, value);
;   }

target datalayout = "e-m:e-p:32:32-i1:32-i8:32-i16:32-i32:32-i64:64-f16:32-f32:32-f64:64-n8:16:32:64"
target triple = "dxil-ms-dx"

%dx.types.Handle = type { i8* }
%struct.RWByteAddressBuffer = type { i32 }

@"\01?slots@@3PAIA" = external addrspace(3) global [16 x i32], align 4

define void @main() {
  %1 = call %dx.types.Handle @dx.op.createHandle(i32 57, i8 1, i32 0, i32 0, i1 false)
  %2 = call i32 @dx.op.flattenedThreadIdInGroup.i32(i32 96)
  %3 = mul i32 %2, 10
  %4 = getelementptr [16 x i32], [16 x i32] addrspace(3)* @"\01?slots@@3PAIA", i32 0, i32 %2
  store i32 %3, i32 addrspace(3)* %4, align 4
  call void @dx.op.barrier(i32 80, i32 8)
  %5 = sub i32 15, %2
  %6 = getelementptr [16 x i32], [16 x i32] addrspace(3)* @"\01?slots@@3PAIA", i32 0, i32 %5
  %7 = load i32, i32 addrspace(3)* %6, align 4
  %8 = icmp eq i32 %2, 0
  br i1 %8, label %9, label %11

9:
  call void @dx.op.barrier(i32 80, i32 2)
  %10 = add i32 %7, 1000
  br label %11

11:
  %12 = phi i32 [ %10, %9 ], [ %7, %0 ]
  %13 = and i32 %2, 3
  %14 = icmp eq i32 %13, 0
  br i1 %14, label %21, label %15

15:
  %16 = phi i32 [ %18, %15 ], [ 0, %11 ]
  %17 = phi i32 [ %19, %15 ], [ %12, %11 ]
  call void @dx.op.barrier(i32 80, i32 10)
  %18 = add i32 %16, 1
  %19 = add i32 %17, 1
  %20 = icmp ult i32 %18, %13
  br i1 %20, label %15, label %21

21:
  %22 = phi i32 [ %12, %11 ], [ %19, %15 ]
  %23 = icmp ugt i32 %2, 11
  br i1 %23, label %26, label %24

24:
  call void @dx.op.barrier(i32 80, i32 2)
  %25 = shl i32 %2, 2
  call void @dx.op.bufferStore.i32(i32 69, %dx.types.Handle %1, i32 %25, i32 undef, i32 %22, i32 undef, i32 undef, i32 undef, i8 1)
  br label %26

26:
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

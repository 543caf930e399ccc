; Published prefix sums and reductions make do with barriers without "group sync". They do wait, since all threads
; reach them alike: whether they do is up to constants, the group and the constant buffer.

; RUN: run_shaders %s | FileCheck %s
; CHECK: u0 result: 680000 680001 680003 680006 680010 680015 680021 680028 680036 680045 680055 680066 680078 680091 680105 680120

;   groupshared uint sum[16];
;   cbuffer constants { uint count : packoffset(c4); };  // 16
;   RWByteAddressBuffer result;
;   [numthreads(16, 1, 1)] void main(uint i : SV_GroupIndex, uint group : SV_GroupID) {
;       if (group > 511)
;           return;
;       sum[i] = i;
;       GroupMemoryBarrier();
;       for (uint d = 1; d < count; d <<= 1) {
;           uint left = i < d ? 0 : sum[i - d];
;           GroupMemoryBarrier();
;           sum[i] += left;
;           GroupMemoryBarrier();
;       }
;       uint own = sum[i];
;       for (uint s = 8; s > 0; s >>= 1) {
;           if (i < s)
;               sum[i] += sum[i + s];
;           GroupMemoryBarrier();
;       }
;       result.Store(4 * i, 1000 * sum[0] + own);
;   }

target datalayout = "e-m:e-p:32:32-i1:32-i8:32-i16:32-i32:32-i64:64-f16:32-f32:32-f64:64-n8:16:32:64"
target triple = "dxil-ms-dx"

%dx.types.Handle = type { i8* }
%dx.types.CBufRet.i32 = type { i32, i32, i32, i32 }
%struct.RWByteAddressBuffer = type { i32 }
%constants = type { [4 x <4 x i32>], i32 }

@"\01?sum@@3PAIA" = external addrspace(3) global [16 x i32], align 4

define void @main() {
  %1 = call %dx.types.Handle @dx.op.createHandle(i32 57, i8 1, i32 0, i32 0, i1 false)
  %2 = call %dx.types.Handle @dx.op.createHandle(i32 57, i8 2, i32 0, i32 0, i1 false)
  %3 = call i32 @dx.op.groupId.i32(i32 94, i32 0)
  %4 = icmp ugt i32 %3, 511
  br i1 %4, label %44, label %5

5:
  %6 = call i32 @dx.op.flattenedThreadIdInGroup.i32(i32 96)
  %7 = getelementptr [16 x i32], [16 x i32] addrspace(3)* @"\01?sum@@3PAIA", i32 0, i32 %6
  store i32 %6, i32 addrspace(3)* %7, align 4
  call void @dx.op.barrier(i32 80, i32 8)
  %8 = call %dx.types.CBufRet.i32 @dx.op.cbufferLoadLegacy.i32(i32 59, %dx.types.Handle %2, i32 4)
  %9 = extractvalue %dx.types.CBufRet.i32 %8, 0
  %10 = icmp ugt i32 %9, 1
  br i1 %10, label %11, label %24

11:
  %12 = phi i32 [ %22, %18 ], [ 1, %5 ]
  %13 = icmp ult i32 %6, %12
  br i1 %13, label %18, label %14

14:
  %15 = sub i32 %6, %12
  %16 = getelementptr [16 x i32], [16 x i32] addrspace(3)* @"\01?sum@@3PAIA", i32 0, i32 %15
  %17 = load i32, i32 addrspace(3)* %16, align 4
  br label %18

18:
  %19 = phi i32 [ %17, %14 ], [ 0, %11 ]
  call void @dx.op.barrier(i32 80, i32 8)
  %20 = load i32, i32 addrspace(3)* %7, align 4
  %21 = add i32 %20, %19
  store i32 %21, i32 addrspace(3)* %7, align 4
  call void @dx.op.barrier(i32 80, i32 8)
  %22 = shl i32 %12, 1
  %23 = icmp ult i32 %22, %9
  br i1 %23, label %11, label %24

24:
  %25 = load i32, i32 addrspace(3)* %7, align 4
  br label %26

26:
  %27 = phi i32 [ 8, %24 ], [ %36, %35 ]
  %28 = icmp ult i32 %6, %27
  br i1 %28, label %29, label %35

29:
  %30 = add i32 %27, %6
  %31 = getelementptr [16 x i32], [16 x i32] addrspace(3)* @"\01?sum@@3PAIA", i32 0, i32 %30
  %32 = load i32, i32 addrspace(3)* %31, align 4
  %33 = load i32, i32 addrspace(3)* %7, align 4
  %34 = add i32 %33, %32
  store i32 %34, i32 addrspace(3)* %7, align 4
  br label %35

35:
  call void @dx.op.barrier(i32 80, i32 8)
  %36 = lshr i32 %27, 1
  %37 = icmp eq i32 %36, 0
  br i1 %37, label %38, label %26

38:
  %39 = getelementptr [16 x i32], [16 x i32] addrspace(3)* @"\01?sum@@3PAIA", i32 0, i32 0
  %40 = load i32, i32 addrspace(3)* %39, align 4
  %41 = mul i32 %40, 1000
  %42 = add i32 %41, %25
  %43 = shl i32 %6, 2
  call void @dx.op.bufferStore.i32(i32 69, %dx.types.Handle %1, i32 %43, i32 undef, i32 %42, i32 undef, i32 undef, i32 undef, i8 1)
  br label %44

44:
  ret void
}

declare i32 @dx.op.groupId.i32(i32, i32) #0
declare i32 @dx.op.flattenedThreadIdInGroup.i32(i32) #0
declare %dx.types.Handle @dx.op.createHandle(i32, i8, i32, i32, i1) #1
declare %dx.types.CBufRet.i32 @dx.op.cbufferLoadLegacy.i32(i32, %dx.types.Handle, i32) #1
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
!dx.entryPoints = !{!8}

!0 = !{i32 1, i32 0}
!1 = !{i32 1, i32 6}
!2 = !{!"cs", i32 6, i32 0}
!3 = !{null, !4, !6, null}
!4 = !{!5}
!5 = !{i32 0, %struct.RWByteAddressBuffer* undef, !"result", i32 0, i32 0, i32 1, i32 11, i1 false, i1 false, i1 false, null}
!6 = !{!7}
!7 = !{i32 0, %constants* undef, !"constants", i32 0, i32 0, i32 1, i32 68, null}
!8 = !{void ()* @main, !"main", null, !3, !9}
!9 = !{i32 0, i64 16, i32 4, !10}
!10 = !{i32 16, i32 1, i32 1}

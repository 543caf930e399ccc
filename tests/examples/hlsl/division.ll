; Both sides of `?:` are computed, so shaders divide by zero where the quotient doesn't count. It is a number: all
; of its bits are set, and the remainder's too. The smallest integer by -1 is itself, and leaves nothing.

; RUN: run_shaders %s | FileCheck %s --match-full-lines --strict-whitespace --implicit-check-not={{.}}
;      CHECK:u0 chosen: 7 100 50 33 25 20 16 14 12 11 10 9 8 7 7 6
; CHECK-NEXT:u1 words: 4294967295 4294967295 4294967295 4294967295 2147483648 0 2147483648 0 4294967295 4294967295 14 2 4294967282 4294967294 3 0
; CHECK-NEXT:u2 others: 4294967295 4294967295 4294967295 4294967295 2147483648 0 4294934528 0 5 0 0 0 0 0 0 0

;   StructuredBuffer<int> counts;  // 0, 1, 2, ...
;   [numthreads(16, 1, 1)] void main(uint t : SV_GroupIndex) {
;       chosen[t] = t != 0 ? 100 / t : 7;
;       int unset, zero = counts[0], minusOne = zero - 1, smallest = 0x80000000, hundred = 100;
;       words = { 100u / zero, 100u % zero, hundred / zero, hundred % zero,
;                 smallest / minusOne, smallest % minusOne, smallest / -1, smallest % -1,
;                 udiv(100, zero).quotient, udiv(100, zero).remainder, hundred / 7, hundred % 7,
;                 -hundred / 7, -hundred % 7, zero ? 100 / unset : 3, 0 };
;       others = { int64_t(100) / zero, int64_t(100) % zero, int16_t(100) / zero, int16_t(100) % zero,
;                  INT64_MIN / minusOne >> 32, INT64_MIN % minusOne, INT16_MIN / minusOne, INT16_MIN % minusOne };
;       uint own[16];
;       own[t / zero] = 5; // the last element
;       others[8] = own[15];
;   }

target datalayout = "e-m:e-p:32:32-i1:32-i8:32-i16:32-i32:32-i64:64-f16:32-f32:32-f64:64-n8:16:32:64"
target triple = "dxil-ms-dx"

%dx.types.Handle = type { i8* }
%dx.types.ResRet.i32 = type { i32, i32, i32, i32, i32 }
%dx.types.twoi32 = type { i32, i32 }
%struct.ByteAddressBuffer = type { i32 }

define void @main() {
  %chosen = call %dx.types.Handle @dx.op.createHandle(i32 57, i8 1, i32 0, i32 0, i1 false)
  %words = call %dx.types.Handle @dx.op.createHandle(i32 57, i8 1, i32 1, i32 1, i1 false)
  %others = call %dx.types.Handle @dx.op.createHandle(i32 57, i8 1, i32 2, i32 2, i1 false)
  %counts = call %dx.types.Handle @dx.op.createHandle(i32 57, i8 0, i32 0, i32 0, i1 false)
  %t = call i32 @dx.op.flattenedThreadIdInGroup.i32(i32 96)
  %place = shl i32 %t, 2
  %isSafe = icmp ne i32 %t, 0
  %quotient = udiv i32 100, %t
  %choice = select i1 %isSafe, i32 %quotient, i32 7
  call void @dx.op.bufferStore.i32(i32 69, %dx.types.Handle %chosen, i32 %place, i32 undef, i32 %choice, i32 undef, i32 undef, i32 undef, i8 1)

  %read = call %dx.types.ResRet.i32 @dx.op.bufferLoad.i32(i32 68, %dx.types.Handle %counts, i32 0, i32 undef)
  %zero = extractvalue %dx.types.ResRet.i32 %read, 0
  %minusOne = add nsw i32 %zero, -1
  %smallest = shl i32 %minusOne, 31
  %hundred = add nsw i32 %zero, 100
  %minusHundred = sub nsw i32 0, %hundred
  %1 = udiv i32 %hundred, %zero
  %2 = urem i32 %hundred, %zero
  %3 = sdiv i32 %hundred, %zero
  %4 = srem i32 %hundred, %zero
  call void @dx.op.bufferStore.i32(i32 69, %dx.types.Handle %words, i32 0, i32 undef, i32 %1, i32 %2, i32 %3, i32 %4, i8 15)
  %5 = sdiv i32 %smallest, %minusOne
  %6 = srem i32 %smallest, %minusOne
  %7 = sdiv i32 %smallest, -1
  %8 = srem i32 %smallest, -1
  call void @dx.op.bufferStore.i32(i32 69, %dx.types.Handle %words, i32 16, i32 undef, i32 %5, i32 %6, i32 %7, i32 %8, i8 15)
  %both = call %dx.types.twoi32 @dx.op.binaryWithTwoOuts.i32(i32 43, i32 %hundred, i32 %zero)
  %9 = extractvalue %dx.types.twoi32 %both, 0
  %10 = extractvalue %dx.types.twoi32 %both, 1
  %11 = sdiv i32 %hundred, 7
  %12 = srem i32 %hundred, 7
  call void @dx.op.bufferStore.i32(i32 69, %dx.types.Handle %words, i32 32, i32 undef, i32 %9, i32 %10, i32 %11, i32 %12, i8 15)
  %13 = sdiv i32 %minusHundred, 7
  %14 = srem i32 %minusHundred, 7
  %isSet = icmp ne i32 %zero, 0
  %ofUnset = sdiv i32 100, undef
  %three = select i1 %isSet, i32 %ofUnset, i32 3
  call void @dx.op.bufferStore.i32(i32 69, %dx.types.Handle %words, i32 48, i32 undef, i32 %13, i32 %14, i32 %three, i32 0, i8 15)

  %own = alloca [16 x i32]
  %index = udiv i32 %t, %zero
  %element = getelementptr [16 x i32], [16 x i32]* %own, i32 0, i32 %index
  store i32 5, i32* %element
  %last = getelementptr [16 x i32], [16 x i32]* %own, i32 0, i32 15
  %lastValue = load i32, i32* %last

  %zero64 = sext i32 %zero to i64
  %minusOne64 = sext i32 %minusOne to i64
  %smallest64 = shl i64 %minusOne64, 63
  %15 = sdiv i64 100, %zero64
  %16 = urem i64 100, %zero64
  %17 = sdiv i64 %smallest64, %minusOne64
  %18 = srem i64 %smallest64, %minusOne64
  %19 = trunc i64 %15 to i32
  %20 = trunc i64 %16 to i32
  %21 = lshr i64 %17, 32
  %22 = trunc i64 %21 to i32
  %23 = trunc i64 %18 to i32
  %zero16 = trunc i32 %zero to i16
  %minusOne16 = trunc i32 %minusOne to i16
  %smallest16 = shl i16 %minusOne16, 15
  %24 = udiv i16 100, %zero16
  %25 = srem i16 100, %zero16
  %26 = sdiv i16 %smallest16, %minusOne16
  %27 = srem i16 %smallest16, %minusOne16
  %28 = sext i16 %24 to i32
  %29 = sext i16 %25 to i32
  %30 = sext i16 %26 to i32
  %31 = sext i16 %27 to i32
  call void @dx.op.bufferStore.i32(i32 69, %dx.types.Handle %others, i32 0, i32 undef, i32 %19, i32 %20, i32 %28, i32 %29, i8 15)
  call void @dx.op.bufferStore.i32(i32 69, %dx.types.Handle %others, i32 16, i32 undef, i32 %22, i32 %23, i32 %30, i32 %31, i8 15)
  call void @dx.op.bufferStore.i32(i32 69, %dx.types.Handle %others, i32 32, i32 undef, i32 %lastValue, i32 0, i32 0, i32 0, i8 15)
  call void @dx.op.bufferStore.i32(i32 69, %dx.types.Handle %others, i32 48, i32 undef, i32 0, i32 0, i32 0, i32 0, i8 15)
  ret void
}

declare i32 @dx.op.flattenedThreadIdInGroup.i32(i32) #0
declare %dx.types.twoi32 @dx.op.binaryWithTwoOuts.i32(i32, i32, i32) #0
declare %dx.types.Handle @dx.op.createHandle(i32, i8, i32, i32, i1) #1
declare %dx.types.ResRet.i32 @dx.op.bufferLoad.i32(i32, %dx.types.Handle, i32, i32) #1
declare void @dx.op.bufferStore.i32(i32, %dx.types.Handle, i32, i32, i32, i32, i32, i32, i8) #2

attributes #0 = { nounwind readnone }
attributes #1 = { nounwind readonly }
attributes #2 = { nounwind }

!dx.version = !{!0}
!dx.valver = !{!0}
!dx.shaderModel = !{!1}
!dx.resources = !{!2}
!dx.entryPoints = !{!9}

!0 = !{i32 1, i32 2}
!1 = !{!"cs", i32 6, i32 2}
!2 = !{!3, !5, null, null}
!3 = !{!4}
!4 = !{i32 0, %struct.ByteAddressBuffer* undef, !"counts", i32 0, i32 0, i32 1, i32 11, i32 0, null}
!5 = !{!6, !7, !8}
!6 = !{i32 0, %struct.ByteAddressBuffer* undef, !"chosen", i32 0, i32 0, i32 1, i32 11, i1 false, i1 false, i1 false, null}
!7 = !{i32 1, %struct.ByteAddressBuffer* undef, !"words", i32 0, i32 1, i32 1, i32 11, i1 false, i1 false, i1 false, null}
!8 = !{i32 2, %struct.ByteAddressBuffer* undef, !"others", i32 0, i32 2, i32 1, i32 11, i1 false, i1 false, i1 false, null}
!9 = !{void ()* @main, !"main", null, !2, !10}
!10 = !{i32 0, i64 8388624, i32 4, !11}
!11 = !{i32 16, i32 1, i32 1}

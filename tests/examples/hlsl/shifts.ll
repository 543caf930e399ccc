; A number is shifted by the lowest bits of the amount, as many as its width needs. To LLVM a larger amount gives no value at all.

; RUN: run_shaders %s | FileCheck %s --match-full-lines --strict-whitespace --implicit-check-not={{.}}
;      CHECK:u0 left: 268435456 536870912 1073741824 2147483648 1 2 4 8 16 32 64 128 256 512 1024 2048
; CHECK-NEXT:u1 right: 15 7 3 1 4026531840 2013265920 1006632960 503316480 251658240 125829120 62914560 31457280 15728640 7864320 3932160 1966080
; CHECK-NEXT:u2 signs: 4294967288 4294967292 4294967294 4294967295 2147483648 3221225472 3758096384 4026531840 4160749568 4227858432 4261412864 4278190080 4286578688 4290772992 4292870144 4293918720

;   [numthreads(16, 1, 1)] void main(uint t : SV_GroupIndex) {
;       uint amount = t + 28;
;       left[t] = 1u << amount;
;       right[t] = 0xF0000000 >> amount;
;       signs[t] = int(0x80000000) >> amount;
;   }

%Handle = type { i8* }
declare i32 @dx.op.flattenedThreadIdInGroup.i32(i32)
declare %Handle @dx.op.createHandle(i32, i8, i32, i32, i1)
declare void @dx.op.bufferStore.i32(i32, %Handle, i32, i32, i32, i32, i32, i32, i8)

define void @main() {
  %left = call %Handle @dx.op.createHandle(i32 57, i8 1, i32 0, i32 0, i1 false)
  %right = call %Handle @dx.op.createHandle(i32 57, i8 1, i32 1, i32 1, i1 false)
  %signs = call %Handle @dx.op.createHandle(i32 57, i8 1, i32 2, i32 2, i1 false)
  %t = call i32 @dx.op.flattenedThreadIdInGroup.i32(i32 96)
  %place = shl i32 %t, 2
  %amount = add i32 %t, 28
  %1 = shl i32 1, %amount
  call void @dx.op.bufferStore.i32(i32 69, %Handle %left, i32 %place, i32 undef, i32 %1, i32 undef, i32 undef, i32 undef, i8 1)
  %2 = lshr i32 -268435456, %amount
  call void @dx.op.bufferStore.i32(i32 69, %Handle %right, i32 %place, i32 undef, i32 %2, i32 undef, i32 undef, i32 undef, i8 1)
  %3 = ashr i32 -2147483648, %amount
  call void @dx.op.bufferStore.i32(i32 69, %Handle %signs, i32 %place, i32 undef, i32 %3, i32 undef, i32 undef, i32 undef, i8 1)
  ret void
}

!dx.entryPoints = !{!0}
!0 = !{void ()* @main, !"main", null, !1, !{i32 4, !{i32 16, i32 1, i32 1}}}
!1 = !{null, !{!2, !3, !4}, null, null}
!2 = !{i32 0, i8* undef, !"left", i32 0, i32 0, i32 1, i32 11, i1 false, i1 false, i1 false, null}
!3 = !{i32 1, i8* undef, !"right", i32 0, i32 1, i32 1, i32 11, i1 false, i1 false, i1 false, null}
!4 = !{i32 2, i8* undef, !"signs", i32 0, i32 2, i32 1, i32 11, i1 false, i1 false, i1 false, null}

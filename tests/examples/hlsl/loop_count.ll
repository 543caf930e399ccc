; How often loops run. Of a constant only the two lowest bits are used, to end one that LLVM turns into a product.
; Another may run 2^64 - 1 times, and ends where its buffer does.

; RUN: run_shaders %s | FileCheck %s
; CHECK: u0 out: 1003514020 1003514020 1003514020 1003514020 1003514020 1003514020 1003514020 1003514020 16284 16283 16282 16281 16280 16279 16278 16277

target datalayout = "e-m:e-p:32:32-i1:32-i8:32-i16:32-i32:32-i64:64-f16:32-f32:32-f64:64-n8:16:32:64"
target triple = "dxil-ms-dx"
%dx.types.Handle = type { i8* }
%dx.types.ResRet.i32 = type { i32, i32, i32, i32, i32 }
%dx.types.CBufRet.i32 = type { i32, i32, i32, i32 }
declare %dx.types.Handle @dx.op.createHandle(i32, i8, i32, i32, i1)
declare i32 @dx.op.threadId.i32(i32, i32)
declare %dx.types.CBufRet.i32 @dx.op.cbufferLoadLegacy.i32(i32, %dx.types.Handle, i32)
declare %dx.types.ResRet.i32 @dx.op.bufferLoad.i32(i32, %dx.types.Handle, i32, i32)
declare void @dx.op.bufferStore.i32(i32, %dx.types.Handle, i32, i32, i32, i32, i32, i32, i8)
define void @main() {
  %cb = call %dx.types.Handle @dx.op.createHandle(i32 57, i8 2, i32 0, i32 0, i1 false)
  %out = call %dx.types.Handle @dx.op.createHandle(i32 57, i8 1, i32 0, i32 0, i1 false)
  %t = call i32 @dx.op.threadId.i32(i32 93, i32 0)
  %place = shl i32 %t, 2
  ; The row holds 4, 5, 6, 7: the loop runs once.
  %r = call %dx.types.CBufRet.i32 @dx.op.cbufferLoadLegacy.i32(i32 59, %dx.types.Handle %cb, i32 1)
  %c = extractvalue %dx.types.CBufRet.i32 %r, 1
  %n = and i32 %c, 3
  br label %head
head:
  %sum = phi i64 [ 0, %0 ], [ %next, %body ]
  %i = phi i32 [ 0, %0 ], [ %up, %body ]
  %more = icmp ult i32 %i, %n
  br i1 %more, label %body, label %end
body:
  %up = add i32 %i, 1
  %next = add i64 %sum, 1003514020
  br label %head
end:
  %low = trunc i64 %sum to i32
  call void @dx.op.bufferStore.i32(i32 69, %dx.types.Handle %out, i32 %place, i32 undef, i32 %low, i32 undef, i32 undef, i32 undef, i8 1)
  %words = call %dx.types.Handle @dx.op.createHandle(i32 57, i8 0, i32 0, i32 0, i1 false)
  %start = add i32 %t, 100
  br label %long
long:
  %k = phi i64 [ 0, %end ], [ %k1, %next1 ]
  %k32 = trunc i64 %k to i32
  %at = add i32 %start, %k32
  %w = call %dx.types.ResRet.i32 @dx.op.bufferLoad.i32(i32 68, %dx.types.Handle %words, i32 %at, i32 0)
  %word = extractvalue %dx.types.ResRet.i32 %w, 0
  %isOutside = icmp eq i32 %word, 0
  br i1 %isOutside, label %done, label %next1
next1:
  %k1 = add i64 %k, 1
  %goesOn = icmp ult i64 %k1, -1
  br i1 %goesOn, label %long, label %done
done:
  %rounds = phi i32 [ %k32, %long ], [ 0, %next1 ]
  %second = add i32 %place, 32
  call void @dx.op.bufferStore.i32(i32 69, %dx.types.Handle %out, i32 %second, i32 undef, i32 %rounds, i32 undef, i32 undef, i32 undef, i8 1)
  ret void
}
!dx.version = !{!10}
!dx.shaderModel = !{!11}
!dx.resources = !{!1}
!dx.entryPoints = !{!0}
!0 = !{void ()* @main, !"main", null, !1, !{i32 4, !{i32 8, i32 1, i32 1}}}
!1 = !{!6, !4, !2, null}
!2 = !{!3}
!3 = !{i32 0, %struct* undef, !"cb", i32 0, i32 0, i32 1, i32 128, null}
!4 = !{!5}
!5 = !{i32 0, %struct* undef, !"out", i32 0, i32 0, i32 1, i32 11, i1 false, i1 false, i1 false, null}
!6 = !{!7}
!7 = !{i32 0, %struct* undef, !"words", i32 0, i32 0, i32 1, i32 12, i32 0, !{i32 1, i32 4}}
!10 = !{i32 1, i32 0}
!11 = !{!"cs", i32 6, i32 0}
%struct = type { i32 }

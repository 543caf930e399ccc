; Every buffer ends in front of a page that faults. Shaders read their last elements, and behind them where the
; value doesn't count.

; RUN: run_shaders %s | FileCheck %s --match-full-lines --strict-whitespace --implicit-check-not={{.}}
;      CHECK:u0 squares: 64 81 100 121 144 169 196 225 5 5 5 5 5 5 5 5
; CHECK-NEXT:u1 large: 0 0 0 0 0 1 1 1 0 0 0 0 0 0 0 0
; CHECK-NEXT:u2 constants: 16353 16357 16361 16365 16369 16373 16377 16381 9 9 9 9 9 9 9 9
; CHECK-NEXT:u3 last: 16383 16381 16379 16377 16375 16373 16371 16369 16367 16365 16363 16361 16359 16357 16355 16353
; CHECK-NEXT:u4 found: 0 0 0 0 0 16381 16382 16383 0 0 0 0 0 0 0 0

;   StructuredBuffer<uint> words;    // 16,384
;   StructuredBuffer<uint2> pairs;   // 8,192
;   cbuffer Table { uint4 rows[4096]; };
;   [numthreads(16, 1, 1)] void main(uint t : SV_GroupIndex) {
;       uint count, stride;
;       words.GetDimensions(count, stride);
;       uint i = count - 8 + t, row = 4088 + t;
;       squares[t] = i < count ? (words[i] & 15) * (words[i] & 15) : 5;
;       large[t] = i < count && words[i] > 16380;
;       constants[t] = row >= 4096 ? 9 : rows[row].y;
;       last[t] = pairs[8191 - t].y;
;       found[t] = 0;
;       if (i < count && words[i] > 16380)
;           found[t] = words[i];  // an HLSL compiler reads it once
;   }

target datalayout = "e-m:e-p:32:32-i1:32-i8:32-i16:32-i32:32-i64:64-f16:32-f32:32-f64:64-n8:16:32:64"
target triple = "dxil-ms-dx"

%dx.types.Handle = type { i8* }
%dx.types.Dimensions = type { i32, i32, i32, i32 }
%dx.types.ResRet.i32 = type { i32, i32, i32, i32, i32 }
%dx.types.CBufRet.i32 = type { i32, i32, i32, i32 }
%"class.StructuredBuffer<unsigned int>" = type { i32 }
%"class.StructuredBuffer<vector<unsigned int, 2> >" = type { <2 x i32> }
%struct.RWByteAddressBuffer = type { i32 }
%Table = type { [4096 x <4 x i32>] }

define void @main() {
  %squares = call %dx.types.Handle @dx.op.createHandle(i32 57, i8 1, i32 0, i32 0, i1 false)
  %large = call %dx.types.Handle @dx.op.createHandle(i32 57, i8 1, i32 1, i32 1, i1 false)
  %constants = call %dx.types.Handle @dx.op.createHandle(i32 57, i8 1, i32 2, i32 2, i1 false)
  %last = call %dx.types.Handle @dx.op.createHandle(i32 57, i8 1, i32 3, i32 3, i1 false)
  %words = call %dx.types.Handle @dx.op.createHandle(i32 57, i8 0, i32 0, i32 0, i1 false)
  %pairs = call %dx.types.Handle @dx.op.createHandle(i32 57, i8 0, i32 1, i32 1, i1 false)
  %table = call %dx.types.Handle @dx.op.createHandle(i32 57, i8 2, i32 0, i32 0, i1 false)
  %t = call i32 @dx.op.flattenedThreadIdInGroup.i32(i32 96)
  %place = shl i32 %t, 2
  %dimensions = call %dx.types.Dimensions @dx.op.getDimensions(i32 72, %dx.types.Handle %words, i32 undef)
  %count = extractvalue %dx.types.Dimensions %dimensions, 0
  %1 = add i32 %count, -8
  %i = add i32 %1, %t
  %isInside = icmp ult i32 %i, %count

  %2 = call %dx.types.ResRet.i32 @dx.op.bufferLoad.i32(i32 68, %dx.types.Handle %words, i32 %i, i32 0)
  %3 = extractvalue %dx.types.ResRet.i32 %2, 0
  %4 = and i32 %3, 15
  %5 = mul i32 %4, %4
  %6 = select i1 %isInside, i32 %5, i32 5
  call void @dx.op.bufferStore.i32(i32 69, %dx.types.Handle %squares, i32 %place, i32 undef, i32 %6, i32 undef, i32 undef, i32 undef, i8 1)

  %7 = call %dx.types.ResRet.i32 @dx.op.bufferLoad.i32(i32 68, %dx.types.Handle %words, i32 %i, i32 0)
  %8 = extractvalue %dx.types.ResRet.i32 %7, 0
  %9 = icmp ugt i32 %8, 16380
  %10 = and i1 %isInside, %9
  %11 = zext i1 %10 to i32
  call void @dx.op.bufferStore.i32(i32 69, %dx.types.Handle %large, i32 %place, i32 undef, i32 %11, i32 undef, i32 undef, i32 undef, i8 1)

  %row = add i32 %t, 4088
  %12 = icmp ugt i32 %row, 4095
  %13 = call %dx.types.CBufRet.i32 @dx.op.cbufferLoadLegacy.i32(i32 59, %dx.types.Handle %table, i32 %row)
  %14 = extractvalue %dx.types.CBufRet.i32 %13, 1
  %15 = select i1 %12, i32 9, i32 %14
  call void @dx.op.bufferStore.i32(i32 69, %dx.types.Handle %constants, i32 %place, i32 undef, i32 %15, i32 undef, i32 undef, i32 undef, i8 1)

  %16 = sub i32 8191, %t
  %17 = call %dx.types.ResRet.i32 @dx.op.bufferLoad.i32(i32 68, %dx.types.Handle %pairs, i32 %16, i32 0)
  %18 = extractvalue %dx.types.ResRet.i32 %17, 1
  call void @dx.op.bufferStore.i32(i32 69, %dx.types.Handle %last, i32 %place, i32 undef, i32 %18, i32 undef, i32 undef, i32 undef, i8 1)
  %found = call %dx.types.Handle @dx.op.createHandle(i32 57, i8 1, i32 4, i32 4, i1 false)
  call void @dx.op.bufferStore.i32(i32 69, %dx.types.Handle %found, i32 %place, i32 undef, i32 0, i32 undef, i32 undef, i32 undef, i8 1)
  %19 = call %dx.types.ResRet.i32 @dx.op.bufferLoad.i32(i32 68, %dx.types.Handle %words, i32 %i, i32 0)
  %20 = extractvalue %dx.types.ResRet.i32 %19, 0
  %21 = icmp ugt i32 %20, 16380
  %22 = and i1 %isInside, %21
  br i1 %22, label %23, label %24

23:
  call void @dx.op.bufferStore.i32(i32 69, %dx.types.Handle %found, i32 %place, i32 undef, i32 %20, i32 undef, i32 undef, i32 undef, i8 1)
  br label %24

24:
  ret void
}

declare i32 @dx.op.flattenedThreadIdInGroup.i32(i32) #0
declare %dx.types.Handle @dx.op.createHandle(i32, i8, i32, i32, i1) #1
declare %dx.types.Dimensions @dx.op.getDimensions(i32, %dx.types.Handle, i32) #1
declare %dx.types.ResRet.i32 @dx.op.bufferLoad.i32(i32, %dx.types.Handle, i32, i32) #1
declare %dx.types.CBufRet.i32 @dx.op.cbufferLoadLegacy.i32(i32, %dx.types.Handle, i32) #1
declare void @dx.op.bufferStore.i32(i32, %dx.types.Handle, i32, i32, i32, i32, i32, i32, i8) #2

attributes #0 = { nounwind readnone }
attributes #1 = { nounwind readonly }
attributes #2 = { nounwind }

!dx.version = !{!0}
!dx.valver = !{!0}
!dx.shaderModel = !{!1}
!dx.resources = !{!2}
!dx.entryPoints = !{!13}

!0 = !{i32 1, i32 0}
!1 = !{!"cs", i32 6, i32 0}
!2 = !{!3, !7, !11, null}
!3 = !{!4, !5}
!4 = !{i32 0, %"class.StructuredBuffer<unsigned int>"* undef, !"words", i32 0, i32 0, i32 1, i32 12, i32 0, !6}
!5 = !{i32 1, %"class.StructuredBuffer<vector<unsigned int, 2> >"* undef, !"pairs", i32 0, i32 1, i32 1, i32 12, i32 0, !14}
!6 = !{i32 1, i32 4}
!7 = !{!8, !9, !10, !15, !18}
!8 = !{i32 0, %struct.RWByteAddressBuffer* undef, !"squares", i32 0, i32 0, i32 1, i32 11, i1 false, i1 false, i1 false, null}
!9 = !{i32 1, %struct.RWByteAddressBuffer* undef, !"large", i32 0, i32 1, i32 1, i32 11, i1 false, i1 false, i1 false, null}
!10 = !{i32 2, %struct.RWByteAddressBuffer* undef, !"constants", i32 0, i32 2, i32 1, i32 11, i1 false, i1 false, i1 false, null}
!11 = !{!12}
!12 = !{i32 0, %Table* undef, !"Table", i32 0, i32 0, i32 1, i32 65536, null}
!13 = !{void ()* @main, !"main", null, !2, !16}
!14 = !{i32 1, i32 8}
!15 = !{i32 3, %struct.RWByteAddressBuffer* undef, !"last", i32 0, i32 3, i32 1, i32 11, i1 false, i1 false, i1 false, null}
!16 = !{i32 0, i64 16, i32 4, !17}
!17 = !{i32 16, i32 1, i32 1}
!18 = !{i32 4, %struct.RWByteAddressBuffer* undef, !"found", i32 0, i32 4, i32 1, i32 11, i1 false, i1 false, i1 false, null}

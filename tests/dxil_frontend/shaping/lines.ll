; Behind a barrier the code still has its lines. Records of variables go: they would tie the continuations together.
;
; RUN: run_passes barriers < %s | FileCheck %s
; RUN: run_passes split-barriers < %s | FileCheck %s
; RUN: run_passes barriers warps < %s | FileCheck %s --check-prefix=LOOPS

@ThreadGroupSize_X = constant i32 8
@ThreadGroupSize_Y = constant i32 1
@ThreadGroupSize_Z = constant i32 1
declare void @meta.dx.op.barrier(i32, i8*)
declare void @llvm.dbg.value(metadata, metadata, metadata)

define void @main(i32 %a, i32* %out) !dbg !3 {
  %b = mul i32 %a, %a, !dbg !7
  call void @meta.dx.op.barrier(i32 -1, i8* null), !dbg !7
  call void @llvm.dbg.value(metadata i32 %b, metadata !6, metadata !DIExpression()), !dbg !8
  store i32 %b, i32* %out, !dbg !8
  ret void, !dbg !8
}

; CHECK:       define void @main(i32 %a, i32* %out) !dbg
; CHECK-LABEL: define i32 @main_CF1(i32 %a, i32* %out) {
; CHECK-NOT:     llvm.dbg
; CHECK:         store i32 %b, i32* %out, align 4, !dbg [[STORE:![0-9]+]]
; CHECK:       [[STORE]] = !DILocation(line: 20,

; The loops around it are on no line.
; LOOPS-LABEL: define i32 @main_CF1(
; LOOPS:         %warp.counter.add = add i32 %warp.counter.phi.x, 1{{$}}

!llvm.dbg.cu = !{!1}
!llvm.module.flags = !{!0}
!0 = !{i32 2, !"Debug Info Version", i32 3}
!1 = distinct !DICompileUnit(language: DW_LANG_C, file: !2, emissionKind: FullDebug)
!2 = !DIFile(filename: "blur.hlsl", directory: "")
!3 = distinct !DISubprogram(name: "main", file: !2, type: !4, spFlags: DISPFlagDefinition, unit: !1)
!4 = !DISubroutineType(types: !5)
!5 = !{}
!6 = !DILocalVariable(name: "b", scope: !3)
!7 = !DILocation(line: 10, scope: !3)
!8 = !DILocation(line: 20, scope: !3)

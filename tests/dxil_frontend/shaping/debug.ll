; Functions and instructions point at their own lines in the written text.
;
; RUN: rm -rf %t && env KNOB_JIT_CACHE_DIR=%t run_passes debug < %s | FileCheck %s
; RUN: FileCheck %s --check-prefix=TEXT < %t/_stdin_.debug.ll
; RUN: cd %t && env KNOB_JIT_CACHE_DIR= run_passes debug < %s | FileCheck %s

declare void @unused()
define i32 @main(i32 %a) {
  %1 = add i32 %a, 1
  br label %next
next:
  ret i32 %1
}

; The module's lines are 1 and 2, then come an empty one and the function.
; TEXT:      {{^; ModuleID}}
; TEXT-NOT:  @unused
; TEXT:      define i32 @main(i32 %a) {
; TEXT-NEXT: BB0:
; TEXT-NEXT: %var0 = add i32 %a, 1

; CHECK:      define i32 @main(i32 %a) !dbg [[MAIN:![0-9]+]] {
; CHECK:      call void @llvm.dbg.declare(metadata i32* {{%.*}}, metadata {{![0-9]+}}, metadata !DIExpression()), !dbg {{![0-9]+}}
; CHECK:      %var0 = add i32 %a, 1, !dbg [[ADD:![0-9]+]]
; CHECK:      ret i32 %var0, !dbg [[RET:![0-9]+]]
; CHECK:      !DIFile(filename: "_stdin_.debug.ll"
; CHECK:      [[MAIN]] = distinct !DISubprogram(name: "main", linkageName: "main", scope: {{.*}}, line: 4,
; CHECK:      [[ADD]] = !DILocation(line: 6,
; CHECK:      [[RET]] = !DILocation(line: 10,

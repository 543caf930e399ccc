; RUN: run_passes noinline-masked --inline=fast --noinline=fast --noinline=slow spreel-inline \
; RUN:   --print-analysis spreel-analysis < %s 2> %t | FileCheck %s
; RUN: FileCheck %s --check-prefix=REPORT < %t

declare void @a.__spreel_b_masked_store()
define void @__spreel_fast_add() noinline {
  ret void
}
define void @__spreel_slow_add() alwaysinline {
  ret void
}
define void @__spreel_slow__spreel_slow() {
  ret void
}
define void @main() !simd_width !0 !isEmpty !1 {
  ret void
}
!0 = !{i32 8}
!1 = !{i32 1}

; CHECK: declare void @a.__spreel_b_masked_store() [[NOINLINE:#[0-9]+]]
; CHECK: define internal void @__spreel_fast_add() [[INLINE:#[0-9]+]]
; CHECK: define void @__spreel_slow_add() [[NOINLINE]]
; CHECK: define void @__spreel_slow__spreel_slow() {
; CHECK: attributes [[NOINLINE]] = { noinline }
; CHECK: attributes [[INLINE]] = { alwaysinline }

; REPORT:      simd width: 8 (empty kernel)
; REPORT-NEXT: non-entry functions:
; REPORT-NEXT: (alwaysinline) __spreel_fast_add
; REPORT-NEXT: (noinline) __spreel_slow_add
; REPORT-NEXT: __spreel_slow__spreel_slow

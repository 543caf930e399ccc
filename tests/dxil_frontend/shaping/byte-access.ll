; RUN: run_passes byte-access < %s | FileCheck %s

define void @main(i32* %at) {
  %word = load volatile i32, i32* %at, align 4
  store volatile i32 %word, i32* %at, align 16
  ret void
}

; CHECK: %word = load volatile i32, i32* %at, align 1
; CHECK: store volatile i32 %word, i32* %at, align 1

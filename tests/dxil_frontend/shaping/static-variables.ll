; A variable that the shader writes to becomes a local of each thread, which starts from the initialiser.
;
; RUN: run_passes static-variables < %s | FileCheck %s

target datalayout = "e-p:32:32-n8:16:32"
@count = internal global i32 7
@pair = internal global [2 x i32] zeroinitializer, align 8
@table = internal global [2 x i32] [i32 3, i32 4]
@declared = external global i32
@shared = internal addrspace(3) global i32 0

; CHECK:      @count = internal constant i32 7
; CHECK-NEXT: @pair = internal constant [2 x i32] zeroinitializer, align 8
; CHECK-NEXT: @table = internal global [2 x i32] [i32 3, i32 4]
; CHECK-NEXT: @declared = external global i32
; CHECK-NEXT: @shared = internal addrspace(3) global i32 0

define void @main() {
  %old = load i32, i32* @count
  store i32 %old, i32* getelementptr ([2 x i32], [2 x i32]* @pair, i32 0, i32 1)
  store i32 %old, i32* @count
  %entry = load i32, i32* getelementptr ([2 x i32], [2 x i32]* @table, i32 0, i32 1)
  store i32 %entry, i32* @declared
  store i32 %entry, i32 addrspace(3)* @shared
  ret void
}

; CHECK:       [[COUNT:%.*]] = alloca i32, align 4
; CHECK-NEXT:  [[PAIR:%.*]] = alloca [2 x i32], align 8
; CHECK-NEXT:  [[SECOND:%.*]] = getelementptr inbounds [2 x i32], [2 x i32]* [[PAIR]], i32 0, i32 1
; CHECK:       call void @llvm.memcpy.{{.*}}, i8* align 4 bitcast (i32* @count to i8*), i64 4, i1 false)
; CHECK:       call void @llvm.memcpy.{{.*}}, i8* align 8 bitcast ([2 x i32]* @pair to i8*), i64 8, i1 false)
; CHECK-NEXT:  %old = load i32, i32* [[COUNT]]
; CHECK-NEXT:  store i32 %old, i32* [[SECOND]]
; CHECK-NEXT:  store i32 %old, i32* [[COUNT]]
; CHECK-NEXT:  %entry = load i32, i32* getelementptr inbounds ([2 x i32], [2 x i32]* @table, i32 0, i32 1)
; CHECK-NEXT:  store i32 %entry, i32* @declared
; CHECK-NEXT:  store i32 %entry, i32 addrspace(3)* @shared

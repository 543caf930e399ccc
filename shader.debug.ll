; ModuleID = 'shader'
source_filename = "shader"
target datalayout = "e-m:e-p:32:32-f64:64-i64:64-v128:64-v64:64-v32:32-v16:16-n8:16:32-S64"

%struct.qdx.Payload = type <{ i32, [3 x i32], i64, %struct.qdx.RootTable, [3 x i32], i32, [8192 x i8] }>
%struct.qdx.RootTable = type <{ %struct.qdx.Descriptor }>
%struct.qdx.Descriptor = type <{ i8*, i32, i32, i32, i8*, i32, [5 x i64] }>

@sumss3 = internal addrspace(3) global [8 x i32] undef, align 4
@__PAYLOAD_DATA = externally_initialized global %struct.qdx.Payload zeroinitializer, section ".payload.data", align 4
@__barrier_context_store = global [160 x i8] zeroinitializer, align 4

define void @main(i8* %pArg) section ".entrypoint" !isEmpty !12 {
pass_entry:
  %active_vexlas = load i32, i32* getelementptr inbounds (%struct.qdx.Payload, %struct.qdx.Payload* @__PAYLOAD_DATA, i32 0, i32 0), align 4, !invariant.load !13
  %dispatch_size_x = load i32, i32* getelementptr inbounds (%struct.qdx.Payload, %struct.qdx.Payload* @__PAYLOAD_DATA, i32 0, i32 1, i32 0), align 4, !invariant.load !13
  %group_id_x = load i32, i32* getelementptr inbounds (%struct.qdx.Payload, %struct.qdx.Payload* @__PAYLOAD_DATA, i32 0, i32 4, i32 0), align 4
  %dispatch_size_y = load i32, i32* getelementptr inbounds (%struct.qdx.Payload, %struct.qdx.Payload* @__PAYLOAD_DATA, i32 0, i32 1, i32 1), align 4, !invariant.load !13
  %group_id_y = load i32, i32* getelementptr inbounds (%struct.qdx.Payload, %struct.qdx.Payload* @__PAYLOAD_DATA, i32 0, i32 4, i32 1), align 4
  %dispatch_size_z = load i32, i32* getelementptr inbounds (%struct.qdx.Payload, %struct.qdx.Payload* @__PAYLOAD_DATA, i32 0, i32 1, i32 2), align 4, !invariant.load !13
  %group_id_z = load i32, i32* getelementptr inbounds (%struct.qdx.Payload, %struct.qdx.Payload* @__PAYLOAD_DATA, i32 0, i32 4, i32 2), align 4
  %dispatch_xy = mul i32 %dispatch_size_x, %dispatch_size_y
  %thread_group_index_max = mul i32 %dispatch_xy, %dispatch_size_z
  %DispatchXThGroupY = mul i32 %dispatch_size_x, %group_id_y
  %DispatchXYThGroupZ = mul i32 %dispatch_xy, %group_id_z
  %ThreadGroupIndexInit = add i32 %group_id_x, %DispatchXThGroupY
  %thread_group_index_init = add i32 %ThreadGroupIndexInit, %DispatchXYThGroupZ
  %var0 = load i8*, i8** getelementptr inbounds (%struct.qdx.Payload, %struct.qdx.Payload* @__PAYLOAD_DATA, i32 0, i32 3, i32 0, i32 0), align 4, !invariant.load !13
  br label %thread_group_loop_header

thread_group_loop_header:                         ; preds = %thread_group_loop_footer, %pass_entry
  %phi_thread_group_index = phi i32 [ %thread_group_index_init, %pass_entry ], [ %new_thread_group_index, %thread_group_loop_footer ]
  %continue = icmp ult i32 %phi_thread_group_index, %thread_group_index_max
  br i1 %continue, label %entry, label %pass_exit

entry:                                            ; preds = %thread_group_loop_header
  br label %loop_header

loop_header:                                      ; preds = %state_done, %entry
  %state_phi = phi i32 [ 0, %entry ], [ %next_state_phi, %state_done ]
  switch i32 %state_phi, label %exit [
    i32 0, label %warp_loop_header_x.i
    i32 1, label %warp_loop_header_x.i4
  ]

warp_loop_header_x.i:                             ; preds = %loop_header, %warp_loop_header_x.i
  %phi.tid.in.group.x.i = phi i32 [ %var17, %warp_loop_header_x.i ], [ 0, %loop_header ]
  %warp.counter.phi.x.i = phi i32 [ %warp.counter.add.i, %warp_loop_header_x.i ], [ 0, %loop_header ]
  %group_id.i = load i32, i32* getelementptr inbounds (%struct.qdx.Payload, %struct.qdx.Payload* @__PAYLOAD_DATA, i32 0, i32 4, i32 0), align 4
  %var1 = shl i32 %group_id.i, 3
  %thread_id.i = add i32 %var1, %phi.tid.in.group.x.i
  %own.i = getelementptr [8 x i32], [8 x i32] addrspace(3)* @sumss3, i32 0, i32 %phi.tid.in.group.x.i
  store i32 %thread_id.i, i32 addrspace(3)* %own.i, align 4
  %var2 = mul i32 %warp.counter.phi.x.i, 20
  %var3 = getelementptr [160 x i8], [160 x i8]* @__barrier_context_store, i32 0, i32 %var2
  %var4 = bitcast i8* %var3 to i8**
  store i8* %var0, i8** %var4, align 4
  %var5 = add i32 %var2, 4
  %var6 = getelementptr [160 x i8], [160 x i8]* @__barrier_context_store, i32 0, i32 %var5
  %var7 = bitcast i8* %var6 to i32*
  store i32 %phi.tid.in.group.x.i, i32* %var7, align 4
  %var8 = add i32 %var2, 8
  %var9 = getelementptr [160 x i8], [160 x i8]* @__barrier_context_store, i32 0, i32 %var8
  %var10 = bitcast i8* %var9 to i32*
  store i32 %group_id.i, i32* %var10, align 4
  %var11 = add i32 %var2, 12
  %var12 = getelementptr [160 x i8], [160 x i8]* @__barrier_context_store, i32 0, i32 %var11
  %var13 = bitcast i8* %var12 to i32 addrspace(3)**
  store i32 addrspace(3)* %own.i, i32 addrspace(3)** %var13, align 4
  %var14 = add i32 %var2, 16
  %var15 = getelementptr [160 x i8], [160 x i8]* @__barrier_context_store, i32 0, i32 %var14
  %var16 = bitcast i8* %var15 to i32*
  store i32 4, i32* %var16, align 4
  %var17 = add nuw nsw i32 %phi.tid.in.group.x.i, 1
  %warp.counter.add.i = add i32 %warp.counter.phi.x.i, 1
  %exitcond.not.i = icmp eq i32 %var17, 8
  br i1 %exitcond.not.i, label %state_done, label %warp_loop_header_x.i

warp_loop_header_x.i4:                            ; preds = %loop_header, %warp_loop_footer_x.i
  %phi.tid.in.group.x.i2 = phi i32 [ %var41, %warp_loop_footer_x.i ], [ 0, %loop_header ]
  %warp.counter.phi.x.i3 = phi i32 [ %warp.counter.add.i5, %warp_loop_footer_x.i ], [ 0, %loop_header ]
  %var18 = mul i32 %warp.counter.phi.x.i3, 20
  %var19 = getelementptr [160 x i8], [160 x i8]* @__barrier_context_store, i32 0, i32 %var18
  %var20 = bitcast i8* %var19 to i8**
  %var21 = load i8*, i8** %var20, align 4
  %var22 = add i32 %var18, 4
  %var23 = getelementptr [160 x i8], [160 x i8]* @__barrier_context_store, i32 0, i32 %var22
  %var24 = bitcast i8* %var23 to i32*
  %var25 = load i32, i32* %var24, align 4
  %var26 = add i32 %var18, 8
  %var27 = getelementptr [160 x i8], [160 x i8]* @__barrier_context_store, i32 0, i32 %var26
  %var28 = bitcast i8* %var27 to i32*
  %var29 = load i32, i32* %var28, align 4
  %var30 = add i32 %var18, 12
  %var31 = getelementptr [160 x i8], [160 x i8]* @__barrier_context_store, i32 0, i32 %var30
  %var32 = bitcast i8* %var31 to i32 addrspace(3)**
  %var33 = load i32 addrspace(3)*, i32 addrspace(3)** %var32, align 4
  %var34 = add i32 %var18, 16
  %var35 = getelementptr [160 x i8], [160 x i8]* @__barrier_context_store, i32 0, i32 %var34
  %var36 = bitcast i8* %var35 to i32*
  %var37 = load i32, i32* %var36, align 4
  %takesPart.i = icmp ult i32 %var25, %var37
  br i1 %takesPart.i, label %add.i, label %next.i

add.i:                                            ; preds = %warp_loop_header_x.i4
  %other.i = add i32 %var25, %var37
  %address.i = getelementptr [8 x i32], [8 x i32] addrspace(3)* @sumss3, i32 0, i32 %other.i
  %a.i = load i32, i32 addrspace(3)* %var33, align 4
  %b.i = load i32, i32 addrspace(3)* %address.i, align 4
  %sum.i = add i32 %a.i, %b.i
  store i32 %sum.i, i32 addrspace(3)* %var33, align 4
  br label %next.i

next.i:                                           ; preds = %add.i, %warp_loop_header_x.i4
  %more.not.i = icmp ult i32 %var37, 2
  br i1 %more.not.i, label %done.i, label %step.i

step.i:                                           ; preds = %next.i
  %half.i = lshr i32 %var37, 1
  store i8* %var21, i8** %var20, align 4
  store i32 %var25, i32* %var24, align 4
  store i32 %var29, i32* %var28, align 4
  store i32 addrspace(3)* %var33, i32 addrspace(3)** %var32, align 4
  store i32 %half.i, i32* %var36, align 4
  br label %warp_loop_footer_x.i

done.i:                                           ; preds = %next.i
  %first.i = icmp eq i32 %var25, 0
  br i1 %first.i, label %write.i, label %warp_loop_footer_x.i

write.i:                                          ; preds = %done.i
  %total.i = load i32, i32 addrspace(3)* %var33, align 4
  %place.i = shl i32 %var29, 2
  %var38 = insertelement <1 x i32> poison, i32 %total.i, i64 0
  %var39 = getelementptr i8, i8* %var21, i32 %place.i
  %var40 = bitcast i8* %var39 to <1 x i32>*
  store <1 x i32> %var38, <1 x i32>* %var40, align 4
  br label %warp_loop_footer_x.i

warp_loop_footer_x.i:                             ; preds = %write.i, %done.i, %step.i
  %returns_phi.i = phi i32 [ 1, %step.i ], [ -1, %write.i ], [ -1, %done.i ]
  %var41 = add nuw nsw i32 %phi.tid.in.group.x.i2, 1
  %warp.counter.add.i5 = add i32 %warp.counter.phi.x.i3, 1
  %exitcond.not.i6 = icmp eq i32 %var41, 8
  br i1 %exitcond.not.i6, label %state_done, label %warp_loop_header_x.i4

state_done:                                       ; preds = %warp_loop_footer_x.i, %warp_loop_header_x.i
  %next_state_phi = phi i32 [ 1, %warp_loop_header_x.i ], [ %returns_phi.i, %warp_loop_footer_x.i ]
  %var42 = icmp eq i32 %next_state_phi, -1
  br i1 %var42, label %exit, label %loop_header

exit:                                             ; preds = %loop_header, %state_done
  br label %thread_group_loop_footer

thread_group_loop_footer:                         ; preds = %exit
  %new_thread_group_index = add i32 %phi_thread_group_index, %active_vexlas
  %div_z_remainder = urem i32 %new_thread_group_index, %dispatch_xy
  %new_thread_group_x = urem i32 %div_z_remainder, %dispatch_size_x
  %new_thread_group_y = udiv i32 %div_z_remainder, %dispatch_size_x
  %new_thread_group_z = udiv i32 %new_thread_group_index, %dispatch_xy
  store i32 %new_thread_group_x, i32* getelementptr inbounds (%struct.qdx.Payload, %struct.qdx.Payload* @__PAYLOAD_DATA, i32 0, i32 4, i32 0), align 4
  store i32 %new_thread_group_y, i32* getelementptr inbounds (%struct.qdx.Payload, %struct.qdx.Payload* @__PAYLOAD_DATA, i32 0, i32 4, i32 1), align 4
  store i32 %new_thread_group_z, i32* getelementptr inbounds (%struct.qdx.Payload, %struct.qdx.Payload* @__PAYLOAD_DATA, i32 0, i32 4, i32 2), align 4
  br label %thread_group_loop_header

pass_exit:                                        ; preds = %thread_group_loop_header
  store i32 1, i32* getelementptr inbounds (%struct.qdx.Payload, %struct.qdx.Payload* @__PAYLOAD_DATA, i32 0, i32 5), align 4
  ret void
}

!dx.version = !{!0}
!dx.shaderModel = !{!1}
!dx.entryPoints = !{!2}
!hasBarriers = !{!8}
!spillFillWarpSize = !{!9}
!spillFillTotalSize = !{!10}
!numWarps = !{!11}

!0 = !{i32 1, i32 2}
!1 = !{!"cs", i32 6, i32 2}
!2 = !{void (i8*)* @main, !"main", null, !3, !6}
!3 = !{null, !4, null, null}
!4 = !{!5}
!5 = !{i32 0, i8* undef, !"", i32 0, i32 0, i32 1, i32 11, i1 false, i1 false, i1 false, null}
!6 = !{i32 0, i64 16, i32 4, !7}
!7 = !{i32 8, i32 1, i32 1}
!8 = !{i32 1}
!9 = !{i32 20}
!10 = !{i32 160}
!11 = !{i32 8}
!12 = !{i32 0}
!13 = !{}

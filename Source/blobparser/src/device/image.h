// The device-side inference image, as the accelerator's firmware reads it: a HostParsedInference, its
// MappedInference records, then the arrays that those refer to. Little-endian; every array starts at a
// multiple of 64 bytes. What a name doesn't explain belongs to the hardware.
#pragma once

#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <optional>

namespace nn {

static_assert(std::endian::native == std::endian::little);

// Barriers are 64-bit masks with a bit for each hardware barrier.
struct BarrierSet {
    uint64_t wait_mask_;
    uint64_t post_mask_;
    uint8_t group_; // 1-based number of the only byte of wait_mask_ that isn't 0; 0 if there's no such byte
    uint8_t mask_;  // that byte
    uint8_t reserved[6];
};
static_assert(sizeof(BarrierSet) == 24 && offsetof(BarrierSet, group_) == 0x10);

// Sets the wait mask with the two fields that follow from it.
void setWaitMask(BarrierSet &barriers, uint64_t mask);

struct BarrierSchedule {
    uint16_t start_after_;
    uint16_t clean_after_;
};

struct BarrierConfig {
    int16_t next_same_id_; // -1: none
    uint16_t producer_count_;
    uint16_t consumer_count_;
    uint8_t real_id_;
    uint8_t reserved;
};
static_assert(sizeof(BarrierConfig) == 8 && offsetof(BarrierConfig, real_id_) == 6);

struct BarrierMasks {
    uint64_t prod_mask;
    uint64_t cons_mask;
};

struct PlaneAttributes {
    uint32_t src_width;
    int32_t src_stride;
    uint32_t dst_width;
    int32_t dst_stride;
};

struct DMADescriptor {
    uint64_t link_address; // bits 0 to 39: the next descriptor; bit 63: watermark
    uint64_t cfg_link;
    uint64_t src;
    uint64_t dst;
    uint32_t length;  // of a plane
    uint32_t planes_; // bits 0 to 7: number of planes - 1; bits 8 to 31: task id
    int32_t src_plane_stride;
    int32_t dst_plane_stride;
    union {
        PlaneAttributes attr2d;
        BarrierMasks barriers1d;
    };
    BarrierMasks barriers; // of a 2D transfer
};
static_assert(sizeof(DMADescriptor) == 80 && offsetof(DMADescriptor, length) == 0x20 &&
              offsetof(DMADescriptor, src_plane_stride) == 0x28 && offsetof(DMADescriptor, attr2d) == 0x30 &&
              offsetof(DMADescriptor, barriers) == 0x40);

struct DMATask {
    DMADescriptor transaction_;
    BarrierSchedule barriers_;
    uint8_t reserved[44];
};
static_assert(sizeof(DMATask) == 128 && offsetof(DMATask, barriers_) == 0x50);

struct DPUInvariantRegisters {
    uint32_t se_sp_addr[4][2]; // storage elements, sparsity map
    uint32_t se_sp_size[3];
    uint32_t z_config;
    uint32_t kernel_pad_cfg;
    uint32_t weight_size_placeholder;
    uint32_t weight_num_placeholder;
    uint32_t weight_start;
    uint32_t tensor_size0;
    uint32_t tensor_size1;
    uint32_t tensor_start;
    uint32_t tensor_mode;
    uint32_t elop_sparsity_addr;
    uint32_t elop_se_addr;
    uint32_t elops_wload;
    uint32_t act_offset[4];
    uint32_t base_offset_a;
    uint32_t base_offset_b;
    uint32_t wt_offset;
    uint32_t odu_cfg;
    uint32_t odu_be_size;
    uint32_t odu_be_cnt;
    uint32_t se_size;
    uint32_t te_dim0;
    uint32_t te_dim1;
    uint32_t pt_base;
    uint32_t sp_base;
    uint32_t base_ptr_a;
    uint32_t base_ptr_b;
    uint32_t base_adr[4];
    uint32_t odu_cast[3];
    uint32_t mpe_cfg;
    uint32_t mpe_bus_data_sel;
    uint32_t elop_scale;
    uint32_t ppe_cfg;
    uint32_t ppe_bias;
    uint32_t ppe_scale;
    uint32_t ppe_scale_ctrl;
    uint32_t ppe_prelu;
    uint32_t vpu2p0_rsvd_1;
    uint32_t vpu2p0_rsvd_2;
    uint32_t ppe_scale_hclamp;
    uint32_t ppe_scale_lclamp;
    uint32_t vpu2p0_rsvd_3;
    uint32_t ppe_misc;
    uint32_t ppe_fp_bias;
    uint32_t pppe_fp_scale;
    uint32_t ppe_fp_prelu;
    uint32_t ppe_fp_cfg;
};
static_assert(sizeof(DPUInvariantRegisters) == 260 && offsetof(DPUInvariantRegisters, z_config) == 0x2C &&
              offsetof(DPUInvariantRegisters, weight_start) == 0x3C &&
              offsetof(DPUInvariantRegisters, tensor_start) == 0x48 &&
              offsetof(DPUInvariantRegisters, act_offset) == 0x5C &&
              offsetof(DPUInvariantRegisters, wt_offset) == 0x74 &&
              offsetof(DPUInvariantRegisters, te_dim0) == 0x88 &&
              offsetof(DPUInvariantRegisters, base_adr) == 0xA0 &&
              offsetof(DPUInvariantRegisters, mpe_cfg) == 0xBC &&
              offsetof(DPUInvariantRegisters, ppe_cfg) == 0xC8 &&
              offsetof(DPUInvariantRegisters, ppe_scale_hclamp) == 0xE4 &&
              offsetof(DPUInvariantRegisters, ppe_fp_cfg) == 0x100);

struct DPUInvariant {
    DPUInvariantRegisters registers_;
    uint32_t hwp_cmx_base_offset_;
    BarrierSet barriers_;
    BarrierSchedule barriers_sched;
    uint16_t variant_count_;
    uint8_t cluster_;
    uint8_t is_cont_conv_;
};
static_assert(sizeof(DPUInvariant) == 296 && offsetof(DPUInvariant, barriers_) == 0x108 &&
              offsetof(DPUInvariant, variant_count_) == 0x124);

namespace dpu_runtime {

struct DPUVariantRegisters {
    uint32_t workload_size0;
    uint32_t workload_size1;
    uint32_t workload_start0;
    uint32_t workload_start1;
    uint32_t workload_cfg;
    uint32_t te_end0;
    uint32_t te_end1;
    uint32_t te_beg0;
    uint32_t te_beg1;
    uint32_t weight_size;
    uint32_t weight_num;
};

struct DPUVariant {
    DPUVariantRegisters registers_;
    uint32_t invariant_; // address of the invariant's slot in the firmware's ring
    uint32_t invariant_index_;
    uint32_t weight_table_offset_;
    int32_t wload_id_; // negative: none
    uint8_t cluster_;
    uint8_t reserved[3];
};
static_assert(sizeof(DPUVariant) == 64 && offsetof(DPUVariant, invariant_) == 0x2C);

} // namespace dpu_runtime

struct ActKernelRange {
    uint8_t type;
    uint8_t reserved[3];
    uint32_t kernel_entry;
    uint32_t text_window_base;
    uint32_t code_size;
    uint32_t data_sec_size;
    uint32_t kernel_invo_count;
};
static_assert(sizeof(ActKernelRange) == 24 && offsetof(ActKernelRange, text_window_base) == 8);

struct ActKernelInvocation {
    uint32_t range_; // address of the kernel range's slot in the firmware's ring
    uint32_t kernel_args;
    uint32_t data_window_base;
    uint32_t perf_packet_out;
    BarrierSet barriers_;
    BarrierSchedule barriers_sched;
    uint32_t invo_index;
    uint32_t invo_tile;
    uint32_t kernel_range_index;
};
static_assert(sizeof(ActKernelInvocation) == 56 && offsetof(ActKernelInvocation, barriers_) == 0x10 &&
              offsetof(ActKernelInvocation, invo_index) == 0x2C);

struct ActRuntimeConfig {
    uint32_t runtime_entry;
    uint32_t act_rt_window_base;
    uint32_t stack_frames[4];
    uint32_t stack_size;
    uint32_t code_window_buffer_size;
    uint32_t perf_metrics_mask;
    uint32_t runtime_version;
    uint8_t use_schedule_embedded_rt;
    uint8_t dpu_perf_mode;
    uint8_t reserved[2];
};
static_assert(sizeof(ActRuntimeConfig) == 44 && offsetof(ActRuntimeConfig, stack_size) == 0x18);

struct ResourceRequirements {
    uint32_t nn_slice_length_;
    uint32_t ddr_scratch_length_;
    uint16_t reserved0;
    uint8_t nn_slice_count_;
    uint8_t nn_barriers_;
    uint32_t reserved1; // never written
};
static_assert(sizeof(ResourceRequirements) == 16 && offsetof(ResourceRequirements, nn_slice_count_) == 10);

struct PerformanceMetrics {
    uint32_t freq_base;
    uint32_t freq_step;
    uint32_t bw_base;
    uint32_t bw_step;
    uint64_t ticks[5][5];
    float scalability[5][5];
    float activity_factor;
};
static_assert(sizeof(PerformanceMetrics) == 320 && offsetof(PerformanceMetrics, scalability) == 0xD8 &&
              offsetof(PerformanceMetrics, activity_factor) == 0x13C);

struct HostParsedInference {
    ResourceRequirements resources;
    PerformanceMetrics metrics;
    uint64_t mapped_inference_address;
    uint64_t mapped_inference_count;
};
static_assert(sizeof(HostParsedInference) == 352 &&
              offsetof(HostParsedInference, mapped_inference_address) == 0x150);

struct ArrayReference {
    uint64_t address;
    uint64_t count;
};

struct MappedInference {
    uint32_t mapped_inference_version;
    uint32_t reserved0;
    ArrayReference dmaTasks_[2]; // one for each DMA engine
    ArrayReference invariants;
    ArrayReference variants;
    ArrayReference barrier_configs;
    ArrayReference actKRanges;
    ArrayReference act_kernel_invocations;
    uint8_t feederDescriptors_[776]; // the device's own, like the next field
    uint32_t leading_dma_tasks[2];
    ActRuntimeConfig vqxRtConfigs_;
    uint8_t reserved1[12];
};
static_assert(sizeof(MappedInference) == 960 && offsetof(MappedInference, invariants) == 0x28 &&
              offsetof(MappedInference, barrier_configs) == 0x48 &&
              offsetof(MappedInference, leading_dma_tasks) == 0x380 &&
              offsetof(MappedInference, vqxRtConfigs_) == 0x388);

constexpr uint32_t mappedInferenceVersion = 0x60000;
constexpr uint64_t firstMappedInference = 384;

// Where the arrays follow each other: their number is the index into ArrayLayout::offsets.
enum ArrayKind {
    invariantArray,
    variantArray,
    rangeArray,
    invocationArray,
    dmaArray0,
    dmaArray1,
    barrierArray
};
constexpr size_t arrayKinds = 7;

struct ArrayLayout {
    std::array<uint64_t, arrayKinds> offsets; // from the start of the image
    uint64_t end;                             // where the next MappedInference's arrays may start
};

using ArrayCounts = std::array<uint64_t, arrayKinds>;

ArrayReference &arrayReference(MappedInference &mapped, size_t kind);
ArrayCounts arrayCounts(const MappedInference &mapped);

// Lays out the arrays of one MappedInference from `start` on. Nothing is returned if they would go beyond
// `limit`.
std::optional<ArrayLayout> layOutArrays(const ArrayCounts &counts, uint64_t start,
                                        uint64_t limit = 1ull << 62);

} // namespace nn

// A compiled network: the records that images are copied from, and what gives them their addresses.
#pragma once

#include "device/dpu.h"
#include "device/image.h"
#include "format/barrier_lists.h"
#include "format/blob.h"
#include "format/data_reference.h"
#include "network/sections.h"
#include "support/cache_aligned.h"
#include "support/reference_counted.h"

#include <vector>

namespace bp::schema {
struct ActKernelInvocationSpec;
struct ActKernelTask;
struct ActRuntimeSpec;
struct BarrierReference;
struct DMATaskSpec;
struct DPUTask;
struct GraphHeader;
struct PerformanceMetricsSpec;
struct Resources;
struct Task;
} // namespace bp::schema

namespace nn {

constexpr uint32_t greatestBarrier = 0x7FFF;

struct DmaTaskInfo {
    RelativeAddress source;
    RelativeAddress destination;
    BarrierSet barriers = {};
    BarrierLists barrier_lists;
};

struct InvocationInfo {
    RelativeAddress data_window;
    RelativeAddress arguments;
    RelativeAddress perf_packet;
    uint32_t tile = 0;
    BarrierLists barrier_lists;
    // The invocation's own tensors, with BP_FLAG_DEFERRED_USER_BUFFERS only.
    std::vector<RelativeAddress> inputs;
    std::vector<RelativeAddress> outputs;
};

struct QzCoreNetwork : qzcore::helper::ReferenceCounted, memory::helper::base {
    // Reads the whole blob; throws bp::exception if it can't be run.
    QzCoreNetwork(const bp::verified_blob_t &blob, uint64_t flags);

    // How often an image holds the network: one slice runs it on each of the two.
    uint32_t copies() const;
    ArrayCounts arrayCounts() const;
    uint64_t imageSize() const;

    const uint64_t flags_;
    const uint64_t blob_size_; // lists that tasks share must not add up to more entries

    // Bytes that transfers may touch of each tensor.
    std::vector<uint64_t> inputs_;
    std::vector<uint64_t> outputs_;
    std::vector<uint64_t> profiling_outputs_;
    std::vector<uint64_t> profiling_offsets_; // in the profiling buffer
    std::vector<bp::section_t> binary_data_;
    std::vector<bp::section_t> kernel_data_;

    ResourceRequirements resources_ = {};
    PerformanceMetrics perf_metrics_ = {};
    ActRuntimeConfig act_runtime_ = {};
    RelativeAddress stack_frames_[4];
    RelativeAddress runtime_kernel_;

    // Each list of infos goes with the list of records before it.
    std::vector<DMATask, memory::cache_aligned_allocator<DMATask>> dma_tasks_[2]; // for each engine
    std::vector<DmaTaskInfo> dma_infos_[2];
    std::vector<DPUInvariant> invariants_;
    std::vector<DpuTaskInfo> invariant_infos_;
    std::vector<dpu_runtime::DPUVariant> variants_;
    std::vector<ActKernelRange> kernel_ranges_;
    std::vector<RelativeAddress> kernel_texts_;
    std::vector<ActKernelInvocation> invocations_;
    std::vector<InvocationInfo> invocation_infos_;
    std::vector<BarrierConfig> barrier_configs_;

private:
    void parseHeader(const bp::schema::GraphHeader &header);
    void parseResources(const bp::schema::Resources &resources);
    void parsePerformanceMetrics(const bp::schema::PerformanceMetricsSpec *metrics,
                                 const bp::schema::Resources *resources);

    void prepareBinaryData();
    void prepareKernelData();
    void parseActRuntime(const bp::schema::ActRuntimeSpec &runtime);

    void parseTasks();
    void reserveTasks();
    void parseDmaTask(const bp::schema::Task &task, const bp::schema::DMATaskSpec &spec);
    void parseDpuTask(const bp::schema::Task &task, const bp::schema::DPUTask &spec);
    void parseActKernelTask(const bp::schema::ActKernelTask &spec);
    void startKernelRange(const bp::schema::ActKernelTask &spec);
    void parseInvocation(const bp::schema::ActKernelInvocationSpec &spec);

    BarrierLists takeBarrierLists(const bp::schema::BarrierReference *reference);
    void parseBarrierConfigs();
    void resolveBarrierDependencies();
    void linkBarriers();

    const bp::schema::GraphFile &root_;
    uint64_t barrier_numbers_ = 0; // in all lists so far
    uint64_t kernel_tensors_ = 0;  // of all invocations so far
    bool dynamic_barriers_ = false;
    bool newer_blob_ = false;              // the post-processing tables changed their meaning after 3.34.1
    const void *last_invariant_ = nullptr; // tables of the task before
    const void *last_kernel_ = nullptr;
};

} // namespace nn

// Writes the image of a network: its records with all addresses in them.
#pragma once

#include "mapping/patch_table.h"
#include "network/network.h"

#include <utility>
#include <vector>

namespace nn {

// The buffers of one build. There is a window for each section and each tensor.
struct LocationBases {
    std::vector<Window> constants;
    std::vector<Window> kernel_data;
    std::vector<Window> inputs;
    std::vector<Window> outputs;
    std::vector<Window> profiling;
    Window scratch;
};

// What a reference stands for: an address, with the bytes of its buffer before and after it.
struct Place {
    uint64_t address = 0;
    uint64_t before = 0;
    uint64_t after = 0;
};

class QzCoreInferenceMapper : public qzcore::helper::ReferenceCounted, public memory::helper::base {
public:
    explicit QzCoreInferenceMapper(qzcore::helper::Reference<const QzCoreNetwork> network)
        : network_(std::move(network)) {}

    // The image must be aligned to 64 bytes and have the network's image size. Its arrays are linked by host
    // addresses until placeArrays. After a failure the image is complete as far as it could be. No build
    // depends on the ones before.
    __bp_result_t mapInference(LocationBases bases, bp::JRP::relocations_t &relocations, uint8_t *image);

    // Gives the arrays of the image that was mapped last their device addresses.
    void placeArrays(uint8_t *image, uint64_t deviceAddress);

private:
    // One of the copies of the network in the image.
    struct Copy {
        uint32_t number;
        uint32_t tileMask;
        uint32_t tiles[2]; // the tile that stands for each of the network's
        uint8_t *arrays[arrayKinds];

        template <typename Record>
        Record *array(size_t kind) const {
            return reinterpret_cast<Record *>(arrays[kind]);
        }
    };

    template <typename Visit>
    void forEachArrayAddress(uint8_t *image, Visit visit);

    void layOutCopies(uint8_t *image);
    Copy startCopy(uint8_t *image, uint32_t number);
    void mapRuntime(const Copy &copy, ActRuntimeConfig &runtime);
    void mapKernelRanges(const Copy &copy);
    void mapActKernelInvocations(const Copy &copy);
    void recordKernelTensors(const Copy &copy, const InvocationInfo &info);
    void mapDmaTasks(const Copy &copy);
    // Returns the name of the end whose buffer the transfer would leave, or null.
    const char *relocateDmaTask(const Copy &copy, const DmaTaskInfo &info, DMADescriptor &descriptor);

    void mapDpuTasks(const Copy &copy);
    void relocateDpuInvariant(const Copy &copy, const DpuTaskInfo &info, DPUInvariantRegisters &registers);
    void relocateInput(const Copy &copy, const DpuTaskInfo &info, DPUInvariantRegisters &registers);
    void relocateOutput(const Copy &copy, const RelativeAddress &output, DPUInvariantRegisters &registers);
    void relocateWeights(const Copy &copy, const DpuTaskInfo &info, DPUInvariantRegisters &registers);
    void relocateOperands(const Copy &copy, const DpuTaskInfo &info, DPUInvariantRegisters &registers);
    void relocateDpuVariant(const Copy &copy, dpu_runtime::DPUVariant &variant);

    // Fails if the network has no such section, tensor or tile.
    Place resolveRelativeAddress(const Copy &copy, const RelativeAddress &reference, uint32_t offset) const;
    // Writes the address that the reference stands for and records the place.
    void write(const Copy &copy, const RelativeAddress &reference, uint32_t &field);
    // Moves the part of a window's address below its alignment to the entry.
    void alignWindow(uint32_t &window, uint32_t &entry);
    void mapBarriers(const Copy &copy, BarrierSet &barriers) const;
    bool hasFlag(uint64_t flag) const { return network_->flags_ & flag; }

    const qzcore::helper::Reference<const QzCoreNetwork> network_;

    // The current build.
    LocationBases bases_;
    bp::JRP::relocations_t *relocations_ = nullptr;
    __bp_result_t result_ = BP_RESULT_SUCCESS;
    std::vector<ArrayLayout> layouts_; // of each copy
    uint64_t kernel_tensors_ = 0;      // places recorded in the kernel data for the current copy
};

} // namespace nn

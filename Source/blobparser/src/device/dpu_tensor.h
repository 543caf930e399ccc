// What the steps of the register programming share: readings of the blob's tensors, and the steps that have a
// file of their own.
#pragma once

#include "device/dpu.h"
#include "graph_file_generated.h"
#include "support/result.h"

namespace nn {

using bp::schema::DPUInvariantSpec;
using bp::schema::DPUVariantSpec;
using bp::schema::DType;
using bp::schema::TensorReference;

inline const TensorReference &required(const TensorReference *tensor) {
    if (!tensor)
        bp::fail_unsupported();
    return *tensor;
}

// Dimensions of four: batch, channels, lines, columns.
inline uint32_t dimension(const TensorReference *tensor, uint32_t number) {
    const auto *dimensions = required(tensor).dimensions();
    if (!dimensions || number >= dimensions->size())
        bp::fail_unsupported();
    return dimensions->Get(number);
}
inline uint32_t channels(const TensorReference *tensor) {
    return dimension(tensor, 1);
}
inline uint32_t lines(const TensorReference *tensor) {
    return dimension(tensor, 2);
}
inline uint32_t columns(const TensorReference *tensor) {
    return dimension(tensor, 3);
}

// A dense tensor has no sparsity map.
inline bool isDense(const TensorReference *tensor) {
    return !tensor || !tensor->data() || tensor->data()->sparsity_index() == notSet;
}

template <typename T>
T firstOr(const flatbuffers::Vector<T> *values, T otherwise) {
    return values && values->size() ? values->Get(0) : otherwise;
}

inline uint8_t zeroPoint(const TensorReference *tensor) {
    return tensor ? firstOr<uint8_t>(tensor->quant_zero(), 0) : 0;
}

// The lines that each tile holds of a tensor that is split over the slices.
uint32_t tileHeight(uint32_t wholeLines, uint32_t partLines, uint32_t slices);

// How the output's elements are grouped, for the invariant's and the variant's register.
struct OutputGrid {
    uint32_t odu;
    uint32_t workload;
};
OutputGrid outputGrid(const DPUInvariantSpec &spec);

// The settings that only one class of operations needs.
void setupOperation(const DpuTask &task, OperationClass operation, DPUInvariantRegisters &registers);

// Post-processing: how results are scaled, rectified and clamped before they are written.
void Setup_PPE(const DpuTask &task, OperationClass operation, bool newerBlob,
              DPUInvariantRegisters &registers);

} // namespace nn

// The network's constants and kernel data, and the runtime of its activation kernels.
#include "network/network.h"

#include "graph_file_generated.h"
#include "support/result.h"

#include <algorithm>
#include <limits>

namespace nn {
namespace {

using bp::schema::DType;

// Elements narrower than a byte take one each.
uint32_t bytesOfElement(DType type) {
    // A type beyond the table gets 0, like entry 0. prepareBinaryData() then skips its overflow
    // check and records a section of size 0.
    constexpr uint8_t bytes[] = {0, 8, 4, 2, 1, 8, 4, 2, 1, 8, 4, 2, 1, 1, 1, 1, 1, 1, 1, 2, 1};
    const auto index = static_cast<uint8_t>(type);
    return index < std::size(bytes) ? bytes[index] : 0;
}

// Each code sets the bit of its own number: codes 0 and 3 give 0b1001. Codes above `greatest` are
// dropped without an error, repeats change nothing and a null list gives 0. `greatest` must stay
// below 32, or the shift is undefined.
uint32_t bitsOf(const flatbuffers::Vector<uint8_t> *codes, uint32_t greatest) {
    uint32_t bits = 0;
    if (codes)
        for (const uint8_t code : *codes)
            if (code <= greatest)
                bits |= 1u << code;
    return bits;
}

// Without a configuration both flags are set, but no codes. The flags are bits 28 and 27, above
// the greatest code of 26, so they can't collide. The two lists share the low bits: a code up to
// 12 gives the same bit from either.
uint32_t buildPerfMask(const bp::schema::PerfConfig *config) {
    constexpr uint32_t firstFlag = 0x10000000;
    constexpr uint32_t secondFlag = 0x8000000;
    if (!config)
        return firstFlag | secondFlag;
    return (config->first_flag() ? firstFlag : 0) | (config->second_flag() ? secondFlag : 0) |
           bitsOf(config->first_codes(), 12) | bitsOf(config->second_codes(), 26);
}

} // namespace

void QzCoreNetwork::prepareBinaryData() {
    if (!root_.binary_data())
        return;
    binary_data_.reserve(root_.binary_data()->size());
    for (const auto *section : *root_.binary_data()) {
        const auto *data = section->data();
        if (!data)
            bp::fail_internal();
        const uint32_t width = bytesOfElement(section->underlying_type());
        // A width of 8 lets lengths up to 2^61 - 1 pass; with 2^61 the product below would wrap to
        // 0.
        if (width && section->length() > std::numeric_limits<uint64_t>::max() / width)
            bp::fail_format();
        // The data is counted in elements of 8 bytes, so 3 of them are 24 stored bytes. The last
        // value comes from the length and type instead and may differ from that.
        binary_data_.push_back({data->Data(), uint64_t{data->size()} * 8, section->length() * width});
    }
}

void QzCoreNetwork::prepareKernelData() {
    if (!root_.kernel_data())
        return;
    uint64_t total = 0;
    kernel_data_.reserve(root_.kernel_data()->size());
    for (const auto *section : *root_.kernel_data()) {
        const auto *data = section->data();
        if (!data)
            bp::fail_internal();
        const auto size = static_cast<uint32_t>(section->length());
        // A kernel section may take fewer bytes than are stored for it, but not more, unlike a
        // constant.
        if (size > data->size())
            bp::fail_format();
        kernel_data_.push_back({data->Data(), data->size(), size});
        total += size;
    }
    // Sections can share their data, but their copy must not outgrow the blob.
    if ((flags_ & BP_FLAG_COPY_KERNEL_DATA) && total > blob_size_)
        bp::fail_format();
}

void QzCoreNetwork::parseActRuntime(const bp::schema::ActRuntimeSpec &runtime) {
    const auto *stacks = runtime.stacks();
    // Two stacks are needed for each slice, and at least one even with no slices, because the
    // first is read below.
    if (!stacks || stacks->size() == 0 || stacks->size() < 2u * resources_.nn_slice_count_)
        bp::fail_format();
    act_runtime_.stack_size = stacks->Get(0)->referenced_data_size();
    // The device has room for four.
    for (uint32_t i = 0; i < std::min<size_t>(stacks->size(), std::size(stack_frames_)); i++)
        if (!readKernelRelativeAddress(*stacks->Get(i), stack_frames_[i]))
            bp::fail_format();

    // The text of a kernel in the blob takes precedence over this reference. If there is neither,
    // the code window is simply left unset.
    const bp::schema::KernelDataReference *code = runtime.runtime_code();
    if (const auto *kernel = runtime.kernel()) {
        constexpr uint32_t runtimeWindow = 0x1C000000;
        act_runtime_.use_schedule_embedded_rt = 1;
        act_runtime_.runtime_entry = kernel->kernel_entry() + runtimeWindow;
        // Version 2.5 becomes 0x20005.
        act_runtime_.runtime_version = uint32_t{kernel->version_major()} << 16 | kernel->version_minor();
        code = kernel->kernel_text();
        if (!code)
            bp::fail_format();
    } else if (code && code->referenced_data_size() == 0) {
        bp::fail_format();
    }
    if (code) {
        if (!readKernelRelativeAddress(*code, runtime_kernel_))
            bp::fail_format();
        act_runtime_.code_window_buffer_size = code->referenced_data_size();
    }
    act_runtime_.perf_metrics_mask = buildPerfMask(runtime.perf_config());
}

} // namespace nn

/*
 * Works out where constants and kernel sections go in a buffer, and copies them there. Constants
 * are packed in their order. For kernel data, a pass over the runtime and the tasks first notes in
 * one record per section what refers to it and which alignment that needs; the sections are then
 * placed by these records. Sizes grow under a common limit of 2^31, which keeps the offsets within
 * 32 bits. Copying expects the offsets in the order of the sections.
 */
#include "network/sections.h"

#include "format/task_walk.h"
#include "support/numbers.h"
#include "support/result.h"

#include <algorithm>
#include <cstring>

namespace bp {
namespace {

using schema::KernelDataReference;

// Offsets in the buffers have 32 bits, some of them signed.
constexpr uint64_t greatest_buffer = 1ull << 31;

// Comparing with the room left avoids an overflow of the sum. It needs a `size` within the limit,
// which holds when it starts at 0 and grows only here.
void grow(uint64_t &size, uint64_t bytes) {
    if (bytes > greatest_buffer - size)
        fail_format();
    size += bytes;
}

void mark(std::span<kernel_record_t> records, const KernelDataReference *reference, KernelDataType type,
          uint32_t alignment = 1) {
    if (!reference || reference->locale() != schema::MemoryLocation::GFEmbeddedKernel)
        return;
    // For these references `locale_offset` is the index of a section, not a position in bytes.
    if (reference->locale_offset() >= records.size())
        fail_format();
    kernel_record_t &record = records[reference->locale_offset()];
    record.types |= 1u << static_cast<uint32_t>(type);
    // The types add up, but the first reference that asks for an alignment settles it together
    // with its offset; later ones change neither.
    if (alignment > 1 && record.alignment == 1) {
        record.alignment = alignment;
        record.data_offset = reference->data_offset();
    }
}

constexpr uint32_t window_alignment = 1024;

void mark_runtime(std::span<kernel_record_t> records, const schema::ActRuntimeSpec &runtime) {
    if (runtime.kernel())
        mark(records, runtime.kernel()->kernel_text(), KernelDataType::kernel_text, window_alignment);
    if (runtime.stacks())
        for (const KernelDataReference *stack : *runtime.stacks())
            mark(records, stack, KernelDataType::vexla_stacks);
}

void mark_task(std::span<kernel_record_t> records, const schema::ActKernelTask &task) {
    if (task.kernel()) {
        mark(records, task.kernel()->kernel_text(), KernelDataType::kernel_text, window_alignment);
        mark(records, task.kernel()->global_args(), KernelDataType::global_args);
    }
    if (!task.invocations())
        return;
    for (const schema::ActKernelInvocationSpec *invocation : *task.invocations()) {
        mark(records, invocation->data_window(), KernelDataType::data_section, window_alignment);
        mark(records, invocation->kernel_args(), KernelDataType::invocation_args);
        mark(records, invocation->perf_packet_out(), KernelDataType::perf_payload);
    }
}

// The runtime is marked before the tasks, so its alignment prevails in a section that both use.
void mark_all(std::span<kernel_record_t> records, const schema::GraphFile &root) {
    if (root.header() && root.header()->act_kernel_runtime())
        mark_runtime(records, *root.header()->act_kernel_runtime());
    nn::forEachTask(root, [=](const schema::Task &task) {
        if (const schema::ActKernelTask *kernel = task.task_as_act_kernel())
            mark_task(records, *kernel);
    });
}

} // namespace

section_layout_t lay_out_constants(std::span<const section_t> sections) {
    section_layout_t layout;
    layout.offsets.reserve(sections.size());
    for (const section_t &section : sections) {
        layout.offsets.push_back(layout.size);
        grow(layout.size, section.size);
        // A section of 100 bytes moves the next one by 128. Its own size has passed the limit
        // first, so align64() gets at most 2^31.
        grow(layout.size, align64(section.size) - section.size);
    }
    return layout;
}

kernel_layout_t lay_out_kernel_data(const schema::GraphFile &root, std::span<const section_t> sections) {
    kernel_layout_t layout;
    layout.records.resize(sections.size());
    mark_all(layout.records, root);
    layout.offsets.reserve(sections.size());
    for (size_t i = 0; i < sections.size(); i++) {
        // It's the place at `data_offset` that gets aligned, not the start: at size 96 with offset
        // 32 and alignment 1024, 896 bytes are added. The section starts at 992 and that place
        // lies at 1024.
        const auto &[alignment, data_offset, types] = layout.records[i];
        // A position that is aligned already moves by a whole step: callers' offsets rely on it.
        if (alignment > 1)
            grow(layout.size, alignment - (layout.size + data_offset) % alignment);
        layout.offsets.push_back(layout.size);
        grow(layout.size, sections[i].size);
        // Adds 1 to 32 bytes, never 0: a size of 64 with offset 0 gets another 32. An offset
        // beyond the size wraps the subtraction, but the remainder stays right because 32 divides
        // 2^64.
        grow(layout.size, 32 - (sections[i].size - data_offset) % 32);
    }
    return layout;
}

void copy_sections(std::span<const section_t> sections, std::span<const uint32_t> offsets, uint8_t *target) {
    for (size_t i = 0; i < sections.size(); i++) {
        const section_t &section = sections[i];
        // Stored bytes beyond the section's size are left out, and whatever isn't stored is filled
        // with zeros below.
        const uint64_t stored = std::min(section.stored, section.size);
        if (stored)
            std::memcpy(target + offsets[i], section.data, stored);
        std::memset(target + offsets[i] + stored, 0, section.size - stored);
    }
}

} // namespace bp

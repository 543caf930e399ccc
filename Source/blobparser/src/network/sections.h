// Constants and kernel data: where their bytes lie in the blob, and where they go in the caller's buffers.
#pragma once

#include "tensorblob.h"

#include <span>
#include <vector>

namespace bp {

namespace schema {
struct GraphFile;
}

struct section_t {
    const uint8_t *data = nullptr;
    uint64_t stored = 0; // bytes at `data`
    uint64_t size = 0;   // bytes the section takes; those that aren't stored are zeros
};

struct section_layout_t {
    std::vector<uint32_t> offsets;
    uint64_t size = 0;
};

// One section after the other, each at a multiple of 64.
section_layout_t lay_out_constants(std::span<const section_t> sections);

void copy_sections(std::span<const section_t> sections, std::span<const uint32_t> offsets, uint8_t *target);

// What refers to a kernel section.
enum class KernelDataType : uint32_t {
    unknown,
    kernel_text,
    vexla_stacks,
    global_args,
    data_section,
    invocation_args,
    perf_payload,
};

struct kernel_record_t {
    uint32_t alignment = 1;
    uint32_t data_offset = 0; // the place in the section that must be aligned
    uint32_t types = 0;       // a bit for each KernelDataType that refers to the section
};

struct kernel_layout_t : section_layout_t {
    std::vector<kernel_record_t> records;
};

// Aligns every kernel section as the references to it ask.
kernel_layout_t lay_out_kernel_data(const schema::GraphFile &root, std::span<const section_t> sections);

} // namespace bp

// Text files that show what is in the buffers, for people. Each replaces a file of its name. The result is
// BP_RESULT_ERROR_INVALID_ARGUMENT if nothing could be written or the buffer isn't what it should be.
#pragma once

#include "format/data_reference.h"
#include "network/sections.h"
#include "tensorblob.h"

#include <vector>

namespace bp {

// An image, with the buffers by which its addresses are explained.
struct image_dump_context_t {
    const uint8_t *image = nullptr;
    uint64_t size = 0;
    nn::Window constants;
    nn::Window scratch;
    std::vector<nn::Window> inputs;
    std::vector<nn::Window> outputs;
};

constexpr char default_image_dump[] = "dump.txt";

__bp_result_t dump_image(const char *file_name, const image_dump_context_t &context);

// The handles of a table's entries are host addresses of descriptors that begin with a buffer's address.
__bp_result_t dump_address_patch_buffer(const char *file_name, uint64_t size, const uint8_t *table);

__bp_result_t dump_kernel_data(const char *file_name, const kernel_layout_t &layout);

} // namespace bp

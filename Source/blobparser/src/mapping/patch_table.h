// The places of an image that hold addresses of buffers, and the table by which the caller patches them.
#pragma once

#include "format/data_reference.h"
#include "support/records.h"

#include <array>
#include <cstddef>
#include <span>
#include <vector>

namespace bp::JRP {

// What a place refers to, and by which rule it is patched. Lists 5 and 6 aren't in use.
enum relocation_list_t {
    list_constants = 1,
    list_inputs = 2,
    list_outputs = 3,
    list_scratch = 4,
    list_kernel_data = 7,
    list_weights = 8,
    list_cmx_sources = 9,
    list_cmx_destinations = 10,
    list_dpu_outputs = 11,
    list_first_operand = 12, // 12 to 17: the two operands of element-wise operations
    list_second_operand = 13,
    list_second_weight_start = 14,
    list_first_weight_start = 15,
    list_first_tensor_start = 16,
    list_second_tensor_start = 17,
    list_image = 18,
    list_kernel_inputs = 19, // 19 and 20: places in the kernel data, not in the image
    list_kernel_outputs = 20,
    relocation_list_count = 21,
};

struct relocation_t {
    int32_t dst_offset;
    uint32_t index; // of the section or tensor, or a set of tiles
    uint32_t src_offset;
    uint32_t size; // of the place
    uint64_t handle;
};

using AddressPatchEntry = bp_address_patch_entry_t;
static_assert(sizeof(AddressPatchEntry) == 64 && offsetof(AddressPatchEntry, op) == 0x28 &&
              offsetof(AddressPatchEntry, mask) == 0x30);

// How the caller computes what it writes; the dump of a table names all operations.
enum AddressPatchOp : uint32_t {
    patch_op_none = 0,        // the plain address
    patch_op_kernel_args = 5, // the plain address, at a place in the kernel data
    patch_op_min2 = 6,
    patch_op_minmax2 = 7,
};

// Low 32 bits of every place that is still to be patched, in images with BP_FLAG_PATCH_...
constexpr uint32_t patch_mark = 0xFEDCBAFF;

class relocations_t {
public:
    // Starts the record of a new image.
    void reset(const uint8_t *image, uint64_t flags, std::span<const uint32_t> constant_offsets,
               std::span<const uint32_t> kernel_offsets);

    // Records a field of the image that holds the address of what the reference names. The reference must
    // exist.
    template <typename Field>
    void record_reference(const nn::RelativeAddress &reference, const Field *field) {
        add_reference(reference, offset_of(field), sizeof(*field));
    }
    // The same with a list of the caller's choice.
    template <typename Field>
    void record(relocation_list_t list, const nn::RelativeAddress &source, const Field *field) {
        record_entry(list,
                     {offset_of(field), source.index, source.data_offset, sizeof(*field), source.handle});
    }
    // The place lies in a kernel section.
    void record_kernel_argument(relocation_list_t list, const nn::RelativeAddress &tensor, uint32_t section,
                                uint32_t offset);
    // The field holds the address of one of the image's own arrays.
    void record_image_address(const uint64_t *field, uint64_t array_offset) {
        record_entry(list_image,
                     {offset_of(field), 0, static_cast<uint32_t>(array_offset), sizeof(*field), 0});
    }

    // Writes the mark to all places in the image but those of its own arrays' addresses.
    void mark_places(uint8_t *image) const;

    uint64_t table_size() const;
    // The counts are those of the network's tensors: `inputs` and `outputs` of the record are that long.
    __bp_result_t fill_table(const buffer_info_t &info, uint64_t input_count, uint64_t output_count,
                             uint64_t size, uint8_t *table) const;

private:
    int32_t offset_of(const void *field) const { return static_cast<const uint8_t *>(field) - image_; }
    void add_reference(const nn::RelativeAddress &reference, int32_t dst_offset, uint32_t size);
    void record_entry(relocation_list_t list, const relocation_t &relocation);

    std::array<std::vector<relocation_t>, relocation_list_count> lists_;
    const uint8_t *image_ = nullptr;
    uint64_t flags_ = 0;
    std::span<const uint32_t> constant_offsets_;
    std::span<const uint32_t> kernel_offsets_;
};

} // namespace bp::JRP

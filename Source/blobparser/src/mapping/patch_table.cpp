/*
 * Keeps account of the places in an image that hold buffer addresses and later turns them into the
 * entries by which the caller patches them. After reset(), the recording methods sort places into
 * lists by what they refer to, and record_entry() decides whether a place is kept. mark_places()
 * and fill_table() then only read these lists. fill_table() walks the rules, which give a list its
 * handle, operation, mask and use of the index, so the table is ordered by rule and, within one,
 * by time of recording.
 */
#include "mapping/patch_table.h"

#include "device/cmx.h"
#include "device/image.h"

#include <bit>
#include <cstring>

namespace bp::JRP {
namespace {

using nn::Location;

// Selects a handle from the caller's buffer record. The plain input and output kinds look it up by
// the relocation's index; the first_ and second_ kinds ignore the index, because in their lists it
// is a set of tiles.
enum class handle_t {
    constants,
    scratch,
    inference,
    kernel_data,
    input,
    output,
    first_input,
    second_input,
    first_output
};

// How `index` enters the source offset as a set of tiles.
enum class tiles_t { none, single, any };

constexpr uint64_t all_bits = ~uint64_t{0};
// The low 40 bits of a place, where all_bits covers 64.
constexpr uint64_t address_bits = 0xFFFFFFFFFF;

// In the order of the table.
constexpr struct rule_t {
    relocation_list_t list;
    handle_t handle;
    AddressPatchOp op;
    uint8_t attr0;
    uint8_t attr1;
    uint64_t mask;
    tiles_t tiles;
} rules[] = {
    {list_weights, handle_t::constants, patch_op_none, 1, 0, all_bits, tiles_t::any},
    {list_cmx_sources, handle_t::first_input, patch_op_none, 1, 0, all_bits, tiles_t::any},
    {list_cmx_destinations, handle_t::first_output, patch_op_none, 1, 0, all_bits, tiles_t::any},
    {list_dpu_outputs, handle_t::first_output, patch_op_none, 1, 0, all_bits, tiles_t::single},
    {list_inputs, handle_t::input, patch_op_none, 0, 0, all_bits, tiles_t::none},
    {list_outputs, handle_t::output, patch_op_none, 0, 0, all_bits, tiles_t::none},
    {list_constants, handle_t::constants, patch_op_none, 1, 0, all_bits, tiles_t::none},
    {list_scratch, handle_t::scratch, patch_op_none, 1, 0, all_bits, tiles_t::none},
    {list_first_operand, handle_t::first_input, patch_op_none, 1, 0, address_bits, tiles_t::single},
    {list_second_operand, handle_t::second_input, patch_op_min2, 1, 0, address_bits, tiles_t::single},
    {list_second_weight_start, handle_t::second_input, patch_op_none, 1, 0, address_bits, tiles_t::single},
    {list_first_weight_start, handle_t::first_input, patch_op_minmax2, 1, 0, address_bits, tiles_t::single},
    {list_first_tensor_start, handle_t::first_input, patch_op_none, 1, 0, address_bits, tiles_t::single},
    {list_second_tensor_start, handle_t::second_input, patch_op_minmax2, 1, 0, address_bits, tiles_t::single},
    {list_image, handle_t::inference, patch_op_none, 1, 1, address_bits, tiles_t::none},
    {list_kernel_data, handle_t::kernel_data, patch_op_none, 1, 0, all_bits, tiles_t::none},
    {list_kernel_inputs, handle_t::input, patch_op_kernel_args, 1, 0, all_bits, tiles_t::none},
    {list_kernel_outputs, handle_t::output, patch_op_kernel_args, 1, 0, all_bits, tiles_t::none},
};

class handles_t {
public:
    // Without an array its count becomes 0, so that input() and output() return handle 0 for any
    // index instead of reading through a null pointer.
    handles_t(const buffer_info_t &info, uint64_t input_count, uint64_t output_count)
        : info_(info), input_count_(info.inputs ? input_count : 0),
          output_count_(info.outputs ? output_count : 0) {}

    uint64_t get(handle_t handle, uint32_t index) const {
        switch (handle) {
        case handle_t::constants:
            return info_.constants;
        case handle_t::scratch:
            return info_.scratch;
        case handle_t::inference:
            return info_.inference;
        case handle_t::kernel_data:
            return info_.kernel_data;
        case handle_t::input:
            return input(index);
        case handle_t::first_input:
            return input(0);
        case handle_t::second_input:
            // If the record has a single input, both operands get the same handle.
            return info_.inputs && info_.input_count > 1 ? info_.inputs[1] : input(0);
        case handle_t::output:
            return output(index);
        case handle_t::first_output:
            return output(0);
        }
        return 0;
    }

private:
    uint64_t input(uint32_t index) const { return index < input_count_ ? info_.inputs[index] : 0; }
    uint64_t output(uint32_t index) const { return index < output_count_ ? info_.outputs[index] : 0; }

    const buffer_info_t &info_;
    uint64_t input_count_;
    uint64_t output_count_;
};

// Codes of tile sets with several tiles; -1: there is none.
constexpr int8_t tile_codes[16] = {-1, -1, -1, 6, -1, -1, 5, 9, -1, 7, -1, 10, 4, 11, 8, 12};

// Returns false for a set that can't be encoded.
bool add_tiles(tiles_t rule, uint32_t tiles, uint32_t offset, uint64_t &result) {
    result = offset;
    // An empty set leaves the plain offset, whatever the rule.
    if (rule == tiles_t::none || tiles == 0)
        return true;
    if (std::has_single_bit(tiles)) {
        // One tile moves the offset by whole tiles: the set 0b0100 gives 2 * cmxTileSize + offset.
        result = std::countr_zero(tiles) * nn::cmxTileSize + offset;
        return true;
    }
    // Several tiles aren't an error under this rule; the plain offset from above stands.
    if (rule == tiles_t::single)
        return true;
    // Only sets within the low four tiles have a code, and not all of those: 0b0101 and 0b1010 are
    // refused, which makes fill_table() fail.
    if (tiles >= std::size(tile_codes) || tile_codes[tiles] < 0)
        return false;
    // The set 0b0011 has code 6 and gives 6 * cmxTileSize + offset. Codes begin at 4, so they
    // don't collide with the numbers 0 to 3 of single tiles.
    result = tile_codes[tiles] * nn::cmxTileSize + offset;
    return true;
}

} // namespace

// The image pointer and both spans are kept without copying what they point to, so that memory
// must stay in place while references are recorded.
void relocations_t::reset(const uint8_t *image, uint64_t flags, std::span<const uint32_t> constant_offsets,
                          std::span<const uint32_t> kernel_offsets) {
    for (auto &list : lists_)
        list.clear();
    // The image's own addresses are recorded last, after a dump that may have taken what memory was left.
    constexpr size_t most_copies = 2;
    lists_[list_image].reserve(1 + most_copies * nn::arrayKinds);
    image_ = image;
    flags_ = flags;
    constant_offsets_ = constant_offsets;
    kernel_offsets_ = kernel_offsets;
}

void relocations_t::record_entry(relocation_list_t list, const relocation_t &relocation) {
    // These two lists are exempt from the check below: record_image_address() passes handle 0, so
    // its places would otherwise be lost with deferred buffers.
    const bool needs_handle = list != list_kernel_data && list != list_image;
    // With deferred buffers, a place whose reference has no handle of its own gets no entry, and
    // mark_places() doesn't touch it either.
    if ((flags_ & BP_FLAG_DEFERRED_USER_BUFFERS) && needs_handle && relocation.handle == 0)
        return;
    lists_[list].push_back(relocation);
}

void relocations_t::add_reference(const nn::RelativeAddress &reference, int32_t dst_offset, uint32_t size) {
    const auto [location, index, data_offset, sparsity_offset, se_offset, handle] = reference;
    switch (location) {
    case Location::constants:
        // The reference counts from the start of its section, the entry from the start of all
        // constants, so the section's offset is added. The index must be that of an existing
        // section.
        return record_entry(list_constants,
                            {dst_offset, index, constant_offsets_[index] + data_offset, size, handle});
    case Location::kernelData:
    case Location::kernelBuffer:
        // With direct kernel data nothing is recorded here, so the table has no entry for the
        // field.
        if (!(flags_ & BP_FLAG_DIRECT_KERNEL_DATA)) {
            // The result is used unchecked, which is why the reference must exist.
            const nn::KernelPlace place = *nn::kernelPlaceOf(reference);
            record_entry(list_kernel_data,
                         {dst_offset, index,
                          static_cast<uint32_t>(kernel_offsets_[place.section] + place.offset), size,
                          handle});
        }
        return;
    case Location::input:
        return record_entry(list_inputs, {dst_offset, index, data_offset, size, handle});
    case Location::output:
        return record_entry(list_outputs, {dst_offset, index, data_offset, size, handle});
    case Location::scratch:
        return record_entry(list_scratch, {dst_offset, 0, data_offset, size, handle});
    case Location::cmx:
        // The rule of this list reads the index as a set of tiles. Zero, the empty set, keeps the
        // offset as it is.
        return record_entry(list_weights, {dst_offset, 0, data_offset, size, handle});
    default:
        return;
    }
}

void relocations_t::record_kernel_argument(relocation_list_t list, const nn::RelativeAddress &tensor,
                                           uint32_t section, uint32_t offset) {
    // The destination counts from the start of the kernel data, not of the image. The tensor's
    // index is kept to choose the handle in fill_table().
    record_entry(list, {static_cast<int32_t>(kernel_offsets_[section] + offset), tensor.index,
                        tensor.data_offset, 4, tensor.handle});
}

void relocations_t::mark_places(uint8_t *image) const {
    // A place of 4 bytes takes one mark and a place of 8 bytes takes both, so no recorded field
    // may be larger than 8 bytes.
    constexpr uint32_t marks[2] = {patch_mark, patch_mark};
    // The range ends before list_image and so also leaves out the two lists of kernel arguments
    // after it, whose offsets would hit wrong places in the image.
    for (int list = list_constants; list < list_image; list++)
        for (const relocation_t &relocation : lists_[list])
            std::memcpy(image + relocation.dst_offset, marks, relocation.size);
}

// Counts every list, while fill_table() writes only those that have a rule. A new list therefore
// needs a rule too, or the table ends in zeroed entries. Three places take 3 * 64 = 192 bytes.
uint64_t relocations_t::table_size() const {
    uint64_t count = 0;
    for (const auto &list : lists_)
        count += list.size();
    return count * sizeof(AddressPatchEntry);
}

__bp_result_t relocations_t::fill_table(const buffer_info_t &info, uint64_t input_count,
                                        uint64_t output_count, uint64_t size, uint8_t *table) const {
    if (size < table_size())
        return BP_RESULT_ERROR_INVALID_ARGUMENT;
    // A larger buffer is allowed; what lies behind the last entry stays zero.
    std::memset(table, 0, size);
    const handles_t handles(info, input_count, output_count);
    for (const rule_t &rule : rules) {
        for (const relocation_t &relocation : lists_[rule.list]) {
            AddressPatchEntry entry = {};
            // On failure the entries written so far remain in the table, so the caller can't use
            // it unless the result is success.
            if (!add_tiles(rule.tiles, relocation.index, relocation.src_offset, entry.src0_offset))
                return BP_RESULT_ERROR_INTERNAL;
            entry.dst_offset = relocation.dst_offset;
            // A handle recorded with the place takes precedence over the one from the caller's
            // record.
            entry.src0_handle =
                relocation.handle ? relocation.handle : handles.get(rule.handle, relocation.index);
            entry.op = rule.op;
            entry.attr0 = rule.attr0;
            entry.attr1 = rule.attr1;
            entry.mask = rule.mask;
            entry.size = relocation.size;
            // Copied as bytes because the caller's table need not be aligned for an entry.
            std::memcpy(table, &entry, sizeof(entry));
            table += sizeof(entry);
        }
    }
    return BP_RESULT_SUCCESS;
}

} // namespace bp::JRP

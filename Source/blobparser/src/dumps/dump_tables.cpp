// The dumps of a patch table and of the layout of the kernel data.
#include "dumps/dumps.h"
#include "dumps/text_file.h"
#include "mapping/patch_table.h"
#include "platform/memory.h"

#include <cinttypes>
#include <cstring>

namespace bp {
namespace {

// The op's number is the index, so the names must stay in numeric order. The bounds check comes
// first because a table can hold any number: 7 gives the last name, 8 and above give "Unknown".
const char *name_of_op(uint32_t op) {
    constexpr const char *names[] = {"NONE",
                                     "MAX",
                                     "MIN",
                                     "MINMAX_RELATIVE_OFFSET",
                                     "CONDITIONAL_MINMAX_RELATIVE_OFFSET",
                                     "KERNEL_DATA_INVOCATION_ARGS",
                                     "MIN2",
                                     "CONDITIONAL_MINMAX_RELATIVE_OFFSET2"};
    return op < std::size(names) ? names[op] : "Unknown";
}

// The file must be open, since print hands its stream on unchecked.
void print_entry(text_file_t &file, uint64_t number, const JRP::AddressPatchEntry &entry) {
    file.print("[%" PRIu64 "]\n", number);
    file.print("\t op type: %s\n", name_of_op(entry.op));
    file.print("\t dst.resource_offset: %" PRId64 " (0x%" PRIx64 ")\n", entry.dst_offset, entry.dst_offset);
    file.print("\t src0.desc_handle: 0x%" PRIx64, entry.src0_handle);
    // A handle can be anything that the caller chose.
    uint64_t address = 0;
    // The handle is read through platform::readMemory rather than dereferenced; for 0 or a failed
    // read the line goes without a buffer address.
    if (entry.src0_handle && platform::readMemory(entry.src0_handle, &address, sizeof(address)))
        file.print("(buffer address: 0x%" PRIx64 ")", address);
    // The leading line feed ends the handle's line, which was left open for the buffer address.
    file.print("\n\t src0.resource_offset: %" PRId64 " (0x%" PRIx64 ")\n",
               static_cast<int64_t>(entry.src0_offset), entry.src0_offset);
    // For these two ops the src1 fields aren't printed; a destination type stands in their place.
    if (entry.op == JRP::patch_op_none) {
        file.print("\t dst type: host parsed inference\n");
    } else if (entry.op == JRP::patch_op_kernel_args) {
        file.print("\t dst type: kernel data\n");
    } else {
        file.print("\t src1.desc_desc_handle: 0x%" PRIx64 "\n", entry.src1_handle);
        file.print("\t src1.resource_offset: %" PRId64 " (0x%" PRIx64 ")\n",
                   static_cast<int64_t>(entry.src1_offset), entry.src1_offset);
    }
    file.print("\t mask: 0x%" PRIx64 "\n", entry.mask);
    file.print("\t size: %u\n", entry.size);
}

} // namespace

__bp_result_t dump_address_patch_buffer(const char *file_name, uint64_t size, const uint8_t *table) {
    text_file_t file(file_name ? file_name : "dump_address_patch_buffer.txt");
    if (!file)
        return BP_RESULT_ERROR_INVALID_ARGUMENT;
    // The division drops trailing bytes that don't fill an entry; a size below one entry leaves an
    // empty file, which isn't an error.
    for (uint64_t i = 0; i < size / sizeof(JRP::AddressPatchEntry); i++) {
        JRP::AddressPatchEntry entry;
        // The table is plain bytes with no promised alignment, so each entry is copied out before
        // its fields are read.
        std::memcpy(&entry, table + i * sizeof(entry), sizeof(entry));
        print_entry(file, i, entry);
    }
    return file.close();
}

__bp_result_t dump_kernel_data(const char *file_name, const kernel_layout_t &layout) {
    text_file_t file(file_name);
    if (!file)
        return BP_RESULT_ERROR_INVALID_ARGUMENT;
    constexpr const char *type_names[] = {"unknown",      "kernel_text",     "vexla_stacks", "global_args",
                                          "data_section", "invocation_args", "perf_payload"};
    file.print(
        "locale index, kernel_data_type, data_offset, alignment, kernel_data_buffer_offset, aligned\n");
    for (size_t i = 0; i < layout.records.size(); i++) {
        const auto &[alignment, data_offset, types] = layout.records[i];
        file.print("%zu,", i);
        // Bit k of types selects type_names[k], and a record can have several: 34 (bits 1 and 5)
        // prints "kernel_text invocation_args ".
        for (size_t k = 0; k < std::size(type_names); k++)
            if (types >> k & 1)
                file.print("%s ", type_names[k]);
        file.print(",%u,%u,%u", data_offset, alignment, layout.offsets[i]);
        // Alignments 0 and 1 ask for nothing, and this branch also keeps 0 away from the modulo
        // below. Otherwise the sum counts: offset 1024 plus data_offset 64 with alignment 128
        // leaves 64, so "not aligned".
        if (alignment < 2)
            file.print(", no alignement required\n");
        else
            file.print(", %s to %u\n",
                       (layout.offsets[i] + data_offset) % alignment ? "not aligned" : "aligned", alignment);
    }
    file.print("Note: aligned = (kernel_data_buffer_offset + data_offset) %%1024\n");
    return file.close();
}

} // namespace bp

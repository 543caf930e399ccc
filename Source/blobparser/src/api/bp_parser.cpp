/*
 * Answers size, fill and dump requests for one blob in one of two modes. The constructor verifies
 * the blob and, with BP_FLAG_JRP, hands it to impl_, which can build inference images. Without
 * that flag it keeps the blob's section lists and their layouts, enough for scratch size,
 * constants and kernel data but not for images or patch tables. The other methods pick the mode by
 * testing impl_. A caller learns a size from buffer_size and then passes a target of at least that
 * size to fill_buffer.
 */
#include "api/bp_parser.h"

#include "dumps/dumps.h"
#include "graph_file_generated.h"
#include "support/numbers.h"
#include "support/result.h"

#include <cstring>

namespace bp {
namespace {

constexpr uint32_t jrp_blob_kind = 2;
constexpr uint32_t first_descs_only_kind = 3;

// The first entry of kind 1 decides and later ones are ignored. A missing header, resource table
// or list gives 0, and a size that isn't positive gives 0 without reaching to_integer.
uint64_t read_scratch_size(const schema::GraphFile &root) {
    const schema::Resources *const resources = root.header() ? root.header()->resources() : nullptr;
    if (!resources || !resources->memory_sizes())
        return 0;
    constexpr uint8_t scratch = 1;
    for (const schema::MemoryResource *memory : *resources->memory_sizes())
        if (memory->kind() == scratch)
            return memory->size() > 0 ? to_integer(memory->size()) : 0;
    return 0;
}

// The entries point into the flatbuffer and own nothing, so its memory has to stay in place while
// they are used.
template <typename Section>
std::vector<section_t> read_sections(const flatbuffers::Vector<flatbuffers::Offset<Section>> *list) {
    std::vector<section_t> sections;
    if (!list)
        return sections;
    sections.reserve(list->size());
    for (const Section *section : *list) {
        // A section without data keeps its default entry, so indexes still match the blob's list.
        // With data, the stored size is counted in bytes: 3 elements of 8 bytes give 24, whatever
        // length the section declares.
        section_t &entry = sections.emplace_back();
        if (const auto *data = section->data())
            entry = {data->Data(), uint64_t{data->size()} * sizeof(*data->begin()), section->length()};
    }
    return sections;
}

} // namespace

parser_t::parser_t(const blob_desc_t &desc, uint64_t flags) : flags_(flags) {
    const verified_blob_t blob = verify_blob(desc);
    if (!(flags & BP_FLAG_JRP)) {
        descs_ = tensor_descs_t(*blob.root, flags, desc.kind == first_descs_only_kind);
        read_generic(*blob.root);
        return;
    }
    // The check follows verify_blob, so a blob that fails verification reports that error first.
    // Without BP_FLAG_JRP the kind isn't restricted here.
    if (desc.kind != jrp_blob_kind)
        throw exception(BP_RESULT_ERROR_UNSUPPORTED_BLOB_KIND);
    impl_ = std::make_unique<JRP::bp_parser_impl>(blob, flags);
    descs_ = tensor_descs_t(*blob.root, flags, false);
}

void parser_t::read_generic(const schema::GraphFile &root) {
    scratch_size_ = read_scratch_size(root);
    if (flags_ & BP_FLAG_BINARY_DATA) {
        constant_sections_ = read_sections(root.binary_data());
        constants_ = lay_out_constants(constant_sections_);
    }
    if ((flags_ & BP_FLAG_KERNEL_DATA) && root.kernel_data() && root.kernel_data()->size()) {
        kernel_sections_ = read_sections(root.kernel_data());
        // A section that declares 100 bytes but stores 96 fails the whole parser. This runs before
        // the layout, so section.size can then be used as a length within the stored bytes.
        for (const section_t &section : kernel_sections_)
            if (section.size > section.stored)
                fail_format();
        kernel_data_ = lay_out_kernel_data(root, kernel_sections_);
    }
}

// A kind that isn't listed gives 0 rather than an error.
uint64_t parser_t::buffer_size(uint32_t kind) const {
    switch (kind) {
    case BP_BUFFER_SCRATCH:
        return impl_ ? impl_->scratch_size() : scratch_size_;
    case BP_BUFFER_INFERENCE_IO:
    case BP_BUFFER_INFERENCE:
    case BP_BUFFER_INFERENCE_UNCHECKED:
        return impl_ ? impl_->inference_size() : 0;
    case BP_BUFFER_CONSTANTS:
        return impl_ ? impl_->constants_size() : constants_.size;
    // The descriptions are read in both modes, so this total doesn't depend on impl_.
    case BP_BUFFER_PROFILING:
        return descs_.profiling_total();
    case BP_BUFFER_KERNEL_DATA:
        return impl_ ? impl_->kernel_data_size() : kernel_data_.size;
    case BP_BUFFER_PATCH_TABLE:
        return impl_ ? impl_->patch_table_size() : 0;
    default:
        return 0;
    }
}

__bp_result_t parser_t::fill_buffer(uint32_t kind, const void *info, uint64_t size, uint8_t *target) {
    const bool is_image = kind == BP_BUFFER_INFERENCE_IO || kind == BP_BUFFER_INFERENCE ||
                          kind == BP_BUFFER_INFERENCE_UNCHECKED;
    // Images have to start on a 64-byte boundary: 0x1040 passes, 0x1020 leaves 32 and is refused.
    // Other kinds take any target that isn't null.
    if (!target || (is_image && reinterpret_cast<uint64_t>(target) % 64))
        return BP_RESULT_ERROR_INVALID_ARGUMENT;
    // With BP_BUFFER_INFERENCE_IO, info points to a buffer_info_io_t instead, so this pointer must
    // not be read for that kind.
    const auto *const buffers = static_cast<const buffer_info_t *>(info);
    switch (kind) {
    case BP_BUFFER_INFERENCE_IO:
        if (!info || !impl_)
            return BP_RESULT_ERROR_INVALID_ARGUMENT;
        return impl_->build_inference_io(*static_cast<const buffer_info_io_t *>(info), size, target);
    case BP_BUFFER_CONSTANTS:
        return copy_constants(size, target);
    case BP_BUFFER_INFERENCE:
        return fill_inference(buffers, size, target);
    case BP_BUFFER_INFERENCE_UNCHECKED:
        // The result of the build is dropped, so success doesn't tell whether an image was
        // written.
        if (impl_)
            impl_->build_inference(buffers ? *buffers : buffer_info_t{}, size, target);
        return BP_RESULT_SUCCESS;
    case BP_BUFFER_KERNEL_DATA:
        return copy_kernel_data(size, target);
    case BP_BUFFER_PATCH_TABLE:
        // The table is made from the relocations of the last image built, so an image has to be
        // filled first.
        if (!info || !impl_)
            return BP_RESULT_ERROR_INVALID_ARGUMENT;
        return impl_->fill_patch_table(*buffers, size, target);
    default:
        return BP_RESULT_ERROR_INVALID_ARGUMENT;
    }
}

// A null info counts as all addresses being zero, which is accepted only if neither of the two
// direct flags is set.
__bp_result_t parser_t::fill_inference(const buffer_info_t *info, uint64_t size, uint8_t *target) {
    const buffer_info_t buffers = info ? *info : buffer_info_t{};
    // Addresses that won't be patched have to be known now.
    if (((flags_ & BP_FLAG_DIRECT_INFERENCE) && !buffers.inference) ||
        ((flags_ & BP_FLAG_DIRECT_KERNEL_DATA) && !buffers.kernel_data) || !impl_)
        return BP_RESULT_ERROR_INVALID_ARGUMENT;
    return impl_->build_inference(buffers, size, target);
}

__bp_result_t parser_t::copy_constants(uint64_t size, uint8_t *target) const {
    if (size < buffer_size(BP_BUFFER_CONSTANTS))
        return BP_RESULT_ERROR_INVALID_ARGUMENT;
    if (impl_)
        impl_->copy_constants(target);
    else
        copy_sections(constant_sections_, constants_.offsets, target);
    return BP_RESULT_SUCCESS;
}

__bp_result_t parser_t::copy_kernel_data(uint64_t size, uint8_t *target) const {
    if (size < buffer_size(BP_BUFFER_KERNEL_DATA))
        return BP_RESULT_ERROR_INVALID_ARGUMENT;
    if (impl_) {
        impl_->copy_kernel_data(target);
    } else {
        // Clears all of size, not just the layout's extent, so gaps between sections and any tail
        // read as zero. It has to come before the copy.
        std::memset(target, 0, size);
        copy_sections(kernel_sections_, kernel_data_.offsets, target);
    }
    return BP_RESULT_SUCCESS;
}

// Kernel data is dumped from the parser's own layout, and size and data are ignored. An image is
// dumped from the caller's bytes, so data is required.
__bp_result_t parser_t::dump_buffer(uint32_t kind, const char *file_name, uint64_t size,
                                    const void *data) const {
    if (kind == BP_BUFFER_KERNEL_DATA)
        return impl_ ? impl_->dump_kernel_data(file_name) : dump_kernel_data(file_name, kernel_data_);
    const bool is_image = kind == BP_BUFFER_INFERENCE || kind == BP_BUFFER_INFERENCE_UNCHECKED;
    if (!impl_ || !is_image || !data)
        return BP_RESULT_ERROR_INVALID_ARGUMENT;
    return impl_->dump_inference(file_name, size, static_cast<const uint8_t *>(data));
}

} // namespace bp

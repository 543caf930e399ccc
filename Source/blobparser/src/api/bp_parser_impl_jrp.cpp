/*
 * Builds inference images for one network and answers for its constants and kernel data. The
 * constructor reads the network and lays out both kinds of section. Each build turns the caller's
 * addresses into windows, an address with a size, and lets the mapper write the image while
 * relocations_ records what may need patching. fill_patch_table reads that record, so it has to
 * follow the build it describes. The two public builds share one path and differ in whether the
 * buffer is cleared and whether marking and dumping follow.
 */
#include "api/bp_parser_impl_jrp.h"

#include "dumps/dumps.h"
#include "support/result.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <utility>

namespace bp::JRP {
namespace {

using windows_t = std::vector<nn::Window>;

// With base 0x10000, a section at offset 0x40 gets the address 0x10040. There has to be an offset
// for each section.
windows_t section_windows(std::span<const section_t> sections, std::span<const uint32_t> offsets,
                          uint64_t base) {
    windows_t windows;
    windows.reserve(sections.size());
    for (size_t i = 0; i < sections.size(); i++)
        windows.push_back({base + offsets[i], sections[i].size});
    return windows;
}

// Null addresses give windows at 0 that keep their sizes. Otherwise the array has to hold an
// address for each size.
windows_t tensor_windows(std::span<const uint64_t> sizes, const uint64_t *addresses) {
    windows_t windows;
    windows.reserve(sizes.size());
    for (size_t i = 0; i < sizes.size(); i++)
        windows.push_back({addresses ? addresses[i] : 0, sizes[i]});
    return windows;
}

// A count above the number of sizes is cut down: 5 asked of 3 sizes gives 3.
std::span<const uint64_t> first(std::span<const uint64_t> sizes, uint32_t count) {
    return sizes.first(std::min<size_t>(count, sizes.size()));
}

// The caller gives one buffer for all profiling outputs.
windows_t profiling_windows(const nn::QzCoreNetwork &network, uint64_t base) {
    windows_t windows = tensor_windows(network.profiling_outputs_, nullptr);
    // Without a buffer the windows stay at 0, rather than holding bare offsets that look like
    // addresses. With base 0x4000, an output at offset 0x80 goes to 0x4080.
    if (base)
        for (size_t i = 0; i < windows.size(); i++)
            windows[i].address = base + network.profiling_offsets_[i];
    return windows;
}

} // namespace

// network_ is declared before the members that are made from it here, and initialization follows
// that order, so it must stay first.
bp_parser_impl::bp_parser_impl(const verified_blob_t &blob, uint64_t flags)
    : network_(network_t::create(blob, flags)), constants_(lay_out_constants(network_->binary_data_)),
      kernel_data_(lay_out_kernel_data(*blob.root, network_->kernel_data_)),
      kernel_sections_(network_->kernel_data_) {
    if (!(flags & BP_FLAG_COPY_KERNEL_DATA))
        return;
    uint64_t total = 0;
    for (const section_t &section : kernel_sections_)
        total += section.size;
    // Room for the whole total is taken up front. If the vector grew in the loop, its bytes would
    // move and the section pointers already set would dangle.
    kernel_data_copy_.reserve(total);
    for (section_t &section : kernel_sections_) {
        // The end before the insertion is where this section will begin: sections of 100 and 50
        // bytes start at 0 and 100.
        const uint8_t *const start = kernel_data_copy_.data() + kernel_data_copy_.size();
        kernel_data_copy_.insert(kernel_data_copy_.end(), section.data, section.data + section.size);
        section.data = start;
    }
}

void bp_parser_impl::copy_constants(uint8_t *target) const {
    copy_sections(network_->binary_data_, constants_.offsets, target);
}

void bp_parser_impl::copy_kernel_data(uint8_t *target) const {
    copy_sections(kernel_sections_, kernel_data_.offsets, target);
}

__bp_result_t bp_parser_impl::build_inference(const buffer_info_t &info, uint64_t size, uint8_t *image) {
    return build(info, size, image, false);
}

__bp_result_t bp_parser_impl::build_inference_io(const buffer_info_io_t &info, uint64_t size,
                                                 uint8_t *image) {
    // Fields that aren't copied, such as the tensor counts, stay zero. The build goes by the
    // network's own counts, and only the dump, which this path skips, reads those of info.
    buffer_info_t same = {};
    same.constants = info.constants;
    same.scratch = info.scratch;
    same.inference = info.inference;
    same.inputs = info.inputs;
    same.outputs = info.outputs;
    same.profiling = info.profiling;
    same.kernel_data = info.kernel_data;
    return build(same, size, image, true);
}

__bp_result_t bp_parser_impl::build(const buffer_info_t &info, uint64_t size, uint8_t *image, bool in_place) {
    // A buffer that is too small is refused before anything changes, so the relocations of the
    // previous image survive.
    if (size < inference_size())
        return BP_RESULT_ERROR_OUT_OF_MEMORY;
    if (!in_place)
        std::memset(image, 0, size);
    relocations_.reset(image, network_->flags_, constants_.offsets, kernel_data_.offsets);
    // The values are matched by position and the first five have the same type, so swapping two of
    // them would still compile.
    nn::LocationBases bases{
        section_windows(network_->binary_data_, constants_.offsets, info.constants),
        section_windows(kernel_sections_, kernel_data_.offsets, info.kernel_data),
        tensor_windows(network_->inputs_, info.inputs),
        tensor_windows(network_->outputs_, info.outputs),
        profiling_windows(*network_, info.profiling),
        {info.scratch, scratch_size()},
    };
    if (!mapper_)
        mapper_ = mapper_t::create(network_);
    __bp_result_t result = BP_RESULT_SUCCESS;
    // A bp::exception becomes the result instead of leaving, so the steps below also run after a
    // failed mapping and its code is returned at the end. Other exceptions pass through.
    try {
        result = mapper_->mapInference(std::move(bases), relocations_, image);
    } catch (const exception &failure) {
        result = failure.code;
    }
    if (!in_place) {
        if (network_->flags_ & (BP_FLAG_PATCH_ACTIVATIONS | BP_FLAG_PATCH_WEIGHTS))
            relocations_.mark_places(image);
        // The dump shows the arrays where they lie on the host, so it comes before they are placed.
        if (network_->flags_ & BP_FLAG_DUMP_INFERENCE)
            dump_built(info, size, image);
    }
    mapper_->placeArrays(image, info.inference);
    return result;
}

void bp_parser_impl::dump_built(const buffer_info_t &info, uint64_t size, const uint8_t *image) const {
    // Only a failed allocation is swallowed. Another exception would leave build before the arrays
    // are placed.
    try {
        dump_image(default_image_dump, dump_context(info, size, image));
    } catch (const std::bad_alloc &) {
        // The image doesn't depend on its dump.
    }
}

__bp_result_t bp_parser_impl::fill_patch_table(const buffer_info_t &info, uint64_t size,
                                               uint8_t *table) const {
    return relocations_.fill_table(info, network_->inputs_.size(), network_->outputs_.size(), size, table);
}

image_dump_context_t bp_parser_impl::dump_context(const buffer_info_t &info, uint64_t size,
                                                  const uint8_t *image) const {
    image_dump_context_t context;
    context.image = image;
    context.size = size;
    context.constants = {info.constants, constants_size()};
    context.scratch = {info.scratch, scratch_size()};
    // The caller's counts limit these lists, so an info of zeros gives empty ones and its null
    // address arrays aren't read.
    context.inputs = tensor_windows(first(network_->inputs_, info.input_count), info.inputs);
    context.outputs = tensor_windows(first(network_->outputs_, info.output_count), info.outputs);
    return context;
}

__bp_result_t bp_parser_impl::dump_inference(const char *file_name, uint64_t size,
                                             const uint8_t *image) const {
    // The addresses the image was built with aren't known here, so the dump shows them as 0.
    return dump_image(file_name ? file_name : default_image_dump, dump_context({}, size, image));
}

__bp_result_t bp_parser_impl::dump_kernel_data(const char *file_name) const {
    return bp::dump_kernel_data(file_name, kernel_data_);
}

} // namespace bp::JRP

// The parser for generation 3: keeps the network and builds its images.
#pragma once

#include "dumps/dumps.h"
#include "format/blob.h"
#include "mapping/mapper.h"
#include "mapping/patch_table.h"
#include "network/network.h"

#include <vector>

namespace bp::JRP {

class bp_parser_impl {
public:
    bp_parser_impl(const verified_blob_t &blob, uint64_t flags);

    uint64_t scratch_size() const { return network_->resources_.ddr_scratch_length_; }
    uint64_t inference_size() const { return network_->imageSize(); }
    uint64_t constants_size() const { return constants_.size; }
    uint64_t kernel_data_size() const { return kernel_data_.size; }
    uint64_t patch_table_size() const { return relocations_.table_size(); }

    void copy_constants(uint8_t *target) const;
    void copy_kernel_data(uint8_t *target) const;

    __bp_result_t build_inference(const buffer_info_t &info, uint64_t size, uint8_t *image);
    // Leaves in the buffer whatever the image doesn't describe.
    __bp_result_t build_inference_io(const buffer_info_io_t &info, uint64_t size, uint8_t *image);
    __bp_result_t fill_patch_table(const buffer_info_t &info, uint64_t size, uint8_t *table) const;

    __bp_result_t dump_inference(const char *file_name, uint64_t size, const uint8_t *image) const;
    __bp_result_t dump_kernel_data(const char *file_name) const;

private:
    __bp_result_t build(const buffer_info_t &info, uint64_t size, uint8_t *image, bool in_place);
    void dump_built(const buffer_info_t &info, uint64_t size, const uint8_t *image) const;
    image_dump_context_t dump_context(const buffer_info_t &info, uint64_t size, const uint8_t *image) const;

    using network_t = nn::qzcore::helper::Reference<const nn::QzCoreNetwork>;
    using mapper_t = nn::qzcore::helper::Reference<nn::QzCoreInferenceMapper>;

    const network_t network_;
    mapper_t mapper_; // from the first build on
    section_layout_t constants_;
    kernel_layout_t kernel_data_;
    std::vector<uint8_t> kernel_data_copy_;  // with BP_FLAG_COPY_KERNEL_DATA
    std::vector<section_t> kernel_sections_; // the network's, or those of the copy
    relocations_t relocations_;              // of the last image built
};

} // namespace bp::JRP

// The object behind a parser handle.
#pragma once

#include "api/bp_parser_impl_jrp.h"
#include "format/blob.h"
#include "network/sections.h"
#include "network/tensor_desc.h"
#include "support/records.h"

#include <memory>
#include <vector>

namespace bp {

// Holds what was read from one blob. Either impl_ is set and answers for the network, or it is
// null and the fields after it do; descs_ serves both cases.
class parser_t {
public:
    parser_t(const blob_desc_t &blob, uint64_t flags);

    const tensor_descs_t &tensor_descs() const { return descs_; }

    uint64_t buffer_size(uint32_t kind) const;
    // Building an image replaces the relocations that the next patch table is made from, so calls
    // on one parser must not overlap.
    __bp_result_t fill_buffer(uint32_t kind, const void *info, uint64_t size, uint8_t *target);
    __bp_result_t dump_buffer(uint32_t kind, const char *file_name, uint64_t size, const void *data) const;

private:
    void read_generic(const schema::GraphFile &root);
    __bp_result_t fill_inference(const buffer_info_t *info, uint64_t size, uint8_t *target);
    __bp_result_t copy_constants(uint64_t size, uint8_t *target) const;
    __bp_result_t copy_kernel_data(uint64_t size, uint8_t *target) const;

    const uint64_t flags_;
    tensor_descs_t descs_;
    std::unique_ptr<JRP::bp_parser_impl> impl_; // with BP_FLAG_JRP

    // Without it:
    uint64_t scratch_size_ = 0;
    // The layout's offsets go by index in this list, so the two have to be set together.
    std::vector<section_t> constant_sections_;
    section_layout_t constants_;
    std::vector<section_t> kernel_sections_;
    kernel_layout_t kernel_data_;
};

} // namespace bp

// The records of the public interface, by the names that they have within the library.
#pragma once

#include "tensorblob.h"

namespace bp {

using blob_desc_t = bp_blob_desc_t;
using buffer_info_t = bp_buffer_info_t;
using buffer_info_io_t = bp_buffer_info_io_t;
using tensor_desc_t = bp_tensor_desc_t;
using merge_item_t = bp_merge_item_t;
using merge_output_t = bp_merge_output_t;

} // namespace bp

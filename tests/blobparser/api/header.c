/* The parser's header is for C too, and its records are the same there. */
#include "tensorblob.h"

_Static_assert(sizeof(bp_blob_desc_t) == 24 && sizeof(bp_tensor_desc_t) == 8756, "blobs and tensors");
_Static_assert(sizeof(bp_buffer_info_t) == 80 && sizeof(bp_buffer_info_io_t) == 72, "buffers");
_Static_assert(sizeof(bp_merge_item_t) == 72 && sizeof(bp_merge_output_t) == 64, "merges");
_Static_assert(sizeof(bp_address_patch_entry_t) == 64, "patches");

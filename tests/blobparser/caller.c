/*
 * Sums the sizes of the records as a C compiler lays them out.
 */
#include "tensorblob.h"

uint64_t sizeOfRecordsInC(void);

uint64_t sizeOfRecordsInC(void) {
    return sizeof(bp_blob_desc_t) + sizeof(bp_buffer_info_t) + sizeof(bp_buffer_info_io_t) +
           sizeof(bp_tensor_desc_t) + sizeof(bp_merge_item_t) + sizeof(bp_merge_output_t);
}

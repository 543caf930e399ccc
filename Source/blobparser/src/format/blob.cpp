/*
 * Finds where a blob really starts, verifies it from there and hands out its root.
 */
#include "format/blob.h"

#include "graph_file_generated.h"
#include "support/result.h"

#include <algorithm>

namespace bp {

verified_blob_t verify_blob(const blob_desc_t &blob) {
    const uint8_t *const end = static_cast<const uint8_t *>(blob.data) + blob.size;
    const uint8_t *const start =
        std::find_if(static_cast<const uint8_t *>(blob.data), end, [](uint8_t byte) { return byte != 0xFF; });
    const uint64_t size = end - start;
    // The verifier itself ends the process for a larger buffer.
    if (size >= FLATBUFFERS_MAX_BUFFER_SIZE)
        fail_format();
    constexpr flatbuffers::uoffset_t greatestDepth = 64;
    constexpr flatbuffers::uoffset_t mostTables = 1'000'000;
    // The limits on depth and number of tables bound the verifier's recursion and work for a blob
    // that nests or shares tables heavily.
    flatbuffers::Verifier verifier(start, size, greatestDepth, mostTables);
    if (!schema::VerifyGraphFileBuffer(verifier))
        fail_format();
    // The root points into the caller's blob, which must outlive it; the size leaves out the
    // skipped bytes.
    return {schema::GetGraphFile(start), size};
}

} // namespace bp

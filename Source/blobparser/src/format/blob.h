// The way into a blob: nothing of it is read before it is verified.
#pragma once

#include "support/records.h"

namespace bp {

namespace schema {
struct GraphFile;
}

struct verified_blob_t {
    const schema::GraphFile *root;
    uint64_t size; // greatest amount of work and memory that a list in the blob may ask for
};

// Skips the 0xFF bytes that may precede a blob and checks every table, vector and string in it, so that the
// code behind can follow each of them. Fails with BP_RESULT_ERROR_WRONG_INPUT_FORMAT.
verified_blob_t verify_blob(const blob_desc_t &blob);

} // namespace bp

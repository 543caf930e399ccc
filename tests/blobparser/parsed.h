// For tests of what the library reads from a blob.
#pragma once

#include "network/network.h"
#include "support.h"

// A network before it becomes an image.
struct Parsed {
    explicit Parsed(const std::string &text, uint64_t flags = 0)
        : blob(blobOf(text)), network(bp::verify_blob({blob.data(), blob.size(), 2}), flags) {}

    const Bytes blob;
    const nn::QzCoreNetwork network;
};

// The barriers of the network that a task waits for and updates, as the blob lists them.
#pragma once

#include <flatbuffers/vector.h>

namespace bp::schema {
struct BarrierReference;
}

namespace nn {

// Views into the blob.
struct BarrierLists {
    const flatbuffers::Vector<uint32_t> *waits = nullptr;
    const flatbuffers::Vector<uint32_t> *updates = nullptr;
};

// The lists that count; empty ones are null.
BarrierLists barrierLists(const bp::schema::BarrierReference *reference);

} // namespace nn

// What callers learn of the network's inputs and outputs.
#pragma once

#include "support/records.h"

namespace bp {

namespace schema {
struct GraphFile;
struct GraphHeader;
struct TensorReference;
} // namespace schema

// Bytes that a profiling output takes in the profiling buffer.
uint64_t profiling_size(const schema::TensorReference &tensor);

// The descriptors of the network's inputs and outputs. They are large, and a small blob can name very many,
// so each is built when it is asked for.
class tensor_descs_t {
public:
    enum list_t { first_inputs, first_outputs, second_inputs, second_outputs };

    tensor_descs_t() = default;
    // Checks every tensor, so that no descriptor fails later. `copy_when_empty` fills second lists that are
    // there but empty from the first ones.
    tensor_descs_t(const schema::GraphFile &root, uint64_t flags, bool copy_when_empty);

    uint64_t count(list_t list) const;
    void fill(list_t list, uint64_t index, tensor_desc_t &desc) const;
    uint64_t profiling_total() const { return profiling_total_; }

private:
    void fill_first(bool output, uint64_t index, tensor_desc_t &desc) const;

    const schema::GraphHeader *header_ = nullptr;
    uint64_t flags_ = 0;
    bool copy_when_empty_ = false;
    uint64_t profiling_total_ = 0;
};

} // namespace bp

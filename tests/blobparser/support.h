// Networks as text, and the library by its exports.
#pragma once

#include "tensorblob.h"

#include <cstdint>
#include <cstring>
#include <string>
#include <vector>

using Bytes = std::vector<uint8_t>;

// A blob from its text in the schema's terms.
Bytes blobOf(const std::string &text);

// Two slices, one constant, one DMA task, one DPU task with a variant, and the barrier between them.
extern const std::string minimalNetwork;

// One slice: two activation kernels with their runtime, two inputs, an output and two profiling outputs.
extern const std::string kernelNetwork;

// This network, but with these fields:
//   with(minimalNetwork, "kernel_width: 3, invariant: {grid: 1, weights: {data_dtype: I8}}, content.1.name:
//   'a'")
// A change starts at the only field of its name, however deep that lies; a new name goes into the root.
// Tables keep the fields that aren't mentioned, lists and plain values are replaced, and null takes a field
// away. The index after a list's last item adds one.
std::string with(const std::string &network, const std::string &changes);

// What the network has at a path.
std::string partOf(const std::string &network, const std::string &path);

// Memory with a 64-byte aligned start and guards on both sides.
class Buffer {
public:
    explicit Buffer(uint64_t size, uint8_t fill = 0);
    uint8_t *data() { return memory_.data() + start_; }
    const uint8_t *data() const { return memory_.data() + start_; }
    uint64_t size() const { return size_; }
    bool guardsHold() const;
    template <typename T>
    T at(uint64_t offset) const {
        T value;
        std::memcpy(&value, data() + offset, sizeof(T));
        return value;
    }

private:
    Bytes memory_;
    uint64_t start_;
    uint64_t size_;
};

class Parser {
public:
    Parser(Bytes blob, uint64_t flags, uint32_t kind = 2);
    ~Parser();
    Parser(const Parser &) = delete;
    Parser &operator=(const Parser &) = delete;

    __bp_result_t created() const { return created_; }
    bp_parser_t *get() const { return parser_; }
    uint64_t size(uint32_t kind) const;
    __bp_result_t fill(uint32_t kind, void *info, Buffer &buffer) const;
    // Fills a buffer of just the right size; throws if that fails.
    Buffer filled(uint32_t kind, void *info = nullptr) const;

private:
    Bytes blob_;
    bp_parser_t *parser_ = nullptr;
    __bp_result_t created_;
};

// The result of creating a parser from the text.
__bp_result_t createResult(const std::string &text, uint64_t flags = BP_FLAG_JRP, uint32_t kind = 2);

// The whole text of a file, which is deleted.
std::string takeFile(const std::string &name);

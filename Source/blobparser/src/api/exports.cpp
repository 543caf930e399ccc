// The eleven exports of tensorblob64. What isn't declared by its header stays hidden.
#pragma GCC visibility push(default)
#include "tensorblob.h"
#pragma GCC visibility pop

#include "api/bp_parser.h"
#include "dumps/dumps.h"
#include "mapping/merge.h"
#include "support/result.h"

#include <cstddef>
#include <memory>
#include <new>

// Callers fill or read these structs themselves, so their layout is part of the interface. A
// changed size would make existing callers and the library disagree about where fields lie.
static_assert(sizeof(bp_blob_desc_t) == 24 && sizeof(bp_merge_item_t) == 72 &&
              sizeof(bp_merge_output_t) == 64);
static_assert(sizeof(bp_buffer_info_t) == 80 && offsetof(bp_buffer_info_t, outputs) == 48 &&
              offsetof(bp_buffer_info_t, profiling) == 64);
// The same two fields lie 8 bytes earlier than in bp_buffer_info_t, so a pointer to one struct
// can't stand for the other.
static_assert(sizeof(bp_buffer_info_io_t) == 72 && offsetof(bp_buffer_info_io_t, outputs) == 40 &&
              offsetof(bp_buffer_info_io_t, profiling) == 56);

// What a handle points to.
struct bp_parser_t final : bp::parser_t {
    using parser_t::parser_t;
};

namespace {

// No exception leaves an export.
template <typename Call>
__bp_result_t guarded(Call call) noexcept {
    // A bp::exception carries its own code, and whatever has no handler of its own becomes the
    // unknown error. Since the function is noexcept, an exception that got past these handlers
    // would end the process.
    try {
        return call();
    } catch (const bp::exception &failure) {
        return failure.code;
    } catch (const std::bad_alloc &) {
        return BP_RESULT_ERROR_OUT_OF_MEMORY;
    } catch (...) {
        return BP_RESULT_ERROR_UNKNOWN;
    }
}

// The handle is checked before the arguments, so a null parser with a null count reports the
// handle.
__bp_result_t get_count(bp_parser_t *parser, bp::tensor_descs_t::list_t list, uint64_t *count) {
    if (!parser)
        return BP_RESULT_ERROR_INVALID_HANDLE;
    if (!count)
        return BP_RESULT_ERROR_INVALID_ARGUMENT;
    *count = parser->tensor_descs().count(list);
    return BP_RESULT_SUCCESS;
}

// With a count of 2, indexes 0 and 1 pass and 2 is refused; an empty list refuses every index. On
// failure desc isn't written.
__bp_result_t get_desc(bp_parser_t *parser, bp::tensor_descs_t::list_t list, uint64_t index,
                       bp_tensor_desc_t *desc) {
    if (!parser)
        return BP_RESULT_ERROR_INVALID_HANDLE;
    if (!desc || index >= parser->tensor_descs().count(list))
        return BP_RESULT_ERROR_INVALID_ARGUMENT;
    parser->tensor_descs().fill(list, index, *desc);
    return BP_RESULT_SUCCESS;
}

} // namespace

__bp_result_t bpParserCreate(const bp_blob_desc_t *blob, uint64_t flags, bp_parser_t **out) {
    if (!out || !blob || !blob->data)
        return BP_RESULT_ERROR_INVALID_ARGUMENT;
    // The handle is released to the caller only once construction has succeeded, so a failure
    // leaves *out as it was. The caller then owns it until bpParserDestroy.
    return guarded([&] {
        *out = std::make_unique<bp_parser_t>(*blob, flags).release();
        return BP_RESULT_SUCCESS;
    });
}

__bp_result_t bpParserDestroy(bp_parser_t *parser) {
    if (!parser)
        return BP_RESULT_ERROR_INVALID_HANDLE;
    delete parser;
    return BP_RESULT_SUCCESS;
}

__bp_result_t bpParserGetBuffer(bp_parser_t *parser, uint32_t kind, void *info, uint64_t *size,
                                uint64_t *target) {
    if (!parser)
        return BP_RESULT_ERROR_INVALID_HANDLE;
    // The bound relies on BP_BUFFER_PATCH_TABLE being the highest kind; a kind added above it
    // would be refused here.
    if (!size || kind > BP_BUFFER_PATCH_TABLE)
        return BP_RESULT_ERROR_INVALID_ARGUMENT;
    // A null target asks for the size, which is written to *size. Otherwise *size is read as the
    // length of the buffer and *target holds its address, so a null address stored there is not a
    // size query and fails in fill_buffer.
    if (!target) {
        *size = parser->buffer_size(kind);
        return BP_RESULT_SUCCESS;
    }
    return guarded(
        [&] { return parser->fill_buffer(kind, info, *size, reinterpret_cast<uint8_t *>(*target)); });
}

__bp_result_t bpParserGetInputCount(bp_parser_t *parser, uint64_t *count) {
    return get_count(parser, bp::tensor_descs_t::first_inputs, count);
}

__bp_result_t bpParserGetOutputCount(bp_parser_t *parser, uint64_t *count) {
    return get_count(parser, bp::tensor_descs_t::first_outputs, count);
}

__bp_result_t bpParserGetInputTensorDesc(bp_parser_t *parser, uint64_t index, bp_tensor_desc_t *desc) {
    return get_desc(parser, bp::tensor_descs_t::first_inputs, index, desc);
}

__bp_result_t bpParserGetOutputTensorDesc(bp_parser_t *parser, uint64_t index, bp_tensor_desc_t *desc) {
    return get_desc(parser, bp::tensor_descs_t::first_outputs, index, desc);
}

// The index is checked against the second list, whereas bpParserGetInputCount reports the length
// of the first.
__bp_result_t bpParserGetInputTensorDesc2(bp_parser_t *parser, uint64_t index, bp_tensor_desc_t *desc) {
    return get_desc(parser, bp::tensor_descs_t::second_inputs, index, desc);
}

__bp_result_t bpParserGetOutputTensorDesc2(bp_parser_t *parser, uint64_t index, bp_tensor_desc_t *desc) {
    return get_desc(parser, bp::tensor_descs_t::second_outputs, index, desc);
}

__bp_result_t bpParserDumpBuffer(bp_parser_t *parser, uint32_t kind, const char **file_name, uint64_t *size,
                                 void **data) {
    // Both pointers are required for every kind, even kernel data, whose dump ignores the values
    // behind them.
    if (!size || !data)
        return BP_RESULT_ERROR_INVALID_ARGUMENT;
    const char *const name = file_name ? *file_name : nullptr;
    return guarded([&]() -> __bp_result_t {
        // A patch table is dumped from the caller's bytes alone, so this kind works without a
        // parser and comes before the handle check.
        if (kind == BP_BUFFER_PATCH_TABLE) {
            // An empty table may have null data: null with size 0 goes on, null with size 16 is
            // refused.
            if (!*data && *size)
                return BP_RESULT_ERROR_INVALID_ARGUMENT;
            return bp::dump_address_patch_buffer(name, *size, static_cast<const uint8_t *>(*data));
        }
        return parser ? parser->dump_buffer(kind, name, *size, *data) : BP_RESULT_ERROR_INVALID_HANDLE;
    });
}

__bp_result_t bpParserMergeInferences(const bp_merge_item_t *items, uint64_t count, bp_merge_output_t *out) {
    if (!out)
        return BP_RESULT_ERROR_INVALID_ARGUMENT;
    return guarded([&] { return bp::merge_inferences(items, count, *out); });
}

/*
 * Turns networks written as text into blobs and runs the library on them. A test starts from one
 * of the two networks below, and with() reads it into a tree of values, merges the changes and
 * writes it out as text again. blobOf() compiles that text with the schema, and Parser keeps the
 * blob together with the library's handle for it. To get contents, the size is asked for first,
 * then a Buffer of that size is filled and its guards are checked. Errors in the texts or in these
 * steps are thrown, while the result of creating a parser is kept for the test to compare.
 */
#include "support.h"

#include <flatbuffers/idl.h>

#include <algorithm>
#include <cstdio>
#include <fstream>
#include <sstream>
#include <stdexcept>
#include <string_view>

Bytes blobOf(const std::string &text) {
    // The schema is read once, at the first call, and kept for the later ones.
    static const std::string schema = [] {
        std::stringstream content;
        content << std::ifstream(SCHEMA).rdbuf();
        return content.str();
    }();
    flatbuffers::Parser parser;
    // The order matters: the text can only be understood by a parser that already knows the
    // schema.
    if (!parser.Parse(schema.c_str()) || !parser.Parse(text.c_str()))
        throw std::runtime_error(parser.error_);
    // The builder's memory goes away with the parser at the end of this function, so the result
    // needs bytes of its own.
    const uint8_t *const start = parser.builder_.GetBufferPointer();
    return {start, start + parser.builder_.GetSize()};
}

namespace {

// A table, a list or the text of a plain value. Items of a list have no names.
struct Value {
    // This is the opening bracket, or 0 for a plain value. A new Value is an empty table, so a
    // path can lead on through fields that didn't exist before.
    char kind = '{';
    std::string text;
    // The order of the text is kept, and the position in here is the index of a list item.
    std::vector<std::pair<std::string, Value>> children;
};

char closing(char kind) {
    return kind == '{' ? '}' : ']';
}

std::string takeWord(std::string_view &text) {
    // Without a delimiter this is npos, and the word takes the rest of the text.
    size_t end = text.find_first_of(" \n,:[]{}");
    // A quoted word keeps its quotes and may contain commas or brackets. If the closing quote is
    // missing, npos + 1 wraps to 0, the word is empty and the error below is thrown. Escaped
    // quotes aren't recognised.
    if (!text.empty() && (text[0] == '"' || text[0] == '\''))
        end = text.find(text[0], 1) + 1;
    const std::string word(text.substr(0, end));
    if (word.empty())
        throw std::runtime_error("no word: " + std::string(text.substr(0, 40)));
    text.remove_prefix(word.size());
    return word;
}

void skip(std::string_view &text, const char *characters) {
    // If nothing else is left, the search returns npos, and the minimum then removes just what
    // there is.
    text.remove_prefix(std::min(text.find_first_not_of(characters), text.size()));
}

// Takes one value off the front of the text and leaves the rest to the caller, which is how the
// recursion moves on.
Value takeValue(std::string_view &text) {
    if (text.empty() || (text[0] != '{' && text[0] != '['))
        return {0, takeWord(text), {}};
    Value value{text[0], {}, {}};
    text.remove_prefix(1);
    // Commas are skipped like blanks, so a trailing one does no harm. If the closing bracket is
    // missing or of the wrong kind, the loop still ends, because takeWord finds no word there and
    // throws.
    for (skip(text, " \n,"); !text.starts_with(closing(value.kind)); skip(text, " \n,")) {
        std::string name;
        if (value.kind == '{') {
            name = takeWord(text);
            skip(text, " \n:");
        }
        value.children.emplace_back(name, takeValue(text));
    }
    text.remove_prefix(1);
    return value;
}

std::string textOf(const Value &value) {
    if (!value.kind)
        return value.text;
    std::string text(1, value.kind);
    // Each child is followed by a comma, also the last: {a: 1} becomes {a: 1, }. Both takeValue
    // and the parser of FlatBuffers accept that.
    for (const auto &[name, child] : value.children)
        text += (name.empty() ? "" : name + ": ") + textOf(child) + ", ";
    return text + closing(value.kind);
}

// The search also goes on inside a match, so a field nested in one of the same name counts as a
// second one. The pointers hold only until a list of children on the way to them grows.
void findAll(Value &value, const std::string &name, std::vector<Value *> &found) {
    for (auto &[childName, child] : value.children) {
        if (childName == name)
            found.push_back(&child);
        findAll(child, name, found);
    }
}

// Finds a child or adds it as an empty table. In a list the name is an index, and the one just
// past the end appends an item; a larger one would leave a hole and is refused.
Value &childOf(Value &value, const std::string &name) {
    if (value.kind == '[') {
        const size_t index = std::stoul(name);
        if (index > value.children.size())
            throw std::runtime_error("no such item: " + name);
        if (index == value.children.size())
            value.children.emplace_back();
        return value.children[index].second;
    }
    for (auto &[childName, child] : value.children)
        if (childName == name)
            return child;
    return value.children.emplace_back(name, Value()).second;
}

// Tables are merged field by field, anything else is replaced whole. With output: {data_dtype:
// FP16} the other fields of the output stay, but a new memory_sizes list leaves nothing of the old
// one.
void merge(Value &value, const Value &changes) {
    if (value.kind != '{' || changes.kind != '{')
        value = changes;
    else
        for (const auto &[name, change] : changes.children)
            merge(childOf(value, name), change);
}

// The first name of a path is looked for at any depth and has to be unique: length finds the one
// in binary_data of minimalNetwork, while dimensions would throw. A name that isn't found becomes
// a new field of the root. The other names go down one level each.
Value &placeOf(Value &root, const std::string &path) {
    std::stringstream names(path);
    std::string name;
    std::getline(names, name, '.');
    std::vector<Value *> found;
    findAll(root, name, found);
    if (found.size() > 1)
        throw std::runtime_error("more than one field is called " + name);
    Value *place = found.empty() ? &childOf(root, name) : found[0];
    // The pointer stays good, since childOf only adds to the children of the current place and
    // returns the child after that.
    while (std::getline(names, name, '.'))
        place = &childOf(*place, name);
    return *place;
}

Value valueOf(std::string_view text) {
    return takeValue(text);
}

} // namespace

std::string with(const std::string &network, const std::string &changes) {
    Value root = valueOf(network);
    // The braces make the changes a table whose names are paths, as a dot doesn't end a word. They
    // are applied in order, so a later one sees what an earlier one added.
    for (const auto &[path, change] : valueOf("{" + changes + "}").children)
        merge(placeOf(root, path), change);
    return textOf(root);
}

std::string partOf(const std::string &network, const std::string &path) {
    Value root = valueOf(network);
    // A path that doesn't exist gives an empty table, {}, and no error, because placeOf adds it to
    // this local tree.
    return textOf(placeOf(root, path));
}

// The DMA task copies the 64 bytes of the constants to 0x800, where the weights are, and barrier 0
// makes the DPU task wait for it. Input and output take 16 * 8 * 8 = 0x400 bytes each and lie
// right before. The ends of the variant are inclusive, 7 for a size of 8. The eight numbers of the
// data have 8 bytes each. Tests start paths with names like invariant or length, so a second field
// with such a name would make with() throw.
const std::string minimalNetwork = R"({
header: {
  device: JRP,
  resources: {
    processor_allocation: [{kind: 6, number: 2, activity_factor: 0.5}],
    memory_sizes: [{kind: 1, size: 4096}, {kind: 3, size: 8192}]
  },
  net_input: [{name: "in", dimensions: [1, 16, 8, 8], strides: [1, 1024, 1, 128, 16],
               locale: ProgrammableInput, locale_index: [0], data_dtype: U8}],
  net_output: [{name: "out", dimensions: [1, 16, 8, 8], strides: [1, 1024, 1, 128, 16],
                locale: ProgrammableOutput, locale_index: [0], data_dtype: U8}],
  performance_metrics: {
    freq_base: 100, freq_step: 200, bw_base: 300, bw_step: 400,
    scalability: {rows: [{values: [1, 2, 3, 4, 5]}, {}, {}, {}, {values: [6]}]},
    frequency_table: {rows: [{values: [11, 12, 13, 14, 15]}, {}, {}, {}, {values: [16]}]}
  }
},
task_lists: [{content: [
  {task_type: controller, task: {task_type: barrier_configuration,
   task: {barrier: {barrier_id: 0, consumer_count: 1, producer_count: 1}}}},
  {associated_barriers: {update_barriers: [0]}, task_type: dma, task: {
    src: {dimensions: [1, 1, 1, 64], strides: [1, 64, 64, 64, 1], locale: GraphFile, locale_index: [0],
          data: {data_index: 0}, data_dtype: U8},
    dst: {dimensions: [1, 1, 1, 64], strides: [1, 64, 64, 64, 1], locale: VPU_CMX_NN, locale_index: [0],
          data: {data_index: 0x800}, data_dtype: U8}}},
  {associated_barriers: {wait_barriers: [0]}, task_type: dpu, task: {
    invariant: {
      kernel_height: 1, kernel_width: 1, stride_y: 1, stride_x: 1,
      whole_input: {dimensions: [1, 16, 8, 8]},
      input: {dimensions: [1, 16, 8, 8], strides: [1, 1024, 1, 128, 16], locale: VPU_CMX_NN, locale_index: [0],
              data: {data_index: 0}, data_dtype: U8, quant_zero: [5]},
      output: {dimensions: [1, 16, 8, 8], strides: [1, 1024, 1, 128, 16], locale: VPU_CMX_NN, locale_index: [0],
               data: {data_index: 0x400}, data_dtype: U8, quant_zero: [7]},
      weights: {dimensions: [16, 16, 1, 1], strides: [1, 16, 1, 1, 1], locale: VPU_CMX_NN, locale_index: [0],
                data: {data_index: 0x800}, data_dtype: U8, quant_zero: [3]},
      weight_table: {dimensions: [16, 1, 1, 4], strides: [4, 16, 16, 16, 4], locale: VPU_CMX_NN, locale_index: [0],
                     data: {data_index: 0x1000}, data_dtype: I32}
    },
    variants: [{end_x: 7, end_y: 7, end_z: 15}]}}
]}],
binary_data: [{underlying_type: U8, length: 64, data: [1, 2, 3, 4, 5, 6, 7, 8]}]
})";

// A locale_offset with GFEmbeddedKernel is the index of a section in kernel_data: 0 is the text of
// the runtime, 1 that of the kernel, 2 the data window, 3 the two stacks and 4 the arguments. The
// second stack starts at byte 32 of its section, where the 8 is. Barrier 0 holds the kernel back
// until the first DMA task is done, and barrier 1 does the same for the second DMA task and the
// kernel. Tests count on there being exactly five sections.
const std::string kernelNetwork = R"({
header: {
  device: JRP,
  resources: {
    processor_allocation: [{kind: 6, number: 1, activity_factor: 0.5}],
    memory_sizes: [{kind: 1, size: 4096}]
  },
  net_input: [{name: "in", dimensions: [1, 16], strides: [1, 16, 1],
               locale: ProgrammableInput, locale_index: [0], data_dtype: U8},
              {name: "more", dimensions: [1, 16], strides: [1, 16, 1],
               locale: ProgrammableInput, locale_index: [1], data_dtype: U8}],
  net_output: [{name: "out", dimensions: [1, 16], strides: [1, 16, 1],
                locale: ProgrammableOutput, locale_index: [0], data_dtype: U8}],
  profiling_output: [
    {dimensions: [1, 3], strides: [4, 12, 4], locale: ProfilingOutput, locale_index: [0], data_dtype: U32},
    {dimensions: [1, 16], strides: [4, 64, 4], locale: ProfilingOutput, locale_index: [1], data_dtype: U32}],
  performance_metrics: {
    scalability: {rows: [{values: [0, 0, 0, 0, 0]}, {}, {}, {}, {}]},
    frequency_table: {rows: [{values: [0, 0, 0, 0, 0]}, {}, {}, {}, {}]}
  },
  act_kernel_runtime: {
    stacks: [{locale: GFEmbeddedKernel, locale_offset: 3, referenced_data_size: 32},
             {locale: GFEmbeddedKernel, locale_offset: 3, data_offset: 32}],
    kernel: {kernel_text: {locale: GFEmbeddedKernel, locale_offset: 0, referenced_data_size: 100}, kernel_entry: 64,
             version_major: 2, version_minor: 3}
  }
},
task_lists: [{content: [
  {task_type: controller, task: {task_type: barrier_configuration,
   task: {barrier: {barrier_id: 0, consumer_count: 1, producer_count: 1}}}},
  {task_type: controller, task: {task_type: barrier_configuration,
   task: {barrier: {barrier_id: 1, consumer_count: 1, producer_count: 1}}}},
  {associated_barriers: {update_barriers: [0]}, task_type: dma, task: {
    src: {dimensions: [1, 16], strides: [1, 16, 1], locale: ProgrammableInput, locale_index: [1]},
    dst: {dimensions: [1, 16], strides: [1, 16, 1], locale: VPU_DDR_Heap, locale_index: [0], data: {data_index: 64}}}},
  {task_type: act_kernel, task: {
    kernel: {type: 0, kernel_text: {locale: GFEmbeddedKernel, locale_offset: 1, referenced_data_size: 200},
             kernel_entry: 16},
    invocations: [{
      associated_barriers: {wait_barriers: [0], update_barriers: [1]},
      data_window: {locale: GFEmbeddedKernel, locale_offset: 2, referenced_data_size: 48},
      kernel_args: {locale: GFEmbeddedKernel, locale_offset: 4, data_offset: 8},
      perf_packet_out: {locale: VPU_CMX_NN, data_offset: 256}}]}},
  {associated_barriers: {wait_barriers: [1]}, task_type: dma, task: {
    src: {dimensions: [1, 16], strides: [1, 16, 1], locale: VPU_DDR_Heap, locale_index: [0], data: {data_index: 128}},
    dst: {dimensions: [1, 16], strides: [1, 16, 1], locale: ProgrammableOutput, locale_index: [0]}}},
  {task_type: dma, task: {
    src: {dimensions: [1, 16], strides: [1, 16, 1], locale: VPU_DDR_Heap, locale_index: [0], data: {data_index: 0}},
    dst: {dimensions: [1, 16], strides: [1, 16, 1], locale: ProfilingOutput, locale_index: [1]}}}
]}],
kernel_data: [{length: 3, data: [1, 2, 3]}, {length: 2, data: [4, 5]}, {length: 1, data: [6]}, {length: 64, data: [
  7, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0,
  8, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0]},
  {length: 84, data: [
  9, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0,
  0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0,
  0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0]}]
})";

namespace {

// Differs from zero and from the 0xEE that tests fill buffers with, so that stray writes of these
// show.
constexpr uint8_t guardByte = 0xC5;
constexpr uint64_t guardSize = 64;

} // namespace

Buffer::Buffer(uint64_t size, uint8_t fill) : memory_(size + 3 * guardSize, guardByte), size_(size) {
    const auto address = reinterpret_cast<uint64_t>(memory_.data());
    // The start is the first multiple of 64 with at least 64 bytes before it. An aligned address
    // gives 64, one that is off by 1 gives 127. Of the 192 extra bytes at least 65 are therefore
    // left behind the end.
    start_ = (address + 2 * guardSize - 1) / 64 * 64 - address;
    std::fill_n(data(), size, fill);
}

// Looks at all bytes outside the usable part. A write further away than the guards reach isn't
// noticed.
bool Buffer::guardsHold() const {
    const auto isGuard = [](uint8_t byte) { return byte == guardByte; };
    return std::all_of(memory_.begin(), memory_.begin() + start_, isGuard) &&
           std::all_of(memory_.begin() + start_ + size_, memory_.end(), isGuard);
}

Parser::Parser(Bytes blob, uint64_t flags, uint32_t kind) : blob_(std::move(blob)) {
    // The description points into the member and not the argument, so the bytes stay where they
    // are for as long as the parser exists.
    const bp_blob_desc_t desc{blob_.data(), blob_.size(), kind};
    created_ = bpParserCreate(&desc, flags, &parser_);
}

Parser::~Parser() {
    if (parser_)
        bpParserDestroy(parser_);
}

uint64_t Parser::size(uint32_t kind) const {
    uint64_t size = 0;
    // Without a target the library only reports the size.
    if (bpParserGetBuffer(parser_, kind, nullptr, &size, nullptr))
        throw std::runtime_error("no size");
    return size;
}

__bp_result_t Parser::fill(uint32_t kind, void *info, Buffer &buffer) const {
    uint64_t size = buffer.size();
    // The library takes the address as a number, and through a pointer.
    auto target = reinterpret_cast<uint64_t>(buffer.data());
    return bpParserGetBuffer(parser_, kind, info, &size, &target);
}

Buffer Parser::filled(uint32_t kind, void *info) const {
    Buffer buffer(size(kind));
    if (const __bp_result_t result = fill(kind, info, buffer))
        throw std::runtime_error("fill failed: " + std::to_string(result));
    // A successful result isn't enough: the library could still have written past the size it had
    // reported.
    if (!buffer.guardsHold())
        throw std::runtime_error("written outside the buffer");
    return buffer;
}

__bp_result_t createResult(const std::string &text, uint64_t flags, uint32_t kind) {
    // The temporary parser is destroyed only after its result has been read.
    return Parser(blobOf(text), flags, kind).created();
}

std::string takeFile(const std::string &name) {
    std::stringstream content;
    // The stream is closed at the end of this statement, before the file is removed. Removing it
    // keeps a later test from reading old output; a file that doesn't exist gives an empty string.
    content << std::ifstream(name, std::ios::binary).rdbuf();
    std::remove(name.c_str());
    return content.str();
}

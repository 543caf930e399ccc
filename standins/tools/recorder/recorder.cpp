// One source for every tool library: TOOL is its name, and one of the TOOL_IS_... says which entries it has.
#include "standins/tools/recorder/recorder.h"

#include "zqvfcl/ToolArguments.h"

#include <memory>

namespace {

// Not owned: the recorder has to outlive the calls made while it is set. Null means that there is
// none.
recorder::Recorder *current = nullptr;
// Released as a real tool would: whoever reads an output afterwards reads freed memory.
std::vector<std::unique_ptr<std::string>> outputs;

// Every entry reports through here. Without a recorder the answer is a failure with an empty
// output.
recorder::Answer note(recorder::Call call) {
    call.tool = TOOL;
    return current ? current->note(std::move(call)) : recorder::Answer{false, ""};
}

// Each string has its own allocation, because a short one holds its characters within itself: they
// would move when the vector grows, and pointers already handed out would dangle.
const std::string &keep(std::string output) {
    return *outputs.emplace_back(std::make_unique<std::string>(std::move(output)));
}

// The call is recorded before the outputs go. The recorder's answer to it is ignored.
void release(const char *entry) {
    note({.entry = entry});
    outputs.clear();
}

// Copies the bytes, so that the record doesn't depend on the caller's memory. Only the linker's
// entry uses it.
[[maybe_unused]] std::vector<std::string> textsOf(const MemoryChunk *chunks, uint64_t count) {
    std::vector<std::string> texts;
    for (uint64_t i = 0; i < count; ++i)
        texts.emplace_back(chunks[i].data, chunks[i].size);
    return texts;
}

} // namespace

#define EXPORT extern "C" __attribute__((visibility("default")))

EXPORT void setRecorder(recorder::Recorder *recorder) {
    current = recorder;
}

#if defined(TOOL_IS_LINKER)

EXPORT int process(int argc, const char **argv, const LinkInput *input, LinkOutput *output) {
    // hasGroup tells a null group from one with no elements, as both give an empty list. The
    // script is recorded with the one byte behind it, so that a terminator shows: a size of 10
    // gives 11 characters. The caller must have that byte.
    const recorder::Answer answer = note({.entry = "process",
                                          .arguments = {argv, argv + argc},
                                          .inputs = textsOf(input->inputs, input->numInputs),
                                          .group = textsOf(input->group, input->numGroup),
                                          .hasGroup = input->group != nullptr,
                                          .script = std::string(input->script, input->scriptSize + 1)});
    // The output is set whether the answer is a success or not, and stays valid until freeResults.
    const std::string &kept = keep(answer.output);
    *output = {kept.data(), kept.size()};
    return answer.isSuccess ? 0 : 1;
}

EXPORT void freeResults() {
    release("freeResults");
}

#elif defined(TOOL_IS_VECTORISER)

EXPORT bool runDxilSpreelPass(const char *input, size_t inputLength, char **output, size_t *outputLength) {
    const recorder::Answer answer =
        note({.entry = "runDxilSpreelPass", .inputs = {std::string(input, inputLength)}});
    // Here too a failure still hands out the answer's output.
    const std::string &kept = keep(answer.output);
    *output = const_cast<char *>(kept.data());
    *outputLength = kept.size();
    return answer.isSuccess;
}

EXPORT void releaseDxilSpreelBuffer() {
    release("releaseDxilSpreelBuffer");
}

#else

// A main of eight arguments isn't valid C++, so the name is given to the assembler alone.
EXPORT int work(int argc, const char **argv, const char *input, size_t inputLength, char **output,
                size_t *outputSize, char **log, size_t *logSize) __asm__(TOOL_ENTRY);

int work(int argc, const char **argv, const char *input, size_t inputLength, char **output,
         size_t *outputSize, char **log, size_t *logSize) {
    // The arguments are recorded from argv[0] on, so the name of the program is among them.
    const recorder::Answer answer = note(
        {.entry = TOOL_ENTRY, .arguments = {argv, argv + argc}, .inputs = {std::string(input, inputLength)}});
    const std::string &kept = keep(answer.output);
    *output = const_cast<char *>(kept.data());
    *outputSize = kept.size();
    // A log is given on success too. Keeping it doesn't move the output kept just before, and
    // freeResults frees both.
    const std::string &text = keep("a log that nobody sees\n");
    *log = const_cast<char *>(text.data());
    *logSize = text.size();
    return answer.isSuccess ? 0 : 1;
}

EXPORT void freeResults() {
    release("freeResults");
}

#endif

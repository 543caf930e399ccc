// Stands in for the VEXLA linker: runs the linker of this machine with the same arguments and scripts.
#include "platform/process.h"
#include "platform/program.h"
#include "Source/common/elf32.h"
#include "standins/codegen/names.h"
#include "standins/tools/native/results.h"
#include "zqvfcl/ToolArguments.h"

#include <cstddef>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <iostream>
#include <sstream>
#include <stdexcept>

namespace fs = std::filesystem;

namespace {

// Holds each linked program until freeResults, as the caller gets only a pointer and a size. Calls
// of process share it.
native::Results results;

// A folder on disk for one link. The destructor removes it with all its files, also when link
// throws, so what is still needed has to be in memory by then.
class TemporaryFolder {
public:
    TemporaryFolder() {
        // mkdtemp replaces the six X in place, so it needs a string that can be written to, and
        // each link gets a folder of its own.
        std::string name = (platform::temporaryFolder() / "link-XXXXXX").string();
        if (!mkdtemp(name.data()))
            throw std::runtime_error("no temporary folder");
        path_ = name;
    }
    ~TemporaryFolder() {
        // With an error code remove_all doesn't throw for a failed removal; an exception leaving a
        // destructor would end the host.
        std::error_code ignored;
        fs::remove_all(path_, ignored);
    }

    std::string write(const std::string &name, std::string_view bytes) const {
        std::ofstream file(path_ / name, std::ios::binary);
        // The stream holds bytes back, so a full disk may show only at the flush. Without it the
        // linker could be given a file that is cut off.
        if (!(file << bytes).flush())
            throw std::runtime_error("the temporary folder can't be written to");
        return (path_ / name).string();
    }
    // A file that can't be opened gives an empty string, which reasonIn turns into "the linker
    // failed".
    std::string read(const std::string &name) const {
        std::ostringstream bytes;
        bytes << std::ifstream(path_ / name, std::ios::binary).rdbuf();
        return bytes.str();
    }
    std::string file(const std::string &name) const { return (path_ / name).string(); }

private:
    fs::path path_;
};

template <typename T>
T read(const std::string &bytes, size_t offset) {
    T value;
    if (offset + sizeof value > bytes.size())
        throw std::runtime_error("the object ends too early");
    // Copied rather than cast, as the offset needn't be aligned for T.
    std::memcpy(&value, &bytes[offset], sizeof value);
    return value;
}

// The assembler writes objects of the cores' machine, with one kind of reference: a word of 32 bits.
std::string makeNative(std::string object) {
    constexpr uint16_t coreMachine = 2;
    constexpr char nativeMachine = 62;
    // Compared as an unsigned byte: as a signed char 208 would be -48 and never match.
    constexpr uint8_t coreWord = 208;
    constexpr char nativeWord = 10;
    constexpr uint32_t relocations = 4;
    if (!object.starts_with("\x7F"
                            "ELF"))
        return object;
    const auto header = read<ElfHeader>(object, 0);
    // An object for another machine, such as one that is native already, goes to the linker
    // unchanged.
    if (header.machine != coreMachine)
        return object;
    // One byte is enough: it is the low one of a little-endian field, and the high one is 0
    // already, since the field was 2.
    object[offsetof(ElfHeader, machine)] = nativeMachine;
    for (size_t i = 0; i < header.sectionCount; ++i) {
        const auto section =
            read<ElfSectionHeader>(object, header.sectionHeaderOffset + i * sizeof(ElfSectionHeader));
        if (section.type != relocations)
            continue;
        // The low byte of info is the kind of reference and the rest is the symbol, so 208 becomes
        // 10 and the symbol stays. Nothing changes its size, so all offsets in the headers still
        // hold. A section that reaches beyond the object makes read throw.
        for (size_t entry = section.fileOffset, end = entry + section.size; entry < end;
             entry += sizeof(ElfRelocation))
            if (static_cast<uint8_t>(read<ElfRelocation>(object, entry).info) == coreWord)
                object[entry + offsetof(ElfRelocation, info)] = nativeWord;
    }
    return object;
}

// The script without the cores' own format.
std::string makeNativeScript(std::string_view script) {
    // Drops a line only if OUTPUT_ stands at its very start; an indented one stays. The format
    // comes from the -m that link passes.
    std::istringstream lines{std::string(script)};
    std::string result;
    for (std::string line; std::getline(lines, line);)
        if (!line.starts_with("OUTPUT_"))
            result += line + "\n";
    return result;
}

// What the last line says behind the names of the program, the file and the place.
std::string reasonIn(std::string messages) {
    // If there are only line ends, or nothing, npos + 1 is 0 and everything is erased. The same
    // sum below takes a single line from its start.
    messages.erase(messages.find_last_not_of('\n') + 1);
    const std::string line = messages.substr(messages.rfind('\n') + 1);
    // The last colon counts: "ld: input0: bad value" gives "bad value".
    const size_t colon = line.rfind(": ");
    return colon == std::string::npos ? "the linker failed" : line.substr(colon + 2);
}

std::string link(int argc, const char **argv, const LinkInput &input) {
    const TemporaryFolder folder;
    std::vector<std::string> arguments;
    for (int i = 1; i < argc; ++i) {
        const std::string_view argument = argv[i];
        if (argument == "-flavor") {
            ++i; // the program has only one
            continue;
        }
        arguments.emplace_back(argument);
        // The name behind -e goes through codegen::symbolName, and ++i steps over it so that it
        // isn't added a second time as it was. A last -e without a name is passed on alone.
        if (argument == "-e" && i + 1 < argc)
            arguments.push_back(codegen::symbolName(argv[++i]));
    }
    // Our assembler doesn't note that code needs no executable stack.
    for (const char *argument : {"--no-warn-execstack", "--fatal-warnings", "-m", "elf32_x86_64", "-T"})
        arguments.push_back(argument);
    // Has to come right behind -T, the end of the list above, as its value.
    arguments.push_back(folder.write("script", makeNativeScript({input.script, input.scriptSize})));

    // Files are named by their position, such as input0 and input1, and keep the caller's order on
    // the command line.
    const auto add = [&](const char *name, const MemoryChunk *chunks, uint64_t count) {
        for (uint64_t i = 0; i < count; ++i)
            arguments.push_back(folder.write(name + std::to_string(i),
                                             makeNative(std::string(chunks[i].data, chunks[i].size))));
    };
    add("input", input.inputs, input.numInputs);
    // The linker searches the archives of a group again until nothing new is found, so they may
    // refer to each other in any order.
    arguments.push_back("--start-group");
    add("group", input.group, input.numGroup);
    arguments.push_back("--end-group");
    arguments.push_back("-o");
    arguments.push_back(folder.file("output"));
    // It deletes the file if it fails, and writes the ELF header after all contents.
    if (!platform::runProgram(LINKER, arguments, folder.file("errors")) || !fs::exists(folder.file("output")))
        throw std::runtime_error(reasonIn(folder.read("errors")));
    // Read before the return removes the folder.
    return folder.read("output");
}

} // namespace

// Returns 0 with the output set, or 1 with the output untouched. Exceptions stop here, as the
// caller uses a C interface.
TOOL_EXPORT int process(int argc, const char **argv, const LinkInput *input, LinkOutput *output) {
    try {
        const std::string &result = results.keep(link(argc, argv, *input));
        *output = {result.data(), result.size()};
        return 0;
    } catch (const std::exception &error) {
        // Like the linker's own messages: there is no log to put them in.
        std::cerr << "error: " << error.what() << std::endl;
        return 1;
    }
}

// Frees the results of all calls so far, not just the last one.
TOOL_EXPORT void freeResults() {
    results.release();
}

// The assembler as a host sees it: orvaAsm64 loaded by name.
#pragma once

#include "assembler/include/orva_asm.h"
#include "platform/library.h"

#include <initializer_list>
#include <string>
#include <string_view>
#include <vector>

class AssemblerLibrary {
public:
    struct Result {
        int32_t value = 0;
        std::string object;
        std::string log;
        bool hasObject = false; // whether the library said anything about one
    };

    AssemblerLibrary() : library_(platform::ownFolder() / "orvaAsm64.so") {
        process = library_.entry<decltype(::process)>("process");
        freeResults = library_.entry<decltype(::freeResults)>("freeResults");
    }

    // Assembles a text from memory. The results are copied and not yet freed.
    Result assemble(std::initializer_list<const char *> options, std::string_view text) const {
        std::vector<const char *> arguments = {"orvaAsm"};
        arguments.insert(arguments.end(), options);
        const char *object = untouched;
        const char *log = untouched;
        uint64_t objectSize = 0;
        uint64_t logSize = 0;
        Result result;
        result.value = process(static_cast<int32_t>(arguments.size()), arguments.data(), text.data(),
                               static_cast<uint32_t>(text.size()), &object, &objectSize, &log, &logSize);
        result.hasObject = object != untouched;
        result.object.assign(object, objectSize);
        result.log.assign(log, logSize);
        return result;
    }

    decltype(::process) *process = nullptr;
    decltype(::freeResults) *freeResults = nullptr;

private:
    static constexpr const char *untouched = "untouched";
    platform::Library library_;
};

#include "standins/accelerator/object.h"

#include "standins/accelerator/runtime_library.h"

#include <llvm/Object/ELFObjectFile.h>

#include <algorithm>
#include <cstring>
#include <stdexcept>

namespace accelerator {

namespace {

using File = llvm::object::ELF32LEFile;
using Section = File::Elf_Shdr;
using Symbol = File::Elf_Sym;

template <typename T>
T check(llvm::Expected<T> value) {
    if (!value)
        throw std::runtime_error("object file: " + llvm::toString(value.takeError()));
    return std::move(*value);
}

class Loader {
public:
    Loader(Memory &memory, const std::string &object)
        : memory_(memory), file_(check(File::create(object))), sections_(check(file_.sections())) {}

    LoadedObject load() {
        for (const Section &section : sections_)
            places_.push_back(section.sh_flags & llvm::ELF::SHF_ALLOC ? place(section) : nullptr);
        for (const Section &section : sections_)
            if (section.sh_type == llvm::ELF::SHT_SYMTAB)
                collectSymbols(section);
        for (const Section &section : sections_)
            if (section.sh_type == llvm::ELF::SHT_RELA && places_[section.sh_info])
                relocate(section, places_[section.sh_info]);
        return std::move(result_);
    }

private:
    std::byte *place(const Section &section) {
        std::byte *start = memory_.allocate(section.sh_size, std::max<size_t>(section.sh_addralign, 64));
        if (section.sh_type != llvm::ELF::SHT_NOBITS)
            std::ranges::copy(std::as_bytes(std::span(check(file_.getSectionContents(section)))), start);
        if (section.sh_flags & llvm::ELF::SHF_WRITE)
            result_.data.push_back({start, section.sh_size});
        return start;
    }

    void collectSymbols(const Section &table) {
        llvm::StringRef names = check(file_.getStringTableForSymtab(table, sections_));
        for (const Symbol &symbol : check(file_.symbols(&table)))
            if (symbol.st_shndx < places_.size() && places_[symbol.st_shndx] && symbol.st_name)
                result_.symbols[check(symbol.getName(names)).str()] =
                    addressOf(places_[symbol.st_shndx]) + symbol.st_value;
    }

    // A call reaches 2 GiB, and the runtime library's functions lie further away.
    Address makeJump(void *target) {
        constexpr unsigned char load[] = {0x49, 0xBB};       // mov r11, target
        constexpr unsigned char jump[] = {0x41, 0xFF, 0xE3}; // jmp r11
        std::byte *code = memory_.allocate(16, 16);
        std::memcpy(code, load, 2);
        std::memcpy(code + 2, &target, 8);
        std::memcpy(code + 10, jump, 3);
        return addressOf(code);
    }

    Address resolve(const Symbol &symbol, llvm::StringRef names) {
        if (symbol.st_shndx < places_.size() && places_[symbol.st_shndx])
            return addressOf(places_[symbol.st_shndx]) + symbol.st_value;
        std::string name = check(symbol.getName(names)).str();
        if (auto known = result_.symbols.find(name); known != result_.symbols.end())
            return known->second;
        void *function = findRuntimeFunction(name);
        if (!function)
            throw std::runtime_error("the kernel calls \"" + name + "\", which the accelerator doesn't have");
        return result_.symbols[name] = makeJump(function);
    }

    void relocate(const Section &relocations, std::byte *start) {
        const Section *table = check(file_.getSection(relocations.sh_link));
        llvm::StringRef names = check(file_.getStringTableForSymtab(*table, sections_));
        for (const File::Elf_Rela &relocation : check(file_.relas(relocations))) {
            const Symbol *symbol = check(file_.getRelocationSymbol(relocation, table));
            std::byte *place = start + relocation.r_offset;
            uint64_t value = resolve(*symbol, names) + static_cast<int64_t>(relocation.r_addend);
            switch (relocation.getType(false)) {
            case llvm::ELF::R_X86_64_64:
                std::memcpy(place, &value, 8);
                break;
            case llvm::ELF::R_X86_64_PC32:
            case llvm::ELF::R_X86_64_PLT32:
                value -= addressOf(place);
                [[fallthrough]];
            case llvm::ELF::R_X86_64_32:
            case llvm::ELF::R_X86_64_32S:
                std::memcpy(place, &value, 4);
                break;
            default:
                throw std::runtime_error("relocation type " + std::to_string(relocation.getType(false)));
            }
        }
    }

    Memory &memory_;
    File file_;
    File::Elf_Shdr_Range sections_;
    std::vector<std::byte *> places_;
    LoadedObject result_;
};

} // namespace

LoadedObject loadObject(Memory &memory, const std::string &object) {
    return Loader(memory, object).load();
}

} // namespace accelerator

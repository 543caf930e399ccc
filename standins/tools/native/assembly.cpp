#include "standins/tools/native/assembly.h"

#include "standins/codegen/names.h"

#include <map>
#include <stdexcept>

#include <llvm/BinaryFormat/ELF.h>
#include <llvm/Object/ELFObjectFile.h>

namespace native {

namespace {

using File = llvm::object::ELF32LEFile;
using Section = File::Elf_Shdr;
using Symbol = File::Elf_Sym;
using Relocation = File::Elf_Rela;

template <typename T>
T check(llvm::Expected<T> value) {
    if (!value)
        throw std::runtime_error(llvm::toString(value.takeError()));
    return std::move(*value);
}

std::string number(uint64_t value) {
    return std::to_string(value);
}

// Whether the four bytes at the place say where a call, a jump or a conditional jump goes.
bool isBranch(std::string_view code, uint32_t place) {
    const auto byte = [&](uint32_t back) {
        return static_cast<uint8_t>(place < back ? 0 : code[place - back]);
    };
    return byte(1) == 0xE8 || byte(1) == 0xE9 || (byte(2) == 0x0F && byte(1) >> 4 == 8);
}

class Writer {
public:
    explicit Writer(const File &file) : file_(file), sections_(check(file.sections())) {
        for (const Section &section : sections_)
            if (section.sh_type == llvm::ELF::SHT_SYMTAB) {
                symbolTable_ = &section;
                symbols_ = check(file.symbols(&section));
            }
        for (const Section &section : sections_)
            if (section.sh_type == llvm::ELF::SHT_RELA)
                relocations_[section.sh_info] = check(file.relas(section));
    }

    std::string write() {
        for (uint32_t index = 0; index < sections_.size(); ++index) {
            const Section &section = sections_[index];
            // Nothing unwinds on the cores.
            if (section.sh_flags & llvm::ELF::SHF_ALLOC && section.sh_size != 0 &&
                section.sh_type != llvm::ELF::SHT_X86_64_UNWIND)
                writeSection(index, section);
        }
        return std::move(text_);
    }

private:
    void line(const std::string &text) { text_ += text + "\n"; }

    static std::string labelOf(uint32_t section) { return ".Lsection" + number(section); }

    void writeHead(const Section &section) {
        const std::string name = check(file_.getSectionName(section)).str();
        if (section.sh_flags & llvm::ELF::SHF_EXECINSTR)
            line(".code " + name);
        else
            line(".section " + name + ",\"" + (section.sh_flags & llvm::ELF::SHF_WRITE ? "aw" : "a") + "\"," +
                 (section.sh_type == llvm::ELF::SHT_NOBITS ? "@nobits" : "@progbits"));
        if (section.sh_addralign > 1)
            line(".align " + number(section.sh_addralign));
    }

    void writeSection(uint32_t index, const Section &section) {
        writeHead(section);
        line(labelOf(index) + ":");
        // The names that other objects may use, by their place.
        std::multimap<uint32_t, std::string> labels;
        for (const Symbol &symbol : symbols_)
            if (symbol.st_shndx == index && symbol.getBinding() != llvm::ELF::STB_LOCAL)
                labels.emplace(symbol.st_value, nameOf(symbol));

        std::string bytes(section.sh_size, '\0');
        if (section.sh_type != llvm::ELF::SHT_NOBITS) {
            const llvm::ArrayRef<uint8_t> contents = check(file_.getSectionContents(section));
            bytes.assign(contents.begin(), contents.end());
        }
        // References as words of the text, by their place.
        std::map<uint32_t, std::string> words;
        // Where a jump stands, by its target.
        std::map<std::string, uint32_t> jumps;
        for (const Relocation &relocation : relocations_[index])
            resolve(relocation, bytes, words, jumps);

        uint32_t done = 0;
        const auto writeTo = [&](uint32_t end) {
            writeBytes(std::string_view(bytes).substr(done, end - done));
            done = end;
        };
        while (!labels.empty() || !words.empty()) {
            const bool isLabelNext =
                !labels.empty() && (words.empty() || labels.begin()->first <= words.begin()->first);
            writeTo(isLabelNext ? labels.begin()->first : words.begin()->first);
            if (isLabelNext) {
                line(labels.begin()->second + ":");
                labels.erase(labels.begin());
            } else {
                line(".long " + words.begin()->second);
                done += 4;
                words.erase(words.begin());
            }
        }
        writeTo(static_cast<uint32_t>(bytes.size()));
    }

    void resolve(const Relocation &relocation, std::string &bytes, std::map<uint32_t, std::string> &words,
                 std::map<std::string, uint32_t> &jumps) {
        const uint32_t place = relocation.r_offset;
        const uint32_t symbol = relocation.getSymbol(false);
        switch (relocation.getType(false)) {
        case llvm::ELF::R_X86_64_64: // its upper half is 0
        case llvm::ELF::R_X86_64_32:
        case llvm::ELF::R_X86_64_32S:
            words[place] = target(symbols_[symbol], relocation.r_addend);
            return;
        case llvm::ELF::R_X86_64_PC32:
        case llvm::ELF::R_X86_64_PLT32: {
            if (!isBranch(bytes, place))
                throw std::runtime_error("a relative reference that is no call");
            // The assembler knows absolute words alone, so calls go through a jump at the end of their
            // section: mov r11d, address; jmp r11.
            const std::string called = target(symbols_[symbol], relocation.r_addend + 4);
            auto [jump, isNew] = jumps.try_emplace(called, static_cast<uint32_t>(bytes.size()));
            if (isNew) {
                words[jump->second + 2] = called;
                bytes += std::string("\x41\xBB\0\0\0\0\x41\xFF\xE3", 9);
            }
            const uint32_t distance = jump->second - (place + 4);
            for (int i = 0; i < 4; ++i)
                bytes[place + i] = static_cast<char>(distance >> 8 * i);
            return;
        }
        }
        throw std::runtime_error("unknown relocation " + number(relocation.getType(false)));
    }

    std::string target(const Symbol &symbol, int64_t addend) {
        if (symbol.st_shndx == llvm::ELF::SHN_UNDEF)
            return codegen::safeName(nameOf(symbol)) + "+" + std::to_string(addend);
        return labelOf(symbol.st_shndx) + "+" + std::to_string(symbol.st_value + addend);
    }

    std::string nameOf(const Symbol &symbol) {
        return check(symbol.getName(check(file_.getStringTableForSymtab(*symbolTable_)))).str();
    }

    void writeBytes(std::string_view bytes) {
        constexpr size_t perLine = 32;
        while (!bytes.empty()) {
            const size_t zeros = std::min(bytes.find_first_not_of('\0'), bytes.size());
            if (zeros >= perLine) {
                line(".fill " + number(zeros));
                bytes.remove_prefix(zeros);
                continue;
            }
            std::string values;
            for (const unsigned char byte : bytes.substr(0, perLine))
                values += (values.empty() ? "" : ",") + number(byte);
            line(".byte " + values);
            bytes.remove_prefix(std::min(bytes.size(), perLine));
        }
    }

    const File &file_;
    File::Elf_Shdr_Range sections_;
    const Section *symbolTable_ = nullptr;
    File::Elf_Sym_Range symbols_;
    std::map<uint32_t, File::Elf_Rela_Range> relocations_;
    std::string text_;
};

} // namespace

std::string writeAssembly(const std::string &object) {
    return Writer(check(File::create(object))).write();
}

} // namespace native

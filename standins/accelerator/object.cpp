/*
 * Loads an object file into the accelerator's memory with LLVM's runtime linker. Loader is both
 * the linker's memory manager and its symbol resolver: sections are placed through it, and a
 * symbol that is still undefined makes it load the defining object from RuntimeLibrary into the
 * same linker. Once relocation is done, the symbols and the writable sections go to the caller.
 */
#include "standins/accelerator/object.h"

#include "platform/library.h"

#include <llvm/ExecutionEngine/RTDyldMemoryManager.h>
#include <llvm/ExecutionEngine/RuntimeDyld.h>
#include <llvm/Object/Archive.h>
#include <llvm/Object/ObjectFile.h>

#include <algorithm>
#include <stdexcept>

namespace accelerator {

namespace {

using llvm::object::ObjectFile;

// Turns LLVM's error into an exception that names the file.
template <typename T>
T check(llvm::Expected<T> value, const std::string &file) {
    if (!value)
        throw std::runtime_error(file + ": " + llvm::toString(value.takeError()));
    return std::move(*value);
}

// The archives that kernels are linked with: each symbol in them, with the object that defines it.
class RuntimeLibrary {
public:
    RuntimeLibrary() {
        for (const char *archive : {"kvlibm.a", "kvlibc_lite.a"})
            read(platform::ownFolder() / "QDX_DEPEND/lib" / archive);
    }

    const ObjectFile *objectWith(const std::string &symbol) const {
        const auto found = objects_.find(symbol);
        return found == objects_.end() ? nullptr : found->second.get();
    }

private:
    void read(const std::string &path) {
        // The parsed objects only refer to these bytes, so the buffers must live as long as the
        // library.
        bytes_.push_back(check(llvm::errorOrToExpected(llvm::MemoryBuffer::getFile(path)), path));
        const auto archive = check(llvm::object::Archive::create(*bytes_.back()), path);
        for (const llvm::object::Archive::Symbol &symbol : archive->symbols()) {
            const auto member = check(check(symbol.getMember(), path).getMemoryBufferRef(), path);
            // A symbol that was met before is replaced, so the archive read last wins. An object
            // with several symbols is parsed once for each.
            objects_[symbol.getName().str()] = check(ObjectFile::createObjectFile(member), path);
        }
    }

    std::vector<std::unique_ptr<llvm::MemoryBuffer>> bytes_;
    std::map<std::string, std::unique_ptr<ObjectFile>> objects_;
};

// LLVM's linker, which asks back for memory and for what the objects so far don't define.
class Loader : llvm::RTDyldMemoryManager {
public:
    Loader(Memory &memory, const RuntimeLibrary &library) : memory_(memory), library_(library) {}

    // Good for one object, since the result is moved out at the end. Resolving may load further
    // objects, so the symbol table is read only after that.
    LoadedObject load(const ObjectFile &object) {
        linker_.loadObject(object);
        linker_.resolveRelocations();
        if (linker_.hasError())
            throw std::runtime_error("kernel: " + linker_.getErrorString().str());
        for (const auto &[name, symbol] : linker_.getSymbolTable())
            result_.symbols[name.str()] = static_cast<Address>(symbol.getAddress());
        return std::move(result_);
    }

private:
    uint8_t *allocateCodeSection(uintptr_t size, unsigned alignment, unsigned, llvm::StringRef) override {
        // Code and data share this path, and sections are aligned to 64 bytes at least.
        return reinterpret_cast<uint8_t *>(memory_.allocate(size, std::max(alignment, 64u)));
    }
    uint8_t *allocateDataSection(uintptr_t size, unsigned alignment, unsigned number, llvm::StringRef name,
                                 bool isReadOnly) override {
        uint8_t *place = allocateCodeSection(size, alignment, number, name);
        // Only sections that a kernel can change have to be restored for the next core. Those of
        // archive objects are included.
        if (!isReadOnly)
            result_.data.push_back({reinterpret_cast<std::byte *>(place), size});
        return place;
    }
    // Every call reaches its function: all of the memory lies within 2 GiB.
    bool allowStubAllocation() const override { return false; }
    // False reports success.
    bool finalizeMemory(std::string *) override { return false; }

    // The linker is asked first whether it has the symbol, because an object that came in for
    // another of its symbols must not be placed twice. A name that nobody defines comes back
    // empty, and load then throws the linker's error.
    llvm::JITSymbol findSymbol(const std::string &name) override {
        const ObjectFile *object = library_.objectWith(name);
        if (object && !linker_.getSymbol(name))
            linker_.loadObject(*object);
        return linker_.getSymbol(name);
    }

    Memory &memory_;
    const RuntimeLibrary &library_;
    LoadedObject result_;
    // The first argument is the memory manager, the second the symbol resolver.
    llvm::RuntimeDyld linker_{*this, *this};
};

} // namespace

LoadedObject loadObject(Memory &memory, const std::string &object) {
    static const RuntimeLibrary library; // read once: tests load thousands of kernels
    // The parsed object refers to the caller's string, which outlives the load.
    return Loader(memory, library).load(*check(ObjectFile::createObjectFile({object, "kernel"}), "kernel"));
}

} // namespace accelerator

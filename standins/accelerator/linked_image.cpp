/*
 * Places a linked 32-bit ELF image at the addresses it was linked for. The loadable segments give
 * the range of pages to reserve; then each is copied there, and the writable ones are also kept as
 * initial data for later resets. The payload is found by its section, since segments have no
 * names.
 */
#include "standins/accelerator/linked_image.h"

#include <llvm/Object/ELFObjectFile.h>

#include <algorithm>
#include <limits>
#include <stdexcept>

namespace accelerator {

namespace {

using File = llvm::object::ELF32LEFile;

// Turns LLVM's error into an exception. Taking the error out also marks it as handled, which LLVM
// demands.
template <typename T>
T check(llvm::Expected<T> value) {
    if (!value)
        throw std::runtime_error("kernel image: " + llvm::toString(value.takeError()));
    return std::move(*value);
}

Address findPayload(const File &file) {
    for (const File::Elf_Shdr &section : check(file.sections()))
        if (check(file.getSectionName(section)) == ".dyn.data")
            return section.sh_addr;
    throw std::runtime_error("kernel image: no payload");
}

} // namespace

LinkedImage loadLinkedImage(const std::string &bytes, uint32_t rootTableSize) {
    const File file = check(File::create(bytes));
    std::vector<File::Elf_Phdr> segments;
    for (const File::Elf_Phdr &segment : check(file.program_headers()))
        if (segment.p_type == llvm::ELF::PT_LOAD && segment.p_memsz != 0)
            segments.push_back(segment);

    // These starting values make an image without segments fail the test below. The sum is taken
    // in 64 bits, so that a segment near the top of the address space doesn't wrap.
    uint64_t start = std::numeric_limits<uint32_t>::max(), end = 0;
    for (const File::Elf_Phdr &segment : segments) {
        start = std::min<uint64_t>(start, segment.p_vaddr);
        end = std::max<uint64_t>(end, uint64_t{segment.p_vaddr} + segment.p_memsz);
    }
    if (start >= end)
        throw std::runtime_error("kernel image: nothing to load");
    // Reservations begin at a page: with pages of 4096 bytes, 0x12340 becomes 0x12000.
    start -= start % platform::pageSize();

    LinkedImage linked;
    linked.pages = std::make_unique<platform::LowMemory>(static_cast<Address>(start), end - start);
    for (const File::Elf_Phdr &segment : segments) {
        std::string initial = bytes.substr(segment.p_offset, segment.p_filesz);
        // A segment may be larger in memory than in the file. The rest is zero: 0x10 bytes in the
        // file and 0x30 in memory give 0x20 zeros.
        initial.resize(segment.p_memsz);
        std::byte *place = pointerTo<std::byte>(segment.p_vaddr);
        std::ranges::copy(std::as_bytes(std::span(initial)), place);
        if (segment.p_flags & llvm::ELF::PF_W)
            linked.image.data.push_back({place, std::move(initial)});
    }
    linked.image.entry = file.getHeader().e_entry;
    linked.image.payload = findPayload(file);
    // With a root table of 64 bytes the identifier lies 24 + 64 = 88 bytes into the payload.
    linked.image.groupId = linked.image.payload + sizeof(PayloadHead) + rootTableSize;
    return linked;
}

} // namespace accelerator

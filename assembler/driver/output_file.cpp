/*
 * Chooses an object's path, writes the object there and deletes stale or broken ones. OutputFiles
 * keeps the identities of the files it must leave alone; write and remove both ask isProtected
 * before they touch the disk, so protect has to be called first. A path that can't be resolved
 * ends as a failed open or as nothing to delete.
 */
#include "assembler/driver/output_file.h"

#include "assembler/text/paths.h"

#include <filesystem>
#include <fstream>

namespace {

// A bare name needs a dot to be a file: "out.o" is one, "out" is a folder. Behind a folder any
// name will do, as in "build/out".
bool looksLikeFileName(std::string_view text) {
    const std::string_view name = fileNameOf(text);
    return name.size() == text.size() ? name.find('.') != std::string_view::npos : !name.empty();
}

// Empty, which no file can be called, where the system can't look at the path.
std::string tryToResolve(const std::string &path) try {
    return resolvePath(path);
} catch (const std::filesystem::filesystem_error &) {
    return {};
}

// Devices and folders stay, and so does what a link leads to: /dev/stdout may be one to any file.
void removeFile(const std::string &path) {
    std::error_code error;
    const std::filesystem::path file = tryToResolve(path);
    if (!isLink(path) && std::filesystem::is_regular_file(file, error))
        std::filesystem::remove(file, error);
}

bool writeFile(const std::string &path, const ObjectBytes &bytes) {
    std::ofstream file(tryToResolve(path), std::ios::binary | std::ios::trunc);
    if (!file.is_open())
        return false;
    for (const std::vector<uint8_t> &piece : bytes)
        file.write(reinterpret_cast<const char *>(piece.data()), static_cast<std::streamsize>(piece.size()));
    // Closing flushes the rest, so an error may show up only now.
    file.close();
    if (file.fail()) // the disk may be full
        removeFile(path);
    return !file.fail();
}

} // namespace

std::string outputPathFor(std::string_view input, std::string_view output) {
    if (output.empty())
        return replaceExtension(input, "o");
    if (looksLikeFileName(output))
        return std::string(output);
    // Input "src/a.asm" with output "build" gives "build/a.o".
    return replaceExtension(joinPath(output, fileNameOf(input)), "o");
}

void OutputFiles::protect(const std::string &path) {
    if (std::optional<platform::RegularFile> file = platform::regularFile(tryToResolve(path)))
        protected_.insert(file->identity);
}

// A protected file gives the same error as one that can't be created, and isn't even opened: that
// would truncate it.
void OutputFiles::write(Log::LogContext &log, const std::string &path, const ObjectBytes &object) const {
    if (isProtected(path) || !writeFile(path, object))
        log.report(Log::ERR_FILE_CANNOT_CREATE(path));
}

void OutputFiles::remove(const std::string &path) const {
    if (!isProtected(path))
        removeFile(path);
}

// Compares identities, not spellings, so another path to the same file is caught too.
bool OutputFiles::isProtected(const std::string &path) const {
    const std::optional<platform::RegularFile> file = platform::regularFile(tryToResolve(path));
    return file && protected_.contains(file->identity);
}

/*
 * Asks the system about files by path or by open stream and answers only for regular ones;
 * InputFile closes its stream by itself, apart from standard input.
 */
#include "platform/file.h"

#include <sys/stat.h>

namespace platform {

namespace {

std::optional<RegularFile> describe(const struct stat &status) {
    if (!S_ISREG(status.st_mode))
        return std::nullopt;
    return RegularFile{{status.st_dev, status.st_ino}, static_cast<uint64_t>(status.st_size)};
}

} // namespace

std::optional<RegularFile> regularFile(const std::filesystem::path &path) {
    struct stat status;
    return stat(path.c_str(), &status) == 0 ? describe(status) : std::nullopt;
}

// The "e" keeps programs started by this process from inheriting the file. If opening fails,
// isOpen() tells.
InputFile::InputFile(const std::filesystem::path &path) : file_(std::fopen(path.c_str(), "rbe")) {}

InputFile InputFile::standardInput() {
    InputFile input;
    input.file_.reset(stdin);
    return input;
}

std::optional<RegularFile> InputFile::regularFile() const {
    struct stat status;
    return fstat(fileno(file_.get()), &status) == 0 ? describe(status) : std::nullopt;
}

// Standard input belongs to the whole process, so it stays open.
void InputFile::Close::operator()(std::FILE *file) const {
    if (file != stdin)
        std::fclose(file);
}

} // namespace platform

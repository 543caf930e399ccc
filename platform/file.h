// Files, as far as the standard library doesn't tell enough of them.
#pragma once

#include <compare>
#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <filesystem>
#include <memory>
#include <optional>

namespace platform {

// Tells a file from all others, whatever name it is reached by.
struct FileIdentity {
    uint64_t device = 0;
    uint64_t number = 0;

    auto operator<=>(const FileIdentity &) const = default;
};

// What a regular file is; nothing for devices, pipes and folders, and where there is no file.
struct RegularFile {
    FileIdentity identity;
    uint64_t size;
};
std::optional<RegularFile> regularFile(const std::filesystem::path &path);

// A file that is read from front to back.
class InputFile {
public:
    InputFile() = default;
    explicit InputFile(const std::filesystem::path &path);
    static InputFile standardInput();

    bool isOpen() const { return file_ != nullptr; }
    std::optional<RegularFile> regularFile() const;
    // Fewer bytes than asked for only at the end, or where reading failed.
    size_t read(char *to, size_t size) { return std::fread(to, 1, size, file_.get()); }
    bool hasFailed() const { return std::ferror(file_.get()) != 0; }

private:
    struct Close {
        void operator()(std::FILE *file) const;
    };

    std::unique_ptr<std::FILE, Close> file_;
};

} // namespace platform

// Libraries that are loaded at run time, and the place of the one that asks.
#pragma once

#include <filesystem>
#include <string>

namespace platform {

// How the name of a loadable library ends.
inline constexpr const char *libraryExtension = ".so";

// A library loaded by path; unloaded when the object goes.
class Library {
public:
    Library() = default;
    explicit Library(const std::filesystem::path &file);
    Library(Library &&other) noexcept;
    Library &operator=(Library &&other) noexcept;
    ~Library();

    explicit operator bool() const { return handle_ != nullptr; }
    // Why loading failed; empty after a success.
    const std::string &error() const { return error_; }

    // The entry of that name, or null.
    template <typename Function>
    Function *entry(const char *name) const {
        return reinterpret_cast<Function *>(find(name));
    }

private:
    void *find(const char *name) const;

    void *handle_ = nullptr;
    std::string error_;
};

// Whether anybody in this process still has that library loaded.
bool isLoaded(const std::filesystem::path &file);

// The folder of the library (or program) that this code is linked into, as it was when that was loaded.
const std::filesystem::path &ownFolder();

} // namespace platform

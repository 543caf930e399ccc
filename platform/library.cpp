#include "platform/library.h"

#include <dlfcn.h>
#include <link.h>
#include <utility>

namespace platform {

Library::Library(const std::filesystem::path &file) : handle_(dlopen(file.c_str(), RTLD_NOW | RTLD_LOCAL)) {
    if (!handle_) {
        const char *reason = dlerror();
        error_ = reason ? reason : file.string() + " can't be loaded";
    }
}

Library::Library(Library &&other) noexcept
    : handle_(std::exchange(other.handle_, nullptr)), error_(std::move(other.error_)) {}

Library &Library::operator=(Library &&other) noexcept {
    std::swap(handle_, other.handle_);
    std::swap(error_, other.error_);
    return *this;
}

Library::~Library() {
    if (handle_)
        dlclose(handle_);
}

void *Library::find(const char *name) const {
    return handle_ ? dlsym(handle_, name) : nullptr;
}

bool isLoaded(const std::filesystem::path &file) {
    void *handle = dlopen(file.c_str(), RTLD_NOW | RTLD_NOLOAD);
    if (handle)
        dlclose(handle);
    return handle != nullptr;
}

namespace {

std::filesystem::path findOwnFolder() {
    Dl_info info;
    link_map *map = nullptr;
    void *here = reinterpret_cast<void *>(&findOwnFolder);
    std::error_code ignored;
    // The program itself has no name in the list of loaded files.
    if (!dladdr1(here, &info, reinterpret_cast<void **>(&map), RTLD_DL_LINKMAP) || !map || !*map->l_name)
        return std::filesystem::read_symlink("/proc/self/exe", ignored).parent_path();
    return std::filesystem::absolute(map->l_name, ignored).parent_path();
}

} // namespace

const std::filesystem::path &ownFolder() {
    static const std::filesystem::path folder = findOwnFolder();
    return folder;
}

namespace {
// A relative path means something else once the host changes its folder, so it is resolved at load.
[[maybe_unused]] const std::filesystem::path &resolvedAtLoad = ownFolder();
} // namespace

} // namespace platform

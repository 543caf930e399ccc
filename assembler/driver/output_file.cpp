#include "assembler/driver/output_file.h"

#include "assembler/text/paths.h"

#include <algorithm>
#include <filesystem>
#include <fstream>

namespace {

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

// Devices and folders stay.
void removeFile(const std::filesystem::path &path) {
    std::error_code error;
    if (std::filesystem::is_regular_file(path, error))
        std::filesystem::remove(path, error);
}

bool writeFile(const std::filesystem::path &path, const ObjectBytes &bytes) {
    std::ofstream file(path, std::ios::binary | std::ios::trunc);
    if (!file.is_open())
        return false;
    for (const std::vector<uint8_t> &piece : bytes)
        file.write(reinterpret_cast<const char *>(piece.data()), static_cast<std::streamsize>(piece.size()));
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
    return replaceExtension(joinPath(output, fileNameOf(input)), "o");
}

OutputFiles::OutputFiles(const std::vector<std::string> &inputs) {
    for (const std::string &input : inputs)
        inputs_.insert(tryToResolve(input));
}

void OutputFiles::write(Log::LogContext &log, const std::string &path, const ObjectBytes &object) const {
    const std::string resolved = tryToResolve(path);
    if (isInput(resolved) || !writeFile(resolved, object))
        log.report(Log::ERR_FILE_CANNOT_CREATE(path));
}

void OutputFiles::remove(const std::string &path) const {
    const std::string resolved = tryToResolve(path);
    if (!isInput(resolved))
        removeFile(resolved);
}

bool OutputFiles::isInput(const std::string &resolvedPath) const {
    if (inputs_.contains(resolvedPath))
        return true;
    // Only a file with several names can be an input under another one.
    std::error_code error;
    const uintmax_t names = std::filesystem::hard_link_count(resolvedPath, error);
    return !error && names > 1 && std::any_of(inputs_.begin(), inputs_.end(), [&](const std::string &input) {
        return std::filesystem::equivalent(resolvedPath, input, error);
    });
}

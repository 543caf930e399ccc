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

bool isInput(const std::filesystem::path &path, const AsmOptions &options) {
    std::error_code error;
    return std::filesystem::exists(path, error) &&
           std::any_of(options.inputFiles.begin(), options.inputFiles.end(), [&](const std::string &input) {
               return std::filesystem::equivalent(path, resolvePath(input), error);
           });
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

void writeObjectFile(Log::LogContext &log, const std::string &path, const ObjectBytes &object,
                     const AsmOptions &options) {
    const std::filesystem::path resolved = resolvePath(path);
    if (isInput(resolved, options) || !writeFile(resolved, object))
        log.report(Log::ERR_FILE_CANNOT_CREATE(path));
}

void deleteObjectFile(const std::string &path, const AsmOptions &options) {
    const std::filesystem::path resolved = resolvePath(path);
    if (!isInput(resolved, options))
        removeFile(resolved);
}

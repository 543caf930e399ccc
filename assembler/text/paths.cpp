/*
 * Cuts and joins file names as plain texts, and asks the file system about them. resolvePath turns
 * such a text into the absolute path that canOpenFile tests, and findIncludeFile ties the rest
 * together: it joins a folder and a name, normalizes the result and takes the first candidate that
 * opens. The functions that return views point into the caller's text, which has to outlive them.
 */
#include "assembler/text/paths.h"

#include "assembler/text/tokens.h"

#include <algorithm>
#include <filesystem>
#include <fstream>

namespace {

constexpr std::string_view separators = "/\\";
// The platform's mark for paths beyond its length limit.
constexpr std::string_view longPathPrefix = "\\\\?\\";

// A path of nothing but separators stays whole, so that the root "/" doesn't turn into an empty
// text, which joinPath would take for ".".
std::string_view withoutTrailingSeparators(std::string_view path) {
    const size_t last = path.find_last_not_of(separators);
    return last == std::string_view::npos ? path : path.substr(0, last + 1);
}

std::string_view withoutLongPathPrefix(std::string_view path) {
    return path.starts_with(longPathPrefix) ? path.substr(longPathPrefix.size()) : path;
}

// The prefix has to go first: it is spelled with backslashes and would no longer match once they
// are replaced.
std::filesystem::path nativePath(std::string_view path) {
    std::string name(withoutLongPathPrefix(path));
    std::replace(name.begin(), name.end(), '\\', '/');
    return name;
}

bool isPipe(const std::filesystem::path &path) {
    std::error_code error;
    return std::filesystem::is_fifo(path, error);
}

} // namespace

// "a/b//c.s" is cut at its last separator to "a/b/" and then to "a/b". Both "/c.s" and "c.s" give
// an empty text; who must tell them apart has to look at the path itself.
std::string_view directoryOf(std::string_view path) {
    const size_t separator = path.find_last_of(separators);
    return separator == std::string_view::npos ? "" : withoutTrailingSeparators(path.substr(0, separator));
}

// Without a separator npos + 1 wraps to 0, and the whole path is the name.
std::string_view fileNameOf(std::string_view path) {
    return path.substr(path.find_last_of(separators) + 1);
}

std::string_view stripDotSlash(std::string_view text) {
    if (text == ".")
        return "";
    return text.starts_with("./") ? text.substr(2) : text;
}

std::string replaceExtension(std::string_view path, std::string_view extension) {
    // Only the file name is searched, so a point in a folder's name doesn't count: "a.d/b" with
    // "o" becomes "a.d/b.o". Without a point rfind gives npos, and min makes that the whole
    // length.
    const size_t nameLength = std::min(fileNameOf(path).rfind('.'), fileNameOf(path).size());
    std::string result(path.substr(0, path.size() - fileNameOf(path).size() + nameLength));
    result += '.';
    result += extension;
    return result;
}

std::string joinPath(std::string_view folder, std::string_view name) {
    std::string path(folder.empty() ? "." : withoutTrailingSeparators(folder));
    path += '/';
    // Leading separators go, so an absolute name lands below the folder: "inc" and "/a.h" give
    // "inc/a.h". For a name of separators alone, min keeps substr from throwing.
    path += name.substr(std::min(name.find_first_not_of(separators), name.size()));
    return path;
}

std::string normalizeSeparators(std::string_view path) {
    std::string result;
    for (const char character : withoutLongPathPrefix(path)) {
        const bool isSeparator = separators.find(character) != std::string_view::npos;
        if (!isSeparator)
            result += character;
        else if (!result.ends_with('/'))
            result += '/';
    }
    return result;
}

std::string resolvePath(std::string_view path) {
    const std::filesystem::path absolute = std::filesystem::absolute(nativePath(path));
    // The links of an open pipe, such as /dev/stdin, lead to no name.
    return isPipe(absolute) ? absolute.string() : std::filesystem::weakly_canonical(absolute).string();
}

bool isLink(std::string_view path) {
    std::error_code error;
    // symlink_status looks at the link itself, where status would follow it. On an error the
    // answer is false.
    return std::filesystem::is_symlink(std::filesystem::symlink_status(nativePath(path), error));
}

std::string getCurrentDirectory() {
    std::error_code error;
    return std::filesystem::current_path(error).string();
}

bool canOpenFile(std::string_view path) try {
    const std::string name = resolvePath(path);
    std::error_code error;
    // Opening a pipe and closing it again would end the program that writes to it.
    return isPipe(name) ||
           (!std::filesystem::is_directory(name, error) && std::ifstream(name, std::ios::binary).is_open());
} catch (const std::filesystem::filesystem_error &) { // a path that the system can't look at
    return false;
}

std::optional<std::string> findIncludeFile(std::string_view name,
                                           const std::vector<std::string> &includeFolders,
                                           std::string_view includingFile) {
    name = unquote(trim(name));
    // directoryOf gives an empty text for a file in the root, and joinPath would look in the
    // current folder instead.
    const bool isInRoot = includingFile.find_last_of(separators) == 0;
    std::string candidate = normalizeSeparators(joinPath(isInRoot ? "/" : directoryOf(includingFile), name));
    if (canOpenFile(candidate))
        return candidate;
    for (const std::string &folder : includeFolders) {
        candidate = normalizeSeparators(joinPath(folder, name));
        if (canOpenFile(candidate))
            return candidate;
    }
    // Comes last because the joins above have put an absolute name below each folder.
    if (std::filesystem::path(name).is_absolute() && canOpenFile(name))
        return normalizeSeparators(name);
    return std::nullopt;
}

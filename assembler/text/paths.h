// File names as the assembler handles them: plain texts in which "/" and "\" both separate.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

std::string_view directoryOf(std::string_view path);
std::string_view fileNameOf(std::string_view path);
// Without a leading "./"; "." becomes empty.
std::string_view stripDotSlash(std::string_view text);
// The extension comes without its point.
std::string replaceExtension(std::string_view path, std::string_view extension);
// An empty folder is ".".
std::string joinPath(std::string_view folder, std::string_view name);
// One "/" for each run of separators.
std::string normalizeSeparators(std::string_view path);

// The absolute path to open a file by. Throws std::filesystem::filesystem_error if the current folder is
// gone.
std::string resolvePath(std::string_view path);
// Whether the path leads to a link, whatever that leads to.
bool isLink(std::string_view path);
// The process's current folder; empty if it can't be read.
std::string getCurrentDirectory();

// Whether there is such a file, and it may be read. A folder is no file.
bool canOpenFile(std::string_view path);
// Looks beside the including file first, then in the include folders, then for the name itself if it is
// absolute. The name may stand in double quotes.
std::optional<std::string> findIncludeFile(std::string_view name,
                                           const std::vector<std::string> &includeFolders,
                                           std::string_view includingFile);

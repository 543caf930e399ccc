/*
 * Points file descriptor 2 at a temporary file and puts it back at the end, so that text written
 * past stdio is caught as well.
 */
#include "platform/error_stream.h"

#include <algorithm>
#include <cerrno>
#include <system_error>
#include <unistd.h>

namespace platform {

ErrorStreamCapture::ErrorStreamCapture() : file_(std::tmpfile()), stream_(dup(STDERR_FILENO)) {
    if (!file_)
        throw std::system_error(errno, std::generic_category(), "no temporary file");
    // Text buffered earlier still belongs to the old stream.
    std::fflush(stderr);
    dup2(fileno(file_), STDERR_FILENO);
}

ErrorStreamCapture::~ErrorStreamCapture() {
    std::fflush(stderr);
    if (stream_ != -1)
        dup2(stream_, STDERR_FILENO);
    close(stream_);
    std::fclose(file_);
}

std::string ErrorStreamCapture::text() const {
    std::fflush(stderr);
    // The file offset is shared with descriptor 2, so it may only move to the end; pread leaves it
    // there.
    std::string text(static_cast<size_t>(lseek(fileno(file_), 0, SEEK_END)), '\0');
    text.resize(static_cast<size_t>(std::max<ssize_t>(0, pread(fileno(file_), text.data(), text.size(), 0))));
    return text;
}

} // namespace platform

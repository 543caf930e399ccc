// Listens to what this process says on its standard error stream.
#pragma once

#include <cstdio>
#include <string>

namespace platform {

// While it lives, everything that the process writes to its standard error stream goes here.
class ErrorStreamCapture {
public:
    ErrorStreamCapture();
    ErrorStreamCapture(const ErrorStreamCapture &) = delete;
    ErrorStreamCapture &operator=(const ErrorStreamCapture &) = delete;
    ~ErrorStreamCapture();

    // What has come so far.
    std::string text() const;

private:
    std::FILE *file_;
    int stream_; // where the text would have gone
};

} // namespace platform

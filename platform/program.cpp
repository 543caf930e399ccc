#include "platform/program.h"

#include <cerrno>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

namespace platform {

bool runProgram(const std::filesystem::path &program, const std::vector<std::string> &arguments) {
    std::vector<char *> argv = {const_cast<char *>(program.c_str())};
    for (const std::string &argument : arguments)
        argv.push_back(const_cast<char *>(argument.c_str()));
    argv.push_back(nullptr);

    pid_t child;
    if (posix_spawn(&child, program.c_str(), nullptr, nullptr, argv.data(), environ) != 0)
        return false;
    int status;
    while (waitpid(child, &status, 0) < 0)
        if (errno != EINTR)
            return errno == ECHILD; // it has ended, and nobody can tell how
    return WIFEXITED(status) && WEXITSTATUS(status) == 0;
}

} // namespace platform

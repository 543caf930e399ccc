/*
 * Starts a program with posix_spawn, its standard error stream sent to a file, and turns the way
 * it ended into true or false.
 */
#include "platform/program.h"

#include <cerrno>
#include <fcntl.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

namespace platform {

bool runProgram(const std::filesystem::path &program, const std::vector<std::string> &arguments,
                const std::filesystem::path &errors) {
    // By custom the first argument is the program itself, and a null pointer has to end the list.
    // posix_spawn doesn't change the strings, which allows the const_cast.
    std::vector<char *> argv = {const_cast<char *>(program.c_str())};
    for (const std::string &argument : arguments)
        argv.push_back(const_cast<char *>(argument.c_str()));
    argv.push_back(nullptr);

    posix_spawn_file_actions_t files;
    if (posix_spawn_file_actions_init(&files) != 0)
        return false;
    pid_t child;
    const bool isStarted = posix_spawn_file_actions_addopen(&files, STDERR_FILENO, errors.c_str(),
                                                            O_WRONLY | O_CREAT | O_TRUNC, 0600) == 0 &&
                           posix_spawn(&child, program.c_str(), &files, nullptr, argv.data(), environ) == 0;
    posix_spawn_file_actions_destroy(&files);
    if (!isStarted)
        return false;
    int status;
    // A signal handler may interrupt the wait, which then starts again.
    while (waitpid(child, &status, 0) < 0)
        if (errno != EINTR)
            return errno == ECHILD; // it has ended, and nobody can tell how
    // An end by a signal counts as a failure, too.
    return WIFEXITED(status) && WEXITSTATUS(status) == 0;
}

} // namespace platform

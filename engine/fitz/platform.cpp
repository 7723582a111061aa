/*
 * Makes and deletes folder trees and runs helper programs, with failures reported as -1. A program
 * is spawned with empty input, then waitFor blocks or polls until it ends and yields its exit
 * code.
 */
#include "engine/fitz/platform.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <csignal>
#include <fcntl.h>
#include <filesystem>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

extern char **environ;

int ofd_make_folder(const char *path)
{
    std::error_code error;
    if (path && *path)
        std::filesystem::create_directories(path, error);
    return path && !error && std::filesystem::is_directory(path, error) ? 0 : -1;
}

int ofd_remove_folder(const char *path)
{
    std::error_code error;
    // symlink_status looks at the link itself, so a link to a folder gives -1, as does a missing
    // path.
    if (!path || !std::filesystem::is_directory(std::filesystem::symlink_status(path, error)))
        return -1;
    std::filesystem::remove_all(path, error);
    return error ? -1 : 0;
}

static int waitFor(pid_t process, int64_t timeout)
{
    using clock = std::chrono::steady_clock;
    const auto end = clock::now() + std::chrono::microseconds(std::max<int64_t>(timeout, 50000));
    int status = 0;
    for (;;) {
        // Without a limit this blocks; with one it gives 0 while the program runs, and the loop
        // sleeps 5 ms between looks.
        const pid_t done = waitpid(process, &status, timeout > 0 ? WNOHANG : 0);
        if (done == process)
            return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
        if (done < 0 && errno != EINTR)
            return -1;
        if (timeout > 0 && clock::now() >= end) {
            kill(process, SIGKILL);
            // Collects the killed child, which would otherwise stay a zombie.
            waitpid(process, &status, 0);
            return -1;
        }
        if (done == 0)
            usleep(5000);
    }
}

int ofd_run_process(const char *const *arguments, int64_t timeout)
{
    if (!arguments || !arguments[0])
        return -1;
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    posix_spawn_file_actions_addopen(&actions, 0, "/dev/null", O_RDONLY, 0);
    // The program inherits output and errors, but no descriptor from 3 up.
    posix_spawn_file_actions_addclosefrom_np(&actions, 3);
    pid_t process = 0;
    const int error = posix_spawnp(
        &process, arguments[0], &actions, nullptr, const_cast<char *const *>(arguments), environ);
    posix_spawn_file_actions_destroy(&actions);
    return error ? -1 : waitFor(process, timeout);
}

// Folders and helper programs. Plain C++: these never raise.
#ifndef ENGINE_FITZ_PLATFORM_H
#define ENGINE_FITZ_PLATFORM_H

#include <cstdint>

int ofd_make_folder(const char *path);   // with its parents; 0 or -1
int ofd_remove_folder(const char *path); // with all it holds, links not followed; 0 or -1

// Runs a program with these arguments (the first is its name or path, the last null), without a shell, and
// waits. Its exit code; -1 when it cannot be started, is ended by a signal, or still runs after the timeout:
// then it is killed. Microseconds; 0 waits without limit, less than 50000 counts as that.
int ofd_run_process(const char *const *arguments, int64_t timeout);

#endif

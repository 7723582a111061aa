#include "engine/fitz/replace_file.h"

#include "engine/fitz/access_rights.h"
#include "engine/fitz/budget.h"
#include "engine/fitz/errors.h"
#include "engine/fitz/steady_file.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <climits>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <dirent.h>
#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>
#include <utility>

namespace {

const size_t flushedFirst = 1 << 20, flushedAtOnce = 8 << 20;

struct new_file {
    int file = -1;
    size_t waiting = 0; // bytes that the system was not yet told to write
    bool begun = false; // it was told once
    bool named = false; // else it vanishes with this process
    struct stat old;    // the target when this began; all zero: there was none
    char target[PATH_MAX];
    char folder[PATH_MAX];
    char temporary[PATH_MAX + 64];
};

[[noreturn]] void raiseSystemError(fz_context *ctx, const char *what, const char *path)
{
    // A long path would leave no room for what comes after it.
    ofd_throw(ctx, OFD_ERROR_GENERIC, "%s: %s: %s", what, strerror(errno), path);
}

// The disk begins while more is to come: flushing takes less time in the end.
void noteWritten(new_file *file, size_t length)
{
    file->waiting += length;
    if (file->waiting < (file->begun ? flushedAtOnce : flushedFirst))
        return;
    file->waiting = 0;
    file->begun = true;
    sync_file_range(file->file, 0, 0, SYNC_FILE_RANGE_WRITE);
}

void writeBytes(fz_context *ctx, void *state, const void *data, size_t length)
{
    new_file *file = static_cast<new_file *>(state);
    noteWritten(file, length);
    if (!kw_write_bytes(file->file, data, length))
        raiseSystemError(ctx, "cannot write", file->target);
}

void seekTo(fz_context *ctx, void *state, int64_t offset, int whence)
{
    const new_file *file = static_cast<new_file *>(state);
    if (lseek(file->file, offset, whence) < 0)
        raiseSystemError(ctx, "cannot write", file->target);
}

int64_t tell(fz_context *, void *state) { return lseek(static_cast<new_file *>(state)->file, 0, SEEK_CUR); }

void cutHere(fz_context *ctx, void *state)
{
    if (ftruncate(static_cast<new_file *>(state)->file, tell(ctx, state)) != 0)
        raiseSystemError(ctx, "cannot write", static_cast<new_file *>(state)->target);
}

fz_stream *readBack(fz_context *ctx, void *state)
{
    return fz_open_file(ctx, static_cast<new_file *>(state)->temporary);
}

void newName(new_file *file)
{
    static std::atomic<unsigned> counter{ 0 };
    snprintf(file->temporary, sizeof file->temporary, "%s.kw-%d-%u", file->folder, int(getpid()), counter++);
}

// Removes what saves left in the folder that were killed at their last step. On a shared disk the process may
// live on another machine, so young files stay.
void clearLeftovers(const char *path)
{
    DIR *folder = opendir(path);
    while (const dirent *found = folder ? readdir(folder) : nullptr) {
        int process = 0;
        unsigned number = 0;
        struct stat info;
        if (sscanf(found->d_name, ".kw-%d-%u", &process, &number) != 2 || process <= 0)
            continue;
        const bool ended = kill(process, 0) != 0 && errno == ESRCH;
        if (ended && fstatat(dirfd(folder), found->d_name, &info, AT_SYMLINK_NOFOLLOW) == 0
            && info.st_mtime < time(nullptr) - 3600)
            unlinkat(dirfd(folder), found->d_name, 0);
    }
    if (folder)
        closedir(folder);
}

// Makes the file beside the target, with the target's access rights.
void create(fz_context *ctx, new_file *file, const char *path)
{
    if (!realpath(path, file->target))
        snprintf(file->target, sizeof file->target, "%s", path);
    struct stat &old = file->old;
    const bool exists = stat(file->target, &old) == 0;
    if (exists && !S_ISREG(old.st_mode) && !S_ISDIR(old.st_mode)) // a pipe or a device is nothing to replace
        ofd_throw(ctx, OFD_ERROR_GENERIC, "%s is no file", file->target);
    if (exists
        && faccessat(AT_FDCWD, file->target, W_OK, AT_EACCESS) != 0) // a folder's owner could replace it
        raiseSystemError(ctx, "cannot write", file->target);
    const char *slash = strrchr(file->target, '/');
    snprintf(file->folder, sizeof file->folder, "%.*s", slash ? int(slash - file->target) + 1 : 2,
        slash ? file->target : "./");
    file->file = open(file->folder, O_RDWR | O_TMPFILE | O_CLOEXEC, 0666);
    snprintf(file->temporary, sizeof file->temporary, "/proc/self/fd/%d", file->file);
    file->named = file->file < 0; // not every file system knows files without a name
    while (file->file < 0) {
        newName(file);
        file->file = open(file->temporary, O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0666);
        if (file->file < 0 && errno != EEXIST)
            raiseSystemError(ctx, "cannot write beside", file->target);
    }
    if (exists)
        kw_copy_access_rights(file->file, file->target, old);
}

// Writing takes as long as the disk does. What another program has put there since then is not ours to
// replace.
void checkTarget(fz_context *ctx, const new_file *file)
{
    const struct stat &old = file->old;
    struct stat now;
    if (!old.st_ino || stat(file->target, &now) != 0
        || (now.st_dev == old.st_dev && now.st_ino == old.st_ino && now.st_size == old.st_size
            && now.st_mtim.tv_sec == old.st_mtim.tv_sec && now.st_mtim.tv_nsec == old.st_mtim.tv_nsec))
        return;
    errno = ETXTBSY;
    raiseSystemError(ctx, "cannot write", file->target);
}

void replaceTarget(fz_context *ctx, new_file *file)
{
    if (fsync(file->file) != 0)
        raiseSystemError(ctx, "cannot write", file->target);
    while (!file->named) {
        char bytes[32];
        snprintf(bytes, sizeof bytes, "/proc/self/fd/%d", file->file);
        newName(file);
        file->named = !linkat(AT_FDCWD, bytes, AT_FDCWD, file->temporary, AT_SYMLINK_FOLLOW);
        if (!file->named && errno != EEXIST)
            raiseSystemError(ctx, "cannot write", file->target);
    }
    checkTarget(ctx, file);
    const int old = open(file->target, O_PATH | O_CLOEXEC); // else renaming takes as long as clearing it away
    const bool renamed = rename(file->temporary, file->target) == 0;
    const int reason = errno;
    if (old >= 0)
        kw_close_unnamed(old);
    errno = reason;
    if (!renamed)
        raiseSystemError(ctx, "cannot write", file->target);
    file->named = false;
    // The new name must be on the disk, too. That it cannot be flushed is no reason to report a failure now.
    const int folder = open(file->folder, O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (folder >= 0) {
        fsync(folder);
        close(folder);
    }
}

void writeAllOf(fz_context *ctx, fz_output *out, int file, int64_t offset, size_t length)
{
    char piece[1 << 15];
    while (length > 0) {
        const ssize_t got = pread(file, piece, std::min(length, sizeof piece), offset);
        if (got == 0 || (got < 0 && errno != EINTR))
            fz_throw(
                ctx, FZ_ERROR_TRYLATER, "cannot copy: %s", got ? strerror(errno) : "the file ends early");
        if (got > 0) {
            fz_write_data(ctx, out, piece, size_t(got));
            offset += got;
            length -= size_t(got);
        }
    }
}

void discard(new_file *file)
{
    if (file->file >= 0)
        close(file->file);
    if (file->named)
        unlink(file->temporary);
}

void writeContent(fz_context *ctx, new_file *file, kw_write_fn *write, void *user)
{
    fz_output *out = fz_new_output(ctx, 1 << 16, file, writeBytes, nullptr, nullptr);
    out->seek = seekTo;
    out->tell = tell;
    out->truncate = cutHere;
    out->as_stream = readBack;
    fz_try(ctx)
    {
        write(ctx, out, user);
        fz_close_output(ctx, out);
        kw_refuse_remains(ctx);
    }
    fz_always(ctx) fz_drop_output(ctx, out);
    fz_catch(ctx) fz_rethrow(ctx);
}

void writeBuffer(fz_context *ctx, fz_output *out, void *user)
{
    fz_write_buffer(ctx, out, static_cast<fz_buffer *>(user));
}

} // namespace

bool kw_write_bytes(int file, const void *data, size_t length)
{
    for (auto at = static_cast<const char *>(data); length > 0;) {
        const ssize_t written = write(file, at, length);
        if (written == 0 || (written < 0 && errno != EINTR))
            return false;
        if (written > 0) {
            at += written;
            length -= size_t(written);
        }
    }
    return true;
}

void kw_replace_file(fz_context *ctx, const char *path, kw_write_fn *write, void *user)
{
    new_file *file = fz_malloc_struct(ctx, new_file);
    file->file = -1;
    fz_try(ctx)
    {
        create(ctx, file, path);
        writeContent(ctx, file, write, user);
        sync_file_range(file->file, 0, 0, SYNC_FILE_RANGE_WRITE);
        clearLeftovers(file->folder); // while the disk writes
        replaceTarget(ctx, file);
    }
    fz_always(ctx)
    {
        discard(file);
        fz_free(ctx, file);
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

void kw_write_from_file(fz_context *ctx, fz_output *out, int file, int64_t offset, size_t length)
{
    if (out->write == writeBytes) {
        fz_flush_output(ctx, out);
        new_file *to = static_cast<new_file *>(out->state);
        // Between some file systems the kernel copies nothing; the rest is written as usual.
        for (ssize_t copied = 1; length > 0 && copied > 0; length -= size_t(copied)) {
            copied = copy_file_range(file, &offset, to->file, nullptr, std::min(length, flushedAtOnce), 0);
            copied = std::max<ssize_t>(copied, 0);
            noteWritten(to, size_t(copied));
        }
    }
    writeAllOf(ctx, out, file, offset, length);
}

void kw_replace_file_with(fz_context *ctx, const char *path, fz_buffer *content)
{
    kw_replace_file(ctx, path, writeBuffer, content);
}

fz_buffer *kw_written_bytes(fz_context *ctx, kw_write_fn *write, void *user)
{
    new_file *file = fz_malloc_struct(ctx, new_file);
    fz_buffer *bytes = nullptr;
    fz_var(bytes);
    fz_try(ctx)
    {
        // A file in memory: some writers go back and read what they wrote.
        snprintf(file->target, sizeof file->target, "bytes");
        file->file = memfd_create(file->target, MFD_CLOEXEC);
        if (file->file < 0)
            raiseSystemError(ctx, "cannot make", file->target);
        snprintf(file->temporary, sizeof file->temporary, "/proc/self/fd/%d", file->file);
        writeContent(ctx, file, write, user);
        bytes = fz_read_file(ctx, file->temporary);
    }
    fz_always(ctx)
    {
        discard(file);
        fz_free(ctx, file);
    }
    fz_catch(ctx) fz_rethrow(ctx);
    return bytes;
}

fz_stream *kw_written_file(fz_context *ctx, kw_write_fn *write, void *user, int64_t size)
{
    new_file *file = fz_malloc_struct(ctx, new_file);
    fz_stream *stream = nullptr;
    fz_var(stream);
    fz_try(ctx)
    {
        snprintf(file->target, sizeof file->target, "a file of its own");
        file->file = kw_new_private_file(size);
        if (file->file < 0 || ftruncate(file->file, 0) != 0)
            raiseSystemError(ctx, "cannot make", file->target);
        snprintf(file->temporary, sizeof file->temporary, "/proc/self/fd/%d", file->file);
        writeContent(ctx, file, write, user);
        stream = kw_open_private_file(ctx, std::exchange(file->file, -1));
    }
    fz_always(ctx)
    {
        discard(file);
        fz_free(ctx, file);
    }
    fz_catch(ctx) fz_rethrow(ctx);
    return stream;
}

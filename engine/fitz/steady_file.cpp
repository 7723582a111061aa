#include "engine/fitz/steady_file.h"

#include "engine/fitz/budget.h"
#include "engine/fitz/errors.h"
#include "engine/fitz/progress.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <linux/magic.h>
#include <mutex>
#include <new>
#include <pthread.h>
#include <semaphore.h>
#include <sys/mman.h>
#include <sys/sendfile.h>
#include <sys/stat.h>
#include <sys/statfs.h>
#include <system_error>
#include <thread>
#include <unistd.h>
#include <unordered_map>

namespace {

const off_t readAtOnce = 1 << 20;
const off_t copiedInMemory = 64 << 20;
const size_t pieceSize = 4 << 20;

struct steady_file {
    int file = -1;
    struct stat opened = {};
    std::atomic<int> copy{ -1 };
    std::atomic<bool> closing{ false };
    std::atomic<bool> held{ false }; // nobody can write before there is a copy
    std::atomic<int> failures{ 0 };
    bool watched = false;
    pthread_t watcher = {};
    sem_t ready = {};
};

// One stream over it.
struct steady_reader {
    steady_file *file;
    bool owns_file;
    std::unordered_map<int64_t, int64_t> sound; // lengths by places
    unsigned char buffer[1 << 15];
};

int wakeUp() { return SIGRTMIN + 9; } // goes to the watching thread alone, which waits for it

// Asks the server, too, where the file lies on one.
bool isUnchanged(const steady_file *file)
{
    struct statx now;
    if (statx(file->file, "", AT_EMPTY_PATH | AT_STATX_FORCE_SYNC, STATX_SIZE | STATX_MTIME, &now) != 0)
        return false;
    return off_t(now.stx_size) == file->opened.st_size && now.stx_mtime.tv_sec == file->opened.st_mtim.tv_sec
        && now.stx_mtime.tv_nsec == file->opened.st_mtim.tv_nsec;
}

void copyAll(steady_file *file)
{
    const off_t size = file->opened.st_size;
    const int copy = kw_new_private_file(size);
    off_t done = 0;
    while (copy >= 0 && done < size && !file->closing) {
        const ssize_t length = sendfile(copy, file->file, &done, std::min(size_t(size - done), pieceSize));
        if (length == 0 || (length < 0 && errno != EINTR))
            break;
    }
    if (done == size && isUnchanged(file))
        file->copy = copy;
    else if (copy >= 0)
        close(copy);
}

// On a stick or a disc: they are pulled out while the document is still open, and what the user has changed
// in it needs its bytes.
bool mayGoAway(const steady_file *file)
{
    const long ntfs = 0x7366746e; // the one kind that the system's header does not name
    struct statfs place;
    if (fstatfs(file->file, &place) != 0)
        return false;
    for (const long kind : { long(MSDOS_SUPER_MAGIC), long(EXFAT_SUPER_MAGIC), ntfs, long(FUSE_SUPER_MAGIC),
             long(ISOFS_SUPER_MAGIC), long(UDF_SUPER_MAGIC) })
        if (long(place.f_type) == kind)
            return true;
    return false;
}

// Lets nobody write into the file before this thread gives it free. False where the system does not do that.
bool holdOffWriters(const steady_file *file)
{
    const f_owner_ex thisThread = { F_OWNER_TID, gettid() };
    return fcntl(file->file, F_SETSIG, wakeUp()) == 0 && fcntl(file->file, F_SETOWN_EX, &thisThread) == 0
        && fcntl(file->file, F_SETLEASE, F_RDLCK) == 0;
}

void *watch(void *state)
{
    const auto file = static_cast<steady_file *>(state);
    sigset_t signals;
    sigemptyset(&signals);
    sigaddset(&signals, wakeUp());
    file->held = !mayGoAway(file) && holdOffWriters(file) && isUnchanged(file);
    sem_post(&file->ready);
    if (file->held)
        while (sigwaitinfo(&signals, nullptr) < 0) { }
    if (!file->closing)
        copyAll(file);
    file->held = false;
    fcntl(file->file, F_SETLEASE, F_UNLCK);
    return nullptr;
}

void startWatching(steady_file *file)
{
    // The thread is born with the signal blocked: one that arrives early would end the process.
    sigset_t all, old;
    sigfillset(&all);
    sem_init(&file->ready, 0, 0);
    pthread_sigmask(SIG_SETMASK, &all, &old);
    file->watched = pthread_create(&file->watcher, nullptr, watch, file) == 0;
    pthread_sigmask(SIG_SETMASK, &old, nullptr);
    while (file->watched && sem_wait(&file->ready) != 0) { }
}

// The system clears away a file whose last name is gone while we wait for close(): as long as copying it
// takes. So a thread waits, one at a time, which nobody but the next one and the end of this library needs.
class Closer {
public:
    ~Closer() { finish(); }
    void close(int file)
    {
        const std::lock_guard<std::mutex> guard(mutex);
        finish();
        try {
            thread = std::thread([file] { ::close(file); });
        } catch (const std::system_error &) {
            ::close(file);
        }
    }

private:
    void finish()
    {
        if (thread.joinable())
            thread.join();
    }
    std::mutex mutex;
    std::thread thread;
};

void closeFile(steady_file *file)
{
    file->closing = true;
    if (file->watched) {
        pthread_kill(file->watcher, wakeUp());
        pthread_join(file->watcher, nullptr);
    }
    if (file->copy >= 0)
        kw_close_unnamed(file->copy);
    if (file->file >= 0)
        kw_close_unnamed(file->file);
    delete file;
}

// ---- the stream ----

int descriptor(const steady_file *file)
{
    const int copy = file->copy;
    return copy >= 0 ? copy : file->file;
}

int readNext(fz_context *ctx, fz_stream *stream, size_t)
{
    const auto reader = static_cast<steady_reader *>(stream->state);
    ssize_t length = 0;
    if (!kw_may_read())
        fz_throw(ctx, FZ_ERROR_TRYLATER, "stopped");
    do
        length = pread(descriptor(reader->file), reader->buffer, sizeof reader->buffer, stream->pos);
    while (length < 0 && errno == EINTR);
    // MuPDF takes any other error for the end of the file, and looks for its objects in what is left.
    if (length < 0 || (!length && stream->pos < reader->file->opened.st_size)) {
        ++reader->file->failures;
        fz_throw(
            ctx, FZ_ERROR_TRYLATER, "read error: %s", length ? strerror(errno) : "the file is cut short");
    }
    stream->rp = reader->buffer;
    stream->wp = reader->buffer + length;
    stream->pos += length;
    return length ? *stream->rp++ : EOF;
}

void seekTo(fz_context *, fz_stream *stream, int64_t offset, int whence)
{
    const auto reader = static_cast<steady_reader *>(stream->state);
    if (whence == SEEK_END)
        offset += reader->file->opened.st_size;
    offset = std::max<int64_t>(offset, 0);
    const int64_t start = stream->pos - (stream->wp - reader->buffer);
    if (offset >= start && offset <= stream->pos) { // still in the buffer
        stream->rp = reader->buffer + (offset - start);
        return;
    }
    stream->pos = offset;
    stream->rp = stream->wp = reader->buffer;
}

void dropReader(fz_context *, void *state)
{
    const auto reader = static_cast<steady_reader *>(state);
    if (reader->owns_file)
        closeFile(reader->file);
    delete reader;
}

fz_stream *openReader(fz_context *ctx, steady_file *file, bool owns_file)
{
    const auto reader = new (std::nothrow) steady_reader;
    if (!reader) {
        if (owns_file)
            closeFile(file);
        ofd_throw(ctx, OFD_ERROR_RESOURCE, "no memory to read the file");
    }
    reader->file = file;
    reader->owns_file = owns_file;
    fz_stream *stream = fz_new_stream(ctx, reader, readNext, dropReader); // drops the reader when it fails
    stream->seek = seekTo;
    stream->rp = stream->wp = reader->buffer;
    return stream;
}

steady_reader *readerOf(const fz_stream *stream)
{
    return stream && stream->next == readNext ? static_cast<steady_reader *>(stream->state) : nullptr;
}

steady_file *fileOf(const fz_stream *stream)
{
    const steady_reader *reader = readerOf(stream);
    return reader ? reader->file : nullptr;
}

} // namespace

int kw_new_private_file(int64_t size)
{
    const char *folder = getenv("TMPDIR");
    int file = -1;
    for (const char *place : { folder, "/var/tmp" }) {
        if (file < 0 && size > copiedInMemory && place && *place)
            file = open(place, O_RDWR | O_TMPFILE | O_CLOEXEC, 0600);
        if (file >= 0 && posix_fallocate(file, 0, size) != 0) {
            close(file);
            file = -1;
        }
    }
    return file >= 0 ? file : memfd_create("document", MFD_CLOEXEC);
}

fz_stream *kw_open_private_file(fz_context *ctx, int file)
{
    const auto steady = new (std::nothrow) steady_file;
    if (!steady || fstat(file, &steady->opened) != 0) {
        close(file);
        delete steady;
        ofd_throw(ctx, OFD_ERROR_RESOURCE, "no memory to read a file");
    }
    steady->copy = file;
    return openReader(ctx, steady, true);
}

void kw_note_sound(const fz_stream *stream, int64_t place, int64_t length)
{
    steady_reader *reader = place > 0 ? readerOf(stream) : nullptr;
    if (reader)
        reader->sound[place] = std::max(reader->sound[place], length);
}

bool kw_is_sound(const fz_stream *stream, int64_t place, int64_t length)
{
    const steady_reader *reader = readerOf(stream);
    if (!reader)
        return false;
    const auto known = reader->sound.find(place);
    return known != reader->sound.end() && known->second >= length;
}

void kw_hand_on_sound(const fz_stream *from, const fz_stream *copy)
{
    const steady_reader *const known = readerOf(from);
    steady_reader *const reader = readerOf(copy);
    if (known && reader)
        reader->sound = known->sound;
}

void kw_close_unnamed(int file)
{
    static Closer closer;
    struct stat now;
    if (fstat(file, &now) == 0 && now.st_nlink == 0 && now.st_size > readAtOnce)
        closer.close(file);
    else
        close(file);
}

fz_stream *kw_open_steady_file(fz_context *ctx, const char *path)
{
    const auto file = new (std::nothrow) steady_file;
    if (!file)
        ofd_throw(ctx, OFD_ERROR_RESOURCE, "no memory to open %s", path);
    // Opening a pipe would wait for somebody who writes into it, and a device has no end.
    struct stat named = {};
    const bool isOther = stat(path, &named) == 0 && !S_ISREG(named.st_mode);
    file->file = isOther ? -1 : open(path, O_RDONLY | O_CLOEXEC);
    if (file->file < 0 || fstat(file->file, &file->opened) != 0) {
        const int reason = errno;
        closeFile(file);
        ofd_throw(ctx, OFD_ERROR_GENERIC, "cannot open: %s: %s", isOther ? "it is no file" : strerror(reason),
            path);
    }
    kw_read_file_of(file->opened.st_size);
    if (file->opened.st_size <= readAtOnce)
        copyAll(file);
    else
        startWatching(file);
    return openReader(ctx, file, true);
}

fz_stream *kw_open_second_reader(fz_context *ctx, const fz_stream *stream)
{
    steady_file *file = fileOf(stream);
    return file ? openReader(ctx, file, false) : nullptr;
}

int kw_steady_descriptor(const fz_stream *stream)
{
    const steady_file *file = fileOf(stream);
    return file ? descriptor(file) : -1;
}

int kw_count_failures(const fz_stream *stream)
{
    const steady_file *file = fileOf(stream);
    return file ? int(file->failures) : 0;
}

bool kw_is_steady(const fz_stream *stream)
{
    const steady_file *file = fileOf(stream);
    return !file || file->held || file->copy >= 0 || isUnchanged(file);
}

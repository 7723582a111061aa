// The library as a whole: its record, log sink and memory.
#include "engine/table/library.h"

#include "engine/fitz/font_list.h"
#include "engine/fitz/identifiers.h"
#include "engine/table/crash_dump.h"
#include "engine/table/kwpw_functions.h"
#include "engine/mupdf/time_limit.h"
#include "engine/pdf/make_ofd.h"

#include <algorithm>
#include <atomic>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <malloc.h>
#include <mutex>
#include <unistd.h>

namespace {

// Of decoded pictures and the like, for a document that is being drawn; most of it is given back afterwards.
// The pictures of one page should find room, else each drawing decodes them anew.
size_t storeLimit()
{
    // With 8 GiB of memory, all / 64 is 128 MiB and stands as it is. Below 4 GiB the floor of 64
    // MiB takes over, above 16 GiB the ceiling of 256 MiB.
    const size_t all = size_t(sysconf(_SC_PHYS_PAGES)) * size_t(sysconf(_SC_PAGESIZE));
    return std::clamp<size_t>(all / 64, 64 << 20, 256 << 20);
}

// Atomic rather than under libraryMutex: kwpw_library_init makes its context while it holds that
// mutex, and a warning from there must still get through passToSink.
std::atomic<kwpw_log_fn> logSink{ nullptr };

std::mutex libraryMutex; // guards what follows; taken after a document's lock
// Null before kwpw_library_init and after the release; that is how the functions below tell
// whether there is a library.
kwpw_library *library;
std::string crashFolder;
bool crashHandlerDisabled;
// Not part of the record, so it can be set before the library starts and outlasts its release.
kwpw_defaults defaults;

void passToSink(void *, const char *message)
{
    // Read once into a local: another thread may set the sink to null between the test and the
    // call.
    if (const kwpw_log_fn sink = logSink)
        sink("warning: %s\n", message);
}

void writeToStandardError(const char *format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    vfprintf(stderr, format, arguments);
    va_end(arguments);
}

void ignoreError(void *, const char *) { }

// The library's own locks, one for each of MuPDF's.
std::mutex contextLocks[FZ_LOCK_MAX];
void lockContext(void *, int lock)
{
    // kw_hold_lock is told after the lock is taken, and in unlockContext before it is given back,
    // so both calls fall within the time that this thread holds it.
    contextLocks[lock].lock();
    kw_hold_lock(1);
}
void unlockContext(void *, int lock)
{
    kw_hold_lock(-1);
    contextLocks[lock].unlock();
}
fz_locks_context locks = { nullptr, lockContext, unlockContext };

fz_context *newContext(const fz_locks_context *locks)
{
    fz_context *ctx = fz_new_context(&kwpw_allocator, locks, storeLimit());
    if (!ctx)
        return nullptr;
    fz_set_warning_callback(ctx, passToSink, nullptr);
    // Whoever catches an error logs it.
    fz_set_error_callback(ctx, ignoreError, nullptr);
    fz_try(ctx)
    {
        fz_register_document_handlers(ctx);
        kw_install_system_fonts(ctx);
    }
    // Whatever fails in the setup looks to the caller like missing memory: null, with the
    // half-made context dropped.
    fz_catch(ctx)
    {
        fz_drop_context(ctx);
        return nullptr;
    }
    fz_set_use_document_css(ctx, 0);
    fz_set_graphics_min_line_width(ctx, 1); // hairlines stay visible at every zoom
    return ctx;
}

// Cuts what doesn't fit and always ends it with a zero: a field of 260 keeps 259 bytes.
void copyText(char *out, size_t size, const char *text) { snprintf(out, size, "%s", text); }

// Sends what the process prints into a file of its own that goes with it.
void redirectOutput()
{
    const char *folder = getenv("TMPDIR");
    std::string name = std::string(folder && *folder ? folder : "/tmp") + "/kwpw-XXXXXX";
    const int file = mkstemp(&name[0]);
    if (file < 0)
        return kwpw_log("[kwpw_library]cannot make a temporary file for the output\n");
    // The open descriptor keeps the file alive without its name; it vanishes once the last copy of
    // the descriptor is closed, even after a crash.
    unlink(name.c_str());
    dup2(file, STDOUT_FILENO);
    dup2(file, STDERR_FILENO);
    close(file);
}

[[noreturn]] void endWithoutMemory(const char *reason)
{
    fprintf(stderr, "fatal error: out of memory%s\n", reason);
    abort();
}

// Runs the change on the library record; without one nothing happens.
template <class Change> kwpw_result changeLibrary(const Change &change)
{
    // The change runs under the mutex, which is not recursive: it must call nothing that takes
    // libraryMutex again, such as kwpw_get_defaults.
    std::lock_guard<std::mutex> guard(libraryMutex);
    if (!library)
        return KWPW_BAD_ARGUMENT;
    change();
    return KWPW_OK;
}

} // namespace

// Without locks, so no two threads may use such a context at the same time.
fz_context *kwpw_new_context() { return newContext(nullptr); }

void kwpw_log(const char *format, ...)
{
    char line[1024];
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(line, sizeof line, format, arguments);
    va_end(arguments);
    passToSink(nullptr, line);
}

kwpw_defaults kwpw_get_defaults()
{
    std::lock_guard<std::mutex> guard(libraryMutex);
    return defaults;
}

void kwpw_set_default_keyword(const char *keyword)
{
    std::lock_guard<std::mutex> guard(libraryMutex);
    defaults.hide_keyword = keyword ? keyword : "";
}

void kwpw_set_default_hide_annots(bool hide)
{
    std::lock_guard<std::mutex> guard(libraryMutex);
    defaults.hide_annots = hide;
}

void kwpw_set_log_callback(kwpw_log_fn log) { logSink = log; }
kwpw_log_fn kwpw_get_log_callback() { return logSink; }

int kwpw_library_init(int load_fonts, int mode)
{
    {
        std::lock_guard<std::mutex> guard(libraryMutex);
        // A second call changes nothing: its mode and load_fonts are not looked at.
        if (library)
            return 0;
        fz_context *ctx = newContext(&locks);
        if (!ctx)
            endWithoutMemory("");
        // Drawing takes and frees large blocks all the time: the system need not clear them anew each time.
        mallopt(M_MMAP_THRESHOLD, 64 << 20);
        mallopt(M_TRIM_THRESHOLD, 128 << 20);
        // A pool for each thread would keep what that one once needed. With two, drawing is as quick.
        mallopt(M_ARENA_MAX, 2);
        // The parentheses clear every field: the font folder starts empty and option_a at 0, which
        // kwpw_making takes as MAKE_ALL.
        library = new kwpw_library();
        library->context = ctx;
        library->locks = &locks;
        library->lock_array = contextLocks;
        copyText(library->version, sizeof library->version, ofd_engine_version);
        // Both crash settings are read only here, so they must be made before the library starts.
        if (!crashHandlerDisabled) {
            kwpw_install_crash_handler(crashFolder.c_str());
            // Serves as a mark only: not null tells kwpw_library_release that there is a handler
            // to remove.
            library->crash_handler = library;
        }
    }
    // Mode 1 sets no sink: unless the caller has given one, log lines go nowhere.
    if (mode == 1)
        redirectOutput();
    else if (!logSink)
        logSink = writeToStandardError;
    kwpw_log("[TQDoc.fix]library version:%s", ofd_engine_version);
    // Outside the block above, since loading the fonts takes libraryMutex again.
    return load_fonts ? kwpw_library_attach_font_list() : 0;
}

kwpw_result kwpw_library_release()
{
    const kwpw_result result = changeLibrary([] {
        if (library->crash_handler)
            kwpw_remove_crash_handler();
        // The record holds the only pointer to the context, so the context goes first. Null
        // afterwards lets kwpw_library_init start anew and makes a second release answer
        // KWPW_BAD_ARGUMENT.
        fz_drop_context(static_cast<fz_context *>(library->context));
        delete library;
        library = nullptr;
    });
    if (result == KWPW_OK)
        kwpw_log("[TQDoc.fix]library release OK!");
    return result;
}

const kwpw_library *kwpw_library_get()
{
    std::lock_guard<std::mutex> guard(libraryMutex);
    // The lock ends with this call, the record with kwpw_library_release: callers must not use the
    // pointer after that.
    return library;
}

kwpw_result kwpw_library_set_option_a(int value)
{
    return changeLibrary([=] { library->option_a = value; });
}

kwpw_result kwpw_library_set_option_b(int value)
{
    return changeLibrary([=] { library->option_b = value; });
}

kwpw_result kwpw_library_set_spare(int value)
{
    return changeLibrary([=] { library->spare = value; });
}

int kwpw_making()
{
    std::lock_guard<std::mutex> guard(libraryMutex);
    return library && library->option_a == 2 ? MAKE_STAMPS_CONTENT : MAKE_ALL;
}

// The locks live as long as the process: nobody can hold one that goes away.
kwpw_result kwpw_library_create_locks()
{
    // Changes nothing, but still answers KWPW_BAD_ARGUMENT while there is no library.
    return changeLibrary([] {});
}

kwpw_result kwpw_library_set_font_folder(const char *folder)
{
    if (!folder)
        return KWPW_BAD_ARGUMENT;
    // Only noted here; the next kwpw_library_load_system_fonts reads the folder.
    return changeLibrary([=] { copyText(library->font_folder, sizeof library->font_folder, folder); });
}

kwpw_result kwpw_library_set_paths(const char *subset_tool, const char *temp_folder)
{
    // Both are checked before either is copied, so a refused call leaves the old paths.
    if (!subset_tool || !temp_folder)
        return KWPW_BAD_ARGUMENT;
    return changeLibrary([=] {
        copyText(library->subset_tool, sizeof library->subset_tool, subset_tool);
        copyText(library->temp_folder, sizeof library->temp_folder, temp_folder);
    });
}

int kwpw_library_load_system_fonts()
{
    std::string folder;
    // Copies the folder out, so that the search for fonts runs without the mutex. Without a
    // library the answer is 0, the same as for no fonts.
    if (changeLibrary([&] { folder = library->font_folder; }) != KWPW_OK)
        return 0;
    int count = kw_load_system_font_list();
    if (!folder.empty())
        count += kw_add_font_folder(folder.c_str());
    kwpw_log("[kwpw_library]got font list len:%d", count);
    return count;
}

int kwpw_library_attach_font_list() { return kwpw_library_load_system_fonts(); }

void kwpw_disable_crash_handler()
{
    std::lock_guard<std::mutex> guard(libraryMutex);
    crashHandlerDisabled = true;
}

int kwpw_set_crash_dump_folder(const char *folder)
{
    std::lock_guard<std::mutex> guard(libraryMutex);
    crashFolder = folder ? folder : "";
    return int(crashFolder.size());
}

int kwpw_crash_test() { return 1; }

void *kwpw_malloc(int size)
{
    // Cleared memory, and one byte for size 0, so that null can only mean failure. A negative size
    // ends the process like missing memory.
    void *block = size < 0 ? nullptr : calloc(1, size ? size_t(size) : 1);
    if (!block)
        endWithoutMemory("");
    return block;
}

void *kwpw_malloc_array(unsigned count, unsigned size) { return kwpw_realloc_array(nullptr, count, size); }

void *kwpw_realloc_array(void *block, unsigned count, unsigned size)
{
    // An empty array is null, and the old block is gone: callers must take over the answer in
    // place of their pointer.
    if (!count || !size) {
        free(block);
        return nullptr;
    }
    // Multiplied in 64 bits: 65536 times 65536 would be 0 in 32 bits, but here exceeds the limit
    // of 2147483647 and ends the process.
    if (uint64_t(count) * size > INT32_MAX)
        endWithoutMemory(" (integer overflow)");
    // Bytes that are added are not cleared, unlike those of kwpw_malloc.
    block = realloc(block, size_t(count) * size);
    if (!block)
        endWithoutMemory("");
    return block;
}

void kwpw_free(void *block) { free(block); }

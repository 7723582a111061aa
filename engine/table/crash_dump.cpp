#include "engine/table/crash_dump.h"

#include <csignal>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <execinfo.h>
#include <fcntl.h>
#include <iterator>
#include <sys/stat.h>
#include <unistd.h>

namespace {

// The handler may call nothing that allocates or locks, so everything it needs stands ready here.
const int signals[] = { SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGABRT };
struct sigaction previous[std::size(signals)];
char dumpFolder[512];
char stack[65536]; // a stack that ran over needs another one
bool installed = false;

void writeText(int file, const char *text)
{
    if (write(file, text, strlen(text)) < 0)
        return; // nobody is left to tell
}

// Appends the number in decimal.
void appendNumber(char *text, long number)
{
    char digits[24];
    int count = 0;
    do {
        digits[count++] = char('0' + number % 10);
    } while ((number /= 10) > 0);
    char *end = text + strlen(text);
    while (count > 0)
        *end++ = digits[--count];
    *end = 0;
}

void restorePrevious()
{
    for (size_t i = 0; i < std::size(signals); ++i)
        sigaction(signals[i], &previous[i], nullptr);
}

void dump(int signal, siginfo_t *, void *)
{
    char name[sizeof dumpFolder + 64];
    strcpy(name, dumpFolder);
    mkdir(name, 0700);
    strcat(name, "/crash-");
    appendNumber(name, getpid());
    strcat(name, "-");
    appendNumber(name, long(time(nullptr)));
    strcat(name, ".txt");
    const int file = open(name, O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC | O_NOFOLLOW, 0600);
    if (file >= 0) {
        char line[64] = "signal ";
        appendNumber(line, signal);
        strcat(line, "\n");
        writeText(file, line);
        void *calls[64];
        backtrace_symbols_fd(calls, backtrace(calls, std::size(calls)), file);
        close(file);
    }
    // The fault comes again at once, and meets whoever was responsible before.
    restorePrevious();
    raise(signal);
}

} // namespace

void kwpw_install_crash_handler(const char *folder)
{
    if (installed)
        return;
    snprintf(dumpFolder, sizeof dumpFolder, "%s", folder && *folder ? folder : ".");
    void *call;
    backtrace(&call, 1); // loads what the handler must not load
    stack_t other = {};
    if (sigaltstack(nullptr, &other) == 0 && (other.ss_flags & SS_DISABLE)) {
        other = {};
        other.ss_sp = stack;
        other.ss_size = sizeof stack;
        sigaltstack(&other, nullptr);
    }
    struct sigaction action = {};
    action.sa_sigaction = dump;
    action.sa_flags = SA_SIGINFO | SA_ONSTACK;
    sigemptyset(&action.sa_mask);
    for (size_t i = 0; i < std::size(signals); ++i)
        sigaction(signals[i], &action, &previous[i]);
    installed = true;
}

void kwpw_remove_crash_handler()
{
    if (installed)
        restorePrevious();
    installed = false;
}

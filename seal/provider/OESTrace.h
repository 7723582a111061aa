// Lines in the platform's log.
#ifndef SEAL_PROVIDER_OESTRACE_H
#define SEAL_PROVIDER_OESTRACE_H

#include <string>

// Of an operation of OESProvider; without a host nobody keeps a log.
void writeTrace(const char *operation, const std::string &message, const char *file = __builtin_FILE(),
    int line = __builtin_LINE());

#endif

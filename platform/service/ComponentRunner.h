// Runs one of the platform's programs for a caller who waits at the other end of standard input and output.
#ifndef PLATFORM_SERVICE_COMPONENTRUNNER_H
#define PLATFORM_SERVICE_COMPONENTRUNNER_H

#include <QString>

// Reads the request, writes the program's reply. Answers 0, or 1 without a reply.
int runComponentProgram(const QString &name);

#endif

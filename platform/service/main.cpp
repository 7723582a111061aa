// yPlatform: the platform's local service. yPlatform -run <component>: runs one of its programs for the
// bridge.
#include <cstring>

#include <QFile>

#include "platform/service/ComponentRunner.h"

int main(int argc, char **argv)
{
    if (argc == 3 && strcmp(argv[1], "-run") == 0)
        return runComponentProgram(QFile::decodeName(argv[2]));
    return 1;
}

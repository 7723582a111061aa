// yPlatform: the platform's local service. yPlatform -run <component>: runs one of its programs for the
// bridge.
#include <cstring>

#include <QCoreApplication>
#include <QFile>

#include "platform/main/PlatformCore.h"
#include "platform/service/ComponentRunner.h"
#include "platform/service/PlatformService.h"

int main(int argc, char **argv)
{
    if (argc == 3 && strcmp(argv[1], "-run") == 0)
        return runComponentProgram(QFile::decodeName(argv[2]));
    const QCoreApplication app(argc, argv);
    const int patienceMs = 5000; // a restart overlaps
    PlatformService service;
    if (!service.listen(PlatformService::CommandPort, PlatformService::ComponentPort, patienceMs)) {
        fputs("yPlatform: 端口已被占用\n", stderr);
        return 1;
    }
    YM_CopyConfigFile();
    return QCoreApplication::exec();
}

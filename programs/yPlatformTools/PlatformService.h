// The platform's local service, as its own tool watches and restarts it.
#ifndef PROGRAMS_YPLATFORMTOOLS_PLATFORMSERVICE_H
#define PROGRAMS_YPLATFORMTOOLS_PLATFORMSERVICE_H

bool isPlatformServiceRunning();
// Asks the running one to end and starts another, which waits for its place. False when it cannot be started.
bool restartPlatformService();

#endif

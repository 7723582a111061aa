// Requests to the platform's plug-ins, as JSON texts, carried out in this process.
#ifndef PLATFORM_BRIDGE_REQUESTS_H
#define PLATFORM_BRIDGE_REQUESTS_H

#include <QByteArray>

// {"plugin":"ISealSignPlugin","fun":"GetSeal","params":["UK00000001","1001"]}
//   -> {"code":"0","reslut":{"code":"0","data":[...]}}
QByteArray carryOut(const QByteArray &request);

#endif

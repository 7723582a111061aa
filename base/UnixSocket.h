// Local sockets in the user's private runtime folder.
#ifndef BASE_UNIXSOCKET_H
#define BASE_UNIXSOCKET_H

#include <QByteArray>

#include "base/KWExport.h"

namespace UnixSocket {

// "<private folder>/<name>"; empty when the name is no plain file name or the folder cannot be trusted.
KW_EXPORT QByteArray path(const QByteArray &name);
KW_EXPORT int listenAt(const QByteArray &path);                 // a descriptor, -1
KW_EXPORT int connectTo(const QByteArray &path, int timeoutMs); // tries until somebody listens there; -1
KW_EXPORT bool sendAll(int socket, const char *bytes, qint64 count);
bool waitReadable(int socket, int timeoutMs); // data or the end

} // namespace UnixSocket

#endif

// Who is at the other end of a connection from this machine.
#ifndef PLATFORM_SERVICE_PEERUSER_H
#define PLATFORM_SERVICE_PEERUSER_H

class QTcpSocket;

bool isOwnUser(const QTcpSocket &socket); // false when it cannot be told

#endif

// The platform's local service: system commands, and answers that one program leaves for another.
#ifndef PLATFORM_SERVICE_PLATFORMSERVICE_H
#define PLATFORM_SERVICE_PLATFORMSERVICE_H

#include "platform/service/LocalServer.h"

class PlatformService : public QObject {
public:
    static const quint16 CommandPort = 6551, ComponentPort = 7089;

    PlatformService();

    // Tries for as long as an ending service may still hold the ports. Port 0: any.
    bool listen(quint16 commandPort, quint16 componentPort, int timeoutMs);
    quint16 commandPort() const { return m_commands.serverPort(); }
    quint16 componentPort() const { return m_components.serverPort(); }

private:
    LocalAnswer command(const LocalRequest &request);
    LocalAnswer component(const LocalRequest &request);

    LocalServer m_commands, m_components;
    QMap<QByteArray, QByteArray> m_answers; // the newest of each component
};

#endif

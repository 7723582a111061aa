// One user of a served class, with the object that is his.
#ifndef AUTOMATION_COMPONENT_KWCOMPONENTSESSION_H
#define AUTOMATION_COMPONENT_KWCOMPONENTSESSION_H

#include <memory>

#include "automation/component/KWComponentChannel.h"
#include "automation/component/KWComponentServer.h"
#include "automation/component/PlacedWindow.h"

class KWComponentSession : public QObject { // deletes itself when its user is gone
public:
    KWComponentSession(QLocalSocket *socket, const KWComponentFactory &factory);
    ~KWComponentSession() override;

private:
    void onMessage(const QJsonObject &message);
    QJsonObject answer(const QJsonObject &request); // "result" or "error"
    QJsonObject create(const QJsonObject &request);
    QJsonObject call(const QJsonValue &member, const QJsonValue &arguments);
    void end();

    KWComponentChannel m_channel;
    KWComponentFactory m_factory; // of the first class that he has asked for
    std::unique_ptr<KWServedObject> m_object;
    std::unique_ptr<PlacedWindow> m_window;
    int m_running = 0; // calls that have not returned: one that waits for a person lets others in
    bool m_wasShown = false;
    int m_endings = 0; // attempts
};

#endif

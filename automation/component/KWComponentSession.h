// One user of a served class, with the object that is his. What he asks for is carried out in the order in
// which he asks, each call whole before the next one begins; only one that waits for a person lets others in.
#ifndef AUTOMATION_COMPONENT_KWCOMPONENTSESSION_H
#define AUTOMATION_COMPONENT_KWCOMPONENTSESSION_H

#include <memory>

#include <QDialog>
#include <QPointer>
#include <QQueue>
#include <QTimer>

#include "automation/component/KWComponentChannel.h"
#include "automation/component/KWComponentServer.h"
#include "automation/component/PlacedWindow.h"

class KWComponentSession : public QObject { // deletes itself when its user is gone
public:
    KWComponentSession(QLocalSocket *socket, const KWComponentFactory &factory);
    ~KWComponentSession() override;

private:
    void onMessage(const QJsonObject &message);
    void goOn(); // with the next request, when it may begin
    bool mayBegin();
    void carryOut(const QJsonObject &request);
    QJsonObject answer(const QJsonObject &request); // "result" or "error"
    QJsonObject create(const QJsonObject &request);
    QJsonObject call(const QJsonValue &member, const QJsonValue &arguments);
    void end();

    KWComponentChannel m_channel;
    KWComponentFactory m_factory; // of the first class that he has asked for
    std::unique_ptr<KWServedObject> m_object;
    std::unique_ptr<PlacedWindow> m_window;
    QQueue<QJsonObject> m_waiting; // requests, in the order in which they came
    QTimer m_look;                 // whether the call that runs lets the next one in
    int m_running = 0;             // calls that have not returned: one that waits for a person lets others in
    QList<QPointer<QDialog>> m_openBefore; // questions that are no doing of the latest of them
    bool m_wasShown = false;
    int m_endings = 0; // attempts
};

#endif

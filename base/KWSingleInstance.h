// One running instance of a program for each user; later starts hand it their messages.
#ifndef BASE_KWSINGLEINSTANCE_H
#define BASE_KWSINGLEINSTANCE_H

#include <QObject>
#include <QString>

#include "base/KWExport.h"

// Part of the identity of programs with windows: who starts one on another display wants to see it there.
KW_EXPORT QString displayName();

// The first object of an identity becomes the instance and stays it while it lives.
class KW_EXPORT KWSingleInstance : public QObject {
    Q_OBJECT
public:
    explicit KWSingleInstance(const QString &identity, QObject *parent = nullptr);
    ~KWSingleInstance() override;

    bool isRunning();                                     // somebody else is the instance
    bool sendMessage(const QString &text, int timeoutMs); // true when the instance has it

signals:
    void messageReceived(QString text);

private:
    void acceptPeer();
    void readPeer(int peer);

    QByteArray m_path;
    int m_lock = -1; // the instance holds the lock on it
    bool m_running = false;
    int m_listener = -1;
};

#endif

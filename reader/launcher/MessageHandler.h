// Carries out what a start of the program asks for: a file, an address or a JSON command.
#ifndef READER_LAUNCHER_MESSAGEHANDLER_H
#define READER_LAUNCHER_MESSAGEHANDLER_H

#include <QJsonObject>
#include <QObject>

class IKWMainWindow;

class MessageHandler : public QObject {
    Q_OBJECT
public:
    explicit MessageHandler(IKWMainWindow *window);

    void handle(const QString &text);

private:
    void handleFileAddress(const QString &text);
    void run(const QByteArray &command);
    void postAnswer(const QByteArray &command, QJsonObject answer);

    IKWMainWindow *m_window;
};

#endif

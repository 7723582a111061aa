// What the login asks the seal platform's core, which works in this process.
#ifndef PROGRAMS_YUSERLOGIN_LOGINPLATFORM_H
#define PROGRAMS_YUSERLOGIN_LOGINPLATFORM_H

#include <QString>
#include <QVector>

class ISealSignPlugin;

struct SubjectEntry { // a key or an account
    QString id, name;
    QString problem; // why it cannot log in
};

struct SealEntry {
    QString id, name;
    QByteArray imageData;  // Base64
    QString width, height; // millimetres
    QString problem;       // why it may not be used
};

// Questions answer with `error` for the user; it stays empty when there is nothing to tell.
class LoginPlatform {
public:
    LoginPlatform(); // without a core, nobody is known and nobody can log in

    QVector<SubjectEntry> keys(QString *error) const;
    SubjectEntry account(const QString &id, QString *error) const;
    QString wrongPin(const QString &id, const QString &pin) const; // "" when it is right
    QVector<SealEntry> seals(const QString &subjectId, QString *error) const;

private:
    QVector<SubjectEntry> subjects(int type, const QString &id, QString *error) const;
    QString errorText(const QString &code, const char *otherwise) const;

    ISealSignPlugin *m_plugin = nullptr;
};

#endif

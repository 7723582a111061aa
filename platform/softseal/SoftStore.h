// The files of a store of certificates, enciphered keys and seals.
#ifndef PLATFORM_SOFTSEAL_SOFTSTORE_H
#define PLATFORM_SOFTSEAL_SOFTSTORE_H

#include <memory>

#include <QByteArray>
#include <QDateTime>
#include <QList>
#include <QString>

#include "base/KWExport.h"
#include "crypto/trust.h"

struct SoftSubject {
    QByteArray id, name, orgName;
    int type = 1; // 1 key, 2 account
};

struct KW_EXPORT SoftSealEntry {
    QByteArray esID, name, subjectId;
    QByteArray data; // DER, or the PNG of a picture-only seal
    QByteArray picture;
    QByteArray creator;
    QDateTime made, from, to;
    int sealDataType = 0, widthMM = 0, heightMM = 0;
    bool isGM() const;
};

// Reads anew what it is asked for, but for the authorities. Without a store everything is empty.
class KW_EXPORT SoftStore {
public:
    static QString defaultPath(); // $SOFTSEAL_STORE, else the user's

    explicit SoftStore(const QString &path = defaultPath());

    bool exists() const;
    bool create(); // the empty folders; false when there is something
    QList<SoftSubject> subjects() const;
    QList<SoftSealEntry> seals(const QByteArray &subjectId) const;
    QByteArray makerCertificate() const;                                         // DER, as the next one
    QByteArray certificate(const QByteArray &subjectId, const char *name) const; // "sign", "encrypt"
    // By root.pem and what lies in trust/: certificates of authorities and their revocation lists, which may
    // be long. Read once and kept until a file changes.
    std::shared_ptr<const trust_store> trust() const;
    std::vector<std::string> makers() const; // who may make seals: maker.pem and those of trust/makers/
    QByteArray keys(const QByteArray &subjectId) const; // to sign, to decipher, to make seals: enciphered PEM

    bool writeAuthority(const char *name, const QByteArray &der); // "root", "maker"
    bool writeSubject(const SoftSubject &subject);
    bool writeCertificate(const QByteArray &subjectId, const char *name, const QByteArray &der);
    bool writeKeys(const QByteArray &subjectId, const QByteArray &pem); // the new ones, or the old ones stay
    bool writeSeal(const SoftSealEntry &seal);
    bool appendLog(const QByteArray &line);

    // Many wrong PINs in a row lock a subject's keys, until its file "wrong-pins" is taken away.
    int triesLeft(const QByteArray &subjectId) const;
    void countPin(const QByteArray &subjectId, bool right);
    QString subjectPath(const QByteArray &subjectId) const;

private:
    QString m_path;
};

// A name that may stand in a path.
KW_EXPORT bool isPlainId(const QByteArray &id);
// The entry of a seal in DER; without data when unreadable.
SoftSealEntry entryOfSeal(const QByteArray &der);

#endif

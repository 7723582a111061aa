// The soft seal: subjects with their keys and seals, signing and verifying.
#ifndef PLATFORM_SOFTSEAL_SOFTSEAL_H
#define PLATFORM_SOFTSEAL_SOFTSEAL_H

#include <QHash>
#include <QMutex>

#include "platform/softseal/ErrorText.h"
#include "platform/softseal/SoftStore.h"
#include "platform/softseal/SubjectKeys.h"

// One a process; any thread may call. Answers 0 or a code for errorText.
class KW_EXPORT SoftSeal {
public:
    static SoftSeal &instance();

    QList<SoftSubject> subjects(int type, const QByteArray &id = {}); // type 0: all
    // Of the subject; without one the chosen subject's, else those from where the user's settings say.
    QList<SoftSealEntry> seals(const QByteArray &subjectId = {});
    // Whose certificates are listed: the chosen subject, else all, with those first whom the user's settings
    // want.
    QList<SoftSubject> certificateHolders();
    bool seal(const QByteArray &esID, SoftSealEntry *out); // of the store, or lately made in this process
    QByteArray holder(const QByteArray &id);  // the subject whose seal or certificate it is; empty: nobody's
    void choose(const QByteArray &subjectId); // empty: no choice
    void chooseNobody();                      // until the next choice no seal is listed
    QByteArray chosen();

    int unlock(
        const QByteArray &subjectId, const QByteArray &pin); // empty id: the chosen, else all that open
    // Asks the user for the PIN; without a subject, who he is, too. `removes`: a seal goes when it is right.
    int login(QByteArray *subjectId, bool removes = false);
    bool isUnlocked(const QByteArray &subjectId);
    void lock(); // all; wipes the keys
    int changePin(const QByteArray &subjectId, const QByteArray &oldPin, const QByteArray &newPin);

    // An operation that needs a locked key asks the user for the PIN.
    int sign(const QByteArray &esID, const QByteArray &property, const QByteArray &digest,
        const QDateTime &time, QByteArray *signedValue);
    int signData(
        const QByteArray &subjectId, const QByteArray &data, QByteArray *signature); // DER of r and s
    int rawSign(const QByteArray &certId, const QByteArray &digest, QByteArray *signedValue);
    int makeSeal(const QByteArray &subjectId, int sealDataType, const QByteArray &name, const QByteArray &png,
        int widthMM, int heightMM, SoftSealEntry *out);

    // Of a seal or without one. With a seal, the value must have been made with it.
    int verify(const QByteArray &digest, const QByteArray &signedValue, const QByteArray &seal = {});
    int certStatus(const QByteArray &certDer, const QDateTime &time);
    // The signer must be the chosen subject, or any of the store without a choice, and his key is needed.
    int cancel(const QByteArray &signedValueOrCert);

    QByteArray errorText(unsigned int code); // UTF-8, never empty

private:
    SoftSeal() = default;
    int needKeys(QByteArray *subjectId, SubjectKeys *keys, bool removes = false);

    QRecursiveMutex m_mutex;
    QByteArray m_chosen;
    QHash<QByteArray, SubjectKeys> m_keys; // unlocked
    QList<SoftSealEntry> m_made;
};

#endif

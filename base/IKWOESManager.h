// The seal providers: libraries that hold seals, certificates and keys, and sign with them.
#ifndef BASE_IKWOESMANAGER_H
#define BASE_IKWOESMANAGER_H

#include <array>
#include <functional>

#include <QByteArray>
#include <QList>
#include <QObject>
#include <QPair>
#include <QString>
#include <QStringList>

#include "base/KWExport.h"

struct KWOESSealData; // these three: document/SealRecords.h
struct stMakeSealData;
struct stSealData;
struct ofd_sign_interface; // engine/table/oes_entries.h

typedef QPair<QByteArray, QByteArray> KWOESItem; // identifier, name; UTF-8
typedef std::array<QByteArray, 13> KWOESTexts;

struct stOESInfo { // one provider; the manager owns it
    QString name;
    ofd_sign_interface *oesEntries = nullptr;
    QList<KWOESItem> seals, signCerts;
    int docKind = 0; // set before a platform fetch
};

struct KWOESCertInfo {
    QByteArray id, name, issuer, subject, validFrom, validTo;
};

// A provider that is null means the current one, except where "all" stands.
class KW_EXPORT IKWOESManager : public QObject {
    Q_OBJECT
public:
    explicit IKWOESManager(QObject *parent = nullptr)
        : QObject(parent)
    {
    }

    virtual int loadProviders() = 0; // once; 0 when there is at least one, -2 when none
    virtual QList<stOESInfo *> providers() = 0;
    virtual stOESInfo *providerByName(const QString &name) = 0;
    virtual stOESInfo *currentProvider() = 0;
    virtual void setCurrentProviderIndex(int index) = 0;
    virtual stOESInfo *defaultProvider() = 0;

    virtual bool loadSealList(stOESInfo *provider = nullptr) = 0; // null: all; true when a provider lists a
                                                                  // seal
    virtual bool getSealDataById(const QByteArray &sealId, KWOESSealData *out, stOESInfo *provider = nullptr)
        = 0;
    virtual bool makeSealData(const stMakeSealData &request, stSealData *out) = 0;

    // A provider that hangs holds up whoever waits for it until he gives up; then he has no answer.
    virtual void giveUp() = 0;
    virtual bool asksUser() = 0; // one has opened a window of its own, and waits for him
    // For what holds a document while a provider is asked: it is broken off where an answer takes long, and
    // on a worker begins again when the answer is there.
    virtual void askBriefly(const std::function<void()> &operation) = 0;

    // For the key that holds this seal or certificate; without one for any that it opens. True, too, when no
    // login is needed.
    virtual bool loginProvider(const QString &pin, const QByteArray &id = {}, stOESInfo *provider = nullptr)
        = 0;
    virtual void logoutProvider(stOESInfo *provider = nullptr) = 0;

    virtual bool hasCertificates(stOESInfo *provider = nullptr) = 0; // null: all; refreshes signCerts
    virtual bool signCertificateInfo(int index, KWOESCertInfo *out, stOESInfo *provider = nullptr) = 0;

    virtual bool setCustomField(const QString &name, const QString &value) = 0; // of "ymarkcloud"
    virtual QString getCustomField(const QString &name) = 0;
    virtual QString appKey() = 0;
    virtual void setAppKey(const QString &key) = 0;
    virtual void setSoftType(const QString &type) = 0;
    virtual int setFileType(int docKind, stOESInfo *provider = nullptr) = 0;

    virtual void setCurrentUKey(const QString &key, stOESInfo *provider = nullptr) = 0; // null: all
    virtual QStringList accountList(int loginModel, stOESInfo *provider = nullptr) = 0; // 1 USB keys, 2
                                                                                        // accounts
    // False when the provider refuses it; four empty texts clear it.
    virtual bool setLoginInfo(const QString &account, const QString &pin, const QString &loginModel,
        const QString &subName, stOESInfo *provider = nullptr)
        = 0;
    virtual void loginInfo(
        QString *account, QString *pin, QString *loginModel, QString *subName, stOESInfo *provider = nullptr)
        = 0;

    virtual void setDisplaySignName(const QString &name) = 0; // shown with new signatures, as the next
    virtual void setSignCompany(const QString &company) = 0;

    // Texts: 0 identifier, 1 name, 3 picture (Base64), 5 and 6 width and height in mm, 12 seal (Base64).
    virtual bool handWrite(stOESInfo *provider, KWOESTexts *out) = 0;
    virtual bool convertSeal(stOESInfo *provider, const QByteArray &sealId, KWOESTexts *out) = 0;
    virtual bool authorizePlatform(stOESInfo *provider) = 0;
    virtual int loadPlatformSeals(stOESInfo *provider) = 0; // may run on a worker while nobody else uses the
                                                            // record

    // Names the key that holds this seal or certificate. Its PIN is remembered for this logon, never in a
    // file.
    virtual QString keyOf(const QByteArray &id, stOESInfo *provider = nullptr) = 0;
    virtual QString rememberedKeyPassword(const QString &key) = 0;
    virtual bool setRememberedKeyPassword(const QString &key, const QString &pin) = 0; // empty forgets

    virtual QString errorMessage(int code, ofd_sign_interface *entries) = 0;
    virtual void reportError(int code, ofd_sign_interface *entries) = 0; // keeps the code, shows the text
    virtual int lastErrorCode() = 0;
};

#endif

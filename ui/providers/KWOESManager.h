// Loads the seal providers and speaks with them through their entry tables.
#ifndef UI_PROVIDERS_KWOESMANAGER_H
#define UI_PROVIDERS_KWOESMANAGER_H

#include <memory>
#include <mutex>
#include <vector>

#include <QHash>
#include <QSet>

#include "base/IKWOESManager.h"

class IKWConfigManager;

// Two readings of a null provider live side by side here: orCurrent() turns it into the current
// one, chosen() into all of them. Find out which one a method uses before relying on the default.
class KW_EXPORT KWOESManager : public IKWOESManager {
    Q_OBJECT
public:
    // The configuration names the default provider; without one it is the first.
    explicit KWOESManager(IKWConfigManager *config = nullptr, QObject *parent = nullptr);
    // Defined out of line because Provider is incomplete in this header, and destroying the
    // unique_ptrs in m_providers needs the full type.
    ~KWOESManager() override;

    int loadProviders() override;
    QList<stOESInfo *> providers() override;
    stOESInfo *providerByName(const QString &name) override;
    stOESInfo *currentProvider() override;
    // Takes the index as it comes, without a look at the list, so code that reads m_current has to
    // reckon with an index that fits no provider.
    void setCurrentProviderIndex(int index) override { m_current = index; }
    stOESInfo *defaultProvider() override;

    bool loadSealList(stOESInfo *provider = nullptr) override;
    bool getSealDataById(
        const QByteArray &sealId, KWOESSealData *out, stOESInfo *provider = nullptr) override;
    bool makeSealData(const stMakeSealData &request, stSealData *out) override;

    void giveUp() override;
    bool asksUser() override;
    void askBriefly(const std::function<void()> &operation) override;

    // To name a provider here the caller has to pass an id as well, {} if there is none.
    bool loginProvider(const QString &pin, const QByteArray &id = {}, stOESInfo *provider = nullptr) override;
    void logoutProvider(stOESInfo *provider = nullptr) override;

    bool hasCertificates(stOESInfo *provider = nullptr) override;
    bool signCertificateInfo(int index, KWOESCertInfo *out, stOESInfo *provider = nullptr) override;

    bool setCustomField(const QString &name, const QString &value) override;
    QString getCustomField(const QString &name) override;
    QString appKey() override { return m_appKey; }
    void setAppKey(const QString &key) override { m_appKey = key; }
    void setSoftType(const QString &type) override { m_softType = type; }
    int setFileType(int docKind, stOESInfo *provider = nullptr) override;

    void setCurrentUKey(const QString &key, stOESInfo *provider = nullptr) override;
    QStringList accountList(int loginModel, stOESInfo *provider = nullptr) override;
    bool setLoginInfo(const QString &account, const QString &pin, const QString &loginModel,
        const QString &subName, stOESInfo *provider = nullptr) override;
    void loginInfo(QString *account, QString *pin, QString *loginModel, QString *subName,
        stOESInfo *provider = nullptr) override;

    void setDisplaySignName(const QString &name) override;
    void setSignCompany(const QString &company) override;

    // From here to loadPlatformSeals() the provider has no default: the caller has to name one.
    bool handWrite(stOESInfo *provider, KWOESTexts *out) override;
    bool convertSeal(stOESInfo *provider, const QByteArray &sealId, KWOESTexts *out) override;
    bool authorizePlatform(stOESInfo *provider) override;
    int loadPlatformSeals(stOESInfo *provider) override;

    QString keyOf(const QByteArray &id, stOESInfo *provider = nullptr) override;
    QString rememberedKeyPassword(const QString &key) override;
    bool setRememberedKeyPassword(const QString &key, const QString &pin) override;

    QString errorMessage(int code, ofd_sign_interface *entries) override;
    void reportError(int code, ofd_sign_interface *entries) override;
    // 0 until a code is stored; fetchOes() also takes 0 for success.
    int lastErrorCode() override { return m_lastError; }

private:
    struct Provider;

    void load(const QString &library);
    QString defaultName() const;
    QList<stOESInfo *> chosen(stOESInfo *provider); // null: all
    // Answers whatever currentProvider() does, so it promises no more than that about null.
    stOESInfo *orCurrent(stOESInfo *provider) { return provider ? provider : currentProvider(); }
    void sayWhoAsks(const ofd_sign_interface *entries) const;
    bool loadSeals(stOESInfo *provider);
    bool loadCertificates(stOESInfo *provider);
    void setFieldOfAll(const char *name, const QString &value);

    // May be null, as the constructor allows, so test it before use.
    IKWConfigManager *m_config;
    // Growth of the vector moves the pointers and not the objects, so addresses inside a Provider
    // stay valid while further libraries are loaded.
    std::vector<std::unique_ptr<Provider>> m_providers;
    QSet<QString> m_files;          // loaded or refused
    // Recursive, so a method that holds it can call another one that locks it too; other threads
    // wait.
    std::recursive_mutex m_loading; // what converts files asks for providers on threads of its own
    bool m_loaded = false;
    int m_current = 0;
    int m_lastError = 0;
    QString m_appKey, m_softType;
    // The values are bytes while the methods take and answer QString, so storing and reading must
    // agree on one encoding.
    QHash<QString, QByteArray> m_keyPasswords; // only where the kernel keeps none
};

#endif

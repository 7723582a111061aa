/*
 * Finds seal providers in shared libraries, fills a table of entry points for each and offers
 * their seals, certificates, logins and accounts to the program. Loading waits for the first call
 * that goes through providers(), and loadProviders does it once, under a lock. An entry that a
 * library lacks stays null, so it is tested before use. Bytes and texts mostly come through
 * fetchOes with a code, 0 for success; a number of failures are kept in m_lastError, and
 * reportError also shows them. The load methods refill a provider's seals and signCerts, on which
 * later lookups by identifier or index rest.
 */
#include "ui/providers/KWOESManager.h"

#include <algorithm>

#include <dlfcn.h>

#include <QCryptographicHash>
#include <QDir>
#include <QImage>

#include "base/IKWConfigManager.h"
#include "base/KWLog.h"
#include "base/KWPaths.h"
#include "base/KWSecret.h"
#include "base/KWText.h"
#include "base/PictureFile.h"
#include "base/PinCache.h"
#include "document/KWPng.h"
#include "document/SealRecords.h"
#include "engine/table/oes_entries.h"
#include "ui/providers/OesCalls.h"
#include "ui/providers/OesGuard.h"
#include "ui/providers/OesThread.h"
#include "seal/format/ESealGM.h"
#include "seal/format/eSeal.h"
#include "seal/format/yCertificate.h"
#include "ui/widgets/Attendance.h"
#include "ui/widgets/KWMessageBox.h"

using Bytes = unsigned char;

// The one provider that setCustomField and getCustomField talk to, found by its exact name.
static const QString cloudProvider = QStringLiteral("ymarkcloud");
// reportError records this code like others but shows no message for it.
static const int userCancelled = 0x0D003021;

// Holds pointers into itself: info.oesEntries points to entries, and entries.params to params. So
// it must stay where it was made; the list holds it by unique_ptr, and growing the list moves only
// that pointer.
struct KWOESManager::Provider {
    stOESInfo info;
    ofd_sign_interface entries{};
    oes_params params{};
    // May be null; giveUp and asksUser skip such a provider.
    OesThread *thread = nullptr;
};

// The thirteen texts of OES_SEAL_TEXTS.
#define TEXT(i) buffers[i], &lengths[i]
// Works only inside a lambda whose parameters are called buffers and lengths, since TEXT names
// them. The array given to fetchOes needs thirteen places, 0 to 12.
#define SEAL_TEXTS                                                                                           \
    TEXT(0), TEXT(1), TEXT(2), TEXT(3), TEXT(4), TEXT(5), TEXT(6), TEXT(7), TEXT(8), TEXT(9), TEXT(10),      \
        TEXT(11), TEXT(12)

KWOESManager::KWOESManager(IKWConfigManager *config, QObject *parent)
    : IKWOESManager(parent)
    , m_config(config)
{
}

KWOESManager::~KWOESManager()
{
    // Wiped here because freeing the memory alone would leave the passwords in it.
    for (QByteArray &pin : m_keyPasswords)
        wipeSecret(&pin);
}

void KWOESManager::load(const QString &library)
{
    // The canonical path resolves links, so a library reached by two paths is loaded once. It is
    // empty for a file that does not exist, as when OESV2_HOME names a folder without the library.
    const QString file = QFileInfo(library).canonicalFilePath();
    if (file.isEmpty() || m_files.contains(file))
        return;
    // Noted before the attempt, so a library that fails is not tried again.
    m_files.insert(file);
    // RTLD_NOW makes a library with unresolved functions fail here and not in the middle of a
    // later call. RTLD_LOCAL keeps its names to itself, which matters because providers export the
    // same ones.
    void *handle = dlopen(QFile::encodeName(file).constData(), RTLD_NOW | RTLD_LOCAL);
    if (!handle) {
        KW_INFO(KWLogSign, QString::fromLocal8Bit(dlerror()));
        return;
    }
    auto provider = std::make_unique<Provider>();
    ofd_sign_interface *entries = &provider->entries;
// The included list expands to one dlsym line per entry, each stored under its own name and type.
// A missing symbol gives null, which is what the tests before later calls look for.
#define OES_ENTRY(type, name, args) entries->name = reinterpret_cast<type(*) args>(dlsym(handle, #name));
#include "engine/table/oes_entries.def"
#undef OES_ENTRY
    entries->params = &provider->params;
    // Has to follow the filling of the table and precede the first call through it: getInfo below
    // is read from the table as this leaves it.
    provider->thread = guardProvider(entries);

    std::array<QByteArray, 4> texts;
    const auto getInfo = entries->OES_GetProviderInfo ? entries->OES_GetProviderInfo
                                                      : entries->OESV4_GetProviderInfo;
    const auto info = [getInfo](auto &buffers, auto &lengths) {
        return getInfo(TEXT(0), TEXT(1), TEXT(2), TEXT(3));
    };
    // With neither entry the library is no provider: the code stays -1, and it is closed again
    // below.
    const int code = getInfo ? fetchOes<Bytes>(&texts, info) : -1;
    if (code != 0) {
        KW_INFO(KWLogSign, QStringLiteral("no seal provider: %1 (%2)").arg(file).arg(code));
        if (code != OES_NO_ANSWER) // else it is still in there
            dlclose(handle);
        return;
    }
    // A null session is a valid state: loadSeals and errorMessage then turn to the entries that
    // need none, where the library has them.
    if (entries->OESV4_OpenSession && entries->OESV4_OpenSession(&entries->session) != 0)
        entries->session = nullptr;
    provider->info.name = QString::fromUtf8(texts[0].constData());
    provider->info.oesEntries = entries;
    m_providers.push_back(std::move(provider));
}

// Without a configuration the name is empty; a name that no provider bears makes the callers fall
// back to the first one.
QString KWOESManager::defaultName() const
{
    return m_config ? m_config->value(QStringLiteral("OES"), QStringLiteral("Default")) : QString();
}

// Answers 0 when there is at least one provider and -2 when there is none, on later calls too.
int KWOESManager::loadProviders()
{
    // Recursive, because providers() below comes back into this method on the same thread; a plain
    // mutex would lock itself out.
    const std::lock_guard<std::recursive_mutex> lock(m_loading);
    if (!m_loaded) {
        // Set before the work, not after it: the nested call from providers() must find it true,
        // or the loading would start over without end.
        m_loaded = true;
        const QString home = qEnvironmentVariable("OESV2_HOME");
        // Loaded before the plugins, so it comes first in the list. The plugins follow by file
        // name, which keeps the order, and with it the fallback to index 0, the same from run to
        // run.
        if (!home.isEmpty())
            load(home + QStringLiteral("/liboes.so"));
        const QDir folder(getInstallPath() + QStringLiteral("/plugins/seal"));
        for (const QString &name : folder.entryList({ QStringLiteral("*.so") }, QDir::Files, QDir::Name))
            load(folder.filePath(name));
        // When the default is not found, providerByName gives null, indexOf gives -1 and qMax
        // turns that into 0, the first provider.
        m_current = qMax(0, providers().indexOf(providerByName(defaultName())));
    }
    return m_providers.empty() ? -2 : 0;
}

// The pointers lead into objects that m_providers owns; callers must not delete them.
QList<stOESInfo *> KWOESManager::providers()
{
    loadProviders();
    QList<stOESInfo *> all;
    for (const auto &provider : m_providers)
        all.append(&provider->info);
    return all;
}

// The comparison is exact, case included; of two providers with the same name the one loaded first
// wins.
stOESInfo *KWOESManager::providerByName(const QString &name)
{
    for (stOESInfo *provider : providers()) {
        if (provider->name == name)
            return provider;
    }
    return nullptr;
}

// Null when there are no providers, since value() answers an index outside the list with a null
// pointer.
stOESInfo *KWOESManager::currentProvider() { return providers().value(m_current); }

// Follows the configuration at the time of the call, while m_current was fixed when the providers
// were loaded; the two can differ.
stOESInfo *KWOESManager::defaultProvider()
{
    stOESInfo *wanted = providerByName(defaultName());
    return wanted ? wanted : providers().value(0);
}

// Here null stands for all providers, whereas the methods that use orCurrent work with a single
// one.
QList<stOESInfo *> KWOESManager::chosen(stOESInfo *provider)
{
    return provider ? QList<stOESInfo *>{ provider } : providers();
}

// Called before a provider is asked for its seals or for handwriting. Both entries are optional,
// and their results are not looked at.
void KWOESManager::sayWhoAsks(const ofd_sign_interface *entries) const
{
    if (entries->OES_SetCustomField)
        entries->OES_SetCustomField("AppKey", m_appKey.toUtf8().constData());
    if (entries->OES_SetSoftType)
        entries->OES_SetSoftType(m_softType.toUtf8().constData());
}

// Needs a provider that is not null. The old list goes first, so seals from an earlier call do not
// remain when the new one fails. True means that there are seals, not merely that the call
// succeeded.
bool KWOESManager::loadSeals(stOESInfo *provider)
{
    ofd_sign_interface *entries = provider->oesEntries;
    provider->seals.clear();
    sayWhoAsks(entries);

    QByteArray list;
    int code = -1;
    // With a session the V4 entry is preferred; without one it is used only if the older entry is
    // missing. A library with both entries whose session did not open is therefore asked through
    // the older one.
    if ((entries->session || !entries->OES_GetSealList) && entries->OESV4_GetSealList)
        code = fetchOes<Bytes>(&list, [&](Bytes *out, int *length) {
            return entries->OESV4_GetSealList(entries->session, out, length);
        });
    else if (entries->OES_GetSealList)
        code = fetchOes<Bytes>(
            &list, [&](Bytes *out, int *length) { return entries->OES_GetSealList(out, length); });
    else
        return false;
    if (code != 0)
        reportError(code, entries);
    provider->seals = oesPairs(list);
    return !provider->seals.isEmpty();
}

bool KWOESManager::loadSealList(stOESInfo *provider)
{
    bool any = false;
    // Cleared so that afterwards it tells of this run; when several providers fail, the last
    // failure remains.
    m_lastError = 0;
    for (stOESInfo *each : chosen(provider))
        any = loadSeals(each) || any;
    return any;
}

// Providers draw their seals as they like; everybody above works with PNG.
static QByteArray asPng(const QByteArray &picture)
{
    // Bytes that already begin with the PNG signature pass unchanged; others are decoded and
    // encoded anew.
    return picture.startsWith("\x89PNG") ? picture : kwPng(pictureOf(picture, false));
}

// The caller must have checked that OES_GetSeal exists. Answers the provider's code, 0 for
// success.
static int sealById(ofd_sign_interface *entries, const QByteArray &id, QByteArray *seal)
{
    return fetchOes<Bytes>(seal,
        [&](Bytes *out, int *length) { return entries->OES_GetSeal(oesBytes(id), id.size(), out, length); });
}

// Two ways to the picture: fetch the seal and have its image made from that data, or ask the V4
// entry by identifier, in which case sealData stays empty. The output is written only on success.
bool KWOESManager::getSealDataById(const QByteArray &sealId, KWOESSealData *out, stOESInfo *provider)
{
    provider = orCurrent(provider);
    ofd_sign_interface *entries = provider ? provider->oesEntries : nullptr;
    // The first way needs both entries; with only one of them the V4 entry has to serve.
    const bool byData = entries && entries->OES_GetSeal && entries->OES_GetSealImage;
    if (!byData && !(entries && entries->OESV4_GetSealImageById))
        return false;
    KWOESSealData seal;
    seal.sealId = sealId;
    // The name comes from the list that was loaded before. If that is empty or lacks the
    // identifier, the name stays empty and the call can still succeed.
    for (const KWOESItem &item : qAsConst(provider->seals)) {
        if (item.first == sealId)
            seal.sealName = item.second;
    }
    // The V4 way has no seal to fetch, so it starts with 0 and goes straight on to the image.
    int code = byData ? sealById(entries, sealId, &seal.sealData) : 0;
    int width = 0, height = 0;
    if (code == 0)
        code = fetchOes<Bytes>(&seal.sealImage, [&](Bytes *bytes, int *length) {
            return byData ? entries->OES_GetSealImage(
                       oesBytes(seal.sealData), seal.sealData.size(), 0, bytes, length, &width, &height)
                          : entries->OESV4_GetSealImageById(entries->session, oesBytes(sealId), sealId.size(),
                              bytes, length, nullptr, nullptr, &width, &height);
        });
    if (code != 0) {
        m_lastError = code;
        return false;
    }
    seal.sealImage = asPng(seal.sealImage);
    seal.widthMM = float(width);
    seal.heightMM = float(height);
    *out = seal;
    return true;
}

// Works with the current provider only. The picture is turned into PNG before it is sent, and the
// result carries that same PNG, not one that the provider drew. The output is untouched on
// failure.
bool KWOESManager::makeSealData(const stMakeSealData &request, stSealData *out)
{
    stOESInfo *provider = currentProvider();
    ofd_sign_interface *entries = provider ? provider->oesEntries : nullptr;
    if (!entries || !entries->OES_MakeSealData)
        return false;
    const QByteArray png = kwPng(request.picture);
    if (png.isEmpty())
        return false;
    std::array<QByteArray, 2> made; // seal, identifier
    const int code = fetchOes<Bytes>(&made, [&](auto &buffers, auto &lengths) {
        return entries->OES_MakeSealData(request.sealName.toUtf8().constData(), oesBytes(png), png.size(),
            request.widthMM, request.heightMM, "PNG", TEXT(0), TEXT(1));
    });
    if (code != 0) {
        m_lastError = code;
        return false;
    }
    stSealData seal;
    seal.oesEntries = entries;
    seal.providerName = provider->name;
    seal.sealData = made[0];
    seal.sealId = made[1];
    seal.sealIdText = QString::fromUtf8(made[1]);
    seal.sealName = request.sealName;
    seal.sealImage = png;
    seal.widthMM = float(request.widthMM);
    seal.heightMM = float(request.heightMM);
    *out = seal;
    return true;
}

// Goes over m_providers itself, as asksUser does: providers() would first load the libraries.
void KWOESManager::giveUp()
{
    for (const auto &provider : m_providers) {
        if (provider->thread)
            provider->thread->giveUp();
    }
}

bool KWOESManager::asksUser()
{
    return std::any_of(m_providers.begin(), m_providers.end(),
        [](const auto &provider) { return provider->thread && provider->thread->asksUser(); });
}

void KWOESManager::askBriefly(const std::function<void()> &operation) { OesThread::askBriefly(operation); }

// True also where there is nothing to log in to: the library has no login entry, or its sign type
// is not 0. On failure the code is in m_lastError; success leaves an older code there, so go by
// the answer.
bool KWOESManager::loginProvider(const QString &pin, const QByteArray &id, stOESInfo *provider)
{
    provider = orCurrent(provider);
    if (!provider)
        return false;
    ofd_sign_interface *entries = provider->oesEntries;
    if (!entries->OES_Login || (entries->OES_GetSignType && entries->OES_GetSignType() != 0))
        return true;
    // Must outlive the call below, which gets pointers into its bytes.
    const KWSecret secret(pin);
    // The login for one seal needs both its entry and an identifier; if either is missing, the
    // general login is used.
    const int code = entries->OES_LoginForSeal && !id.isEmpty()
        ? entries->OES_LoginForSeal(oesBytes(id), id.size(), oesBytes(secret.bytes()), secret.bytes().size())
        : entries->OES_Login(oesBytes(secret.bytes()), secret.bytes().size());
    if (code != 0)
        m_lastError = code;
    return code == 0;
}

void KWOESManager::logoutProvider(stOESInfo *provider)
{
    provider = orCurrent(provider);
    if (provider && provider->oesEntries->OES_Logout)
        provider->oesEntries->OES_Logout();
}

// A failure code is dropped here. loadCertificates and signCertificateInfo notice it when the
// bytes do not open as a certificate.
static QByteArray certificateById(ofd_sign_interface *entries, const QByteArray &id)
{
    QByteArray der;
    if (entries->OESV4_GetCertById)
        fetchOes<Bytes>(&der, [&](Bytes *out, int *length) {
            return entries->OESV4_GetCertById(entries->session, oesBytes(id), id.size(), out, length);
        });
    return der;
}

// By its key usage; without one it serves for everything.
static bool servesForSigning(const yCertificate &certificate)
{
    // One matching use is enough: "Digital Signature, Key Encipherment" passes, "Key Encipherment"
    // alone does not.
    const QByteArray usage = QByteArray::fromStdString(certificate.getKeyUsage());
    return usage.isEmpty() || usage.contains("Digital Signature") || usage.contains("Non-Repudiation");
}

// Fetches each listed certificate and keeps those that open and may sign. Positions in signCerts
// are the indexes that signCertificateInfo takes, so an index from before a reload may mean
// another certificate.
bool KWOESManager::loadCertificates(stOESInfo *provider)
{
    ofd_sign_interface *entries = provider->oesEntries;
    provider->signCerts.clear();
    QByteArray list;
    if (entries->OESV4_GetCertList)
        fetchOes<Bytes>(&list, [&](Bytes *out, int *length) {
            return entries->OESV4_GetCertList(entries->session, out, length);
        });
    for (KWOESItem &item : oesPairs(list)) {
        yCertificate certificate;
        // Opening comes first, as the key usage can be read only from a certificate that has been
        // opened.
        if (!certificate.open(certificateById(entries, item.first)) || !servesForSigning(certificate))
            continue;
        // A certificate listed without a name is shown by its subject.
        if (item.second.trimmed().isEmpty())
            item.second = QByteArray::fromStdString(certificate.getSubjectName());
        provider->signCerts.append(item);
    }
    return !provider->signCerts.isEmpty();
}

bool KWOESManager::hasCertificates(stOESInfo *provider)
{
    bool any = false;
    for (stOESInfo *each : chosen(provider))
        any = loadCertificates(each) || any;
    return any;
}

// The index counts in signCerts, so hasCertificates must have run before. Only identifier and name
// are kept there; the certificate itself is fetched again for its issuer, subject and dates.
bool KWOESManager::signCertificateInfo(int index, KWOESCertInfo *out, stOESInfo *provider)
{
    provider = orCurrent(provider);
    if (!provider || index < 0 || index >= provider->signCerts.size())
        return false;
    const KWOESItem &item = provider->signCerts[index];
    yCertificate certificate;
    if (!certificate.open(certificateById(provider->oesEntries, item.first)))
        return false;
    *out = { item.first, item.second, QByteArray::fromStdString(certificate.getIssuerName()),
        QByteArray::fromStdString(certificate.getSubjectName()),
        timeToText(certificate.getNotBefore()).toUtf8(), timeToText(certificate.getNotAfter()).toUtf8() };
    return true;
}

// True means that the value was handed over; what the provider answers is not looked at.
bool KWOESManager::setCustomField(const QString &name, const QString &value)
{
    stOESInfo *provider = providerByName(cloudProvider);
    if (!provider || !provider->oesEntries->OES_SetCustomField)
        return false;
    provider->oesEntries->OES_SetCustomField(name.toUtf8().constData(), value.toUtf8().constData());
    return true;
}

QString KWOESManager::getCustomField(const QString &name)
{
    stOESInfo *provider = providerByName(cloudProvider);
    QByteArray value;
    if (provider && provider->oesEntries->OES_GetCustomField)
        fetchOes<char>(&value, [&](char *out, int *length) {
            return provider->oesEntries->OES_GetCustomField(name.toUtf8().constData(), out, length);
        });
    return QString::fromUtf8(value.constData());
}

// A provider without this entry gives 0, the same as success.
int KWOESManager::setFileType(int docKind, stOESInfo *provider)
{
    provider = orCurrent(provider);
    return provider && provider->oesEntries->OES_SetFileType ? provider->oesEntries->OES_SetFileType(docKind)
                                                             : 0;
}

void KWOESManager::setCurrentUKey(const QString &key, stOESInfo *provider)
{
    for (stOESInfo *each : chosen(provider)) {
        if (each->oesEntries->OES_SetCurrentUKey)
            each->oesEntries->OES_SetCurrentUKey(key.toUtf8().constData());
    }
}

QStringList KWOESManager::accountList(int loginModel, stOESInfo *provider)
{
    provider = orCurrent(provider);
    if (!provider || !provider->oesEntries->OES_GetUKeyList)
        return {};
    // Not every provider tells the length first: this one call suits all.
    QByteArray list(64 * 1024, '\0');
    // One less than the buffer, 65535 of 65536 bytes, so a zero remains at the end even if the
    // provider fills all it was offered.
    int length = list.size() - 1;
    if (provider->oesEntries->OES_GetUKeyList(loginModel, list.data(), &length) != 0)
        return {};
    QStringList accounts;
    // The accounts are separated by zero bytes. Doubled or closing zeros give empty pieces, which
    // are dropped: "a", 0, "b", 0, 0 becomes two accounts. A negative length counts as 0.
    for (const QByteArray &account : list.left(qMax(0, length)).split('\0')) {
        if (!account.isEmpty())
            accounts.append(QString::fromUtf8(account));
    }
    return accounts;
}

// True also when there is no provider or it takes no login message, so callers can go on without a
// special case.
bool KWOESManager::setLoginInfo(const QString &account, const QString &pin, const QString &loginModel,
    const QString &subName, stOESInfo *provider)
{
    provider = orCurrent(provider);
    const KWSecret secret(pin);
    if (!provider || !provider->oesEntries->OES_SetUSerLoginMessage)
        return true;
    const int code = provider->oesEntries->OES_SetUSerLoginMessage(account.toUtf8().constData(),
        secret.bytes().constData(), loginModel.toUtf8().constData(), subName.toUtf8().constData());
    if (code != 0)
        m_lastError = code;
    // Silence says nothing about the password, so a remembered one is forgotten only after a real
    // refusal.
    if (code != 0 && code != OES_NO_ANSWER)
        forgetRefusedPin(account, pin, loginModel == QLatin1String("2"));
    return code == 0;
}

// All four outputs are written in each case, empty if the provider cannot tell, so none of the
// pointers may be null.
void KWOESManager::loginInfo(
    QString *account, QString *pin, QString *loginModel, QString *subName, stOESInfo *provider)
{
    provider = orCurrent(provider);
    std::array<QByteArray, 4> texts;
    if (provider && provider->oesEntries->OES_GetUSerLoginMessage)
        fetchOes<char>(&texts, [&](auto &buffers, auto &lengths) {
            return provider->oesEntries->OES_GetUSerLoginMessage(TEXT(0), TEXT(1), TEXT(2), TEXT(3));
        });
    *account = QString::fromUtf8(texts[0].constData());
    *pin = QString::fromUtf8(texts[1].constData());
    // Only this copy is wiped; the one in *pin is left to the caller.
    wipeSecret(&texts[1]);
    *loginModel = QString::fromUtf8(texts[2].constData());
    *subName = QString::fromUtf8(texts[3].constData());
}

// Reaches each provider that takes custom fields, unlike setCustomField, which speaks to the cloud
// provider alone.
void KWOESManager::setFieldOfAll(const char *name, const QString &value)
{
    for (stOESInfo *provider : providers()) {
        if (provider->oesEntries->OES_SetCustomField)
            provider->oesEntries->OES_SetCustomField(name, value.toUtf8().constData());
    }
}

void KWOESManager::setDisplaySignName(const QString &name) { setFieldOfAll("DisplaySignName", name); }

void KWOESManager::setSignCompany(const QString &company) { setFieldOfAll("SignCompany", company); }

// A failure is recorded and shown to the user here, while convertSeal only answers false.
bool KWOESManager::handWrite(stOESInfo *provider, KWOESTexts *out)
{
    provider = orCurrent(provider);
    if (!provider || !provider->oesEntries->OES_HandWrite)
        return false;
    sayWhoAsks(provider->oesEntries);
    const int code = fetchOes<char>(
        out, [&](auto &buffers, auto &lengths) { return provider->oesEntries->OES_HandWrite(SEAL_TEXTS); });
    if (code != 0)
        reportError(code, provider->oesEntries);
    return code == 0;
}

bool KWOESManager::convertSeal(stOESInfo *provider, const QByteArray &sealId, KWOESTexts *out)
{
    provider = orCurrent(provider);
    if (!provider || !provider->oesEntries->OES_CommonSeal2GMSeal)
        return false;
    return fetchOes<char>(out, [&](auto &buffers, auto &lengths) {
        // The identifier goes without a length, so it is read up to its first zero byte.
        return provider->oesEntries->OES_CommonSeal2GMSeal(sealId.constData(), SEAL_TEXTS);
    }) == 0;
}

// Null is refused here, not replaced by the current provider. The seals are dropped before the
// request, so they are gone even if it fails; loadPlatformSeals fills the list again.
bool KWOESManager::authorizePlatform(stOESInfo *provider)
{
    if (!provider || !provider->oesEntries->OES_PlatformGetAuth)
        return false;
    provider->seals.clear();
    const int code = provider->oesEntries->OES_PlatformGetAuth();
    if (code != 0)
        reportError(code, provider->oesEntries);
    return code == 0;
}

// Answers the provider's code and shows no message. 0 also comes back when there was nothing to
// ask, so look at the seals to learn whether there are some.
int KWOESManager::loadPlatformSeals(stOESInfo *provider)
{
    if (!provider || !provider->oesEntries->OES_PlatformGetSealList)
        return 0;
    provider->seals.clear();
    QByteArray list;
    const int code = fetchOes<char>(&list, [provider](char *out, int *length) {
        return provider->oesEntries->OES_PlatformGetSealList(out, length);
    });
    provider->seals = oesPairs(list);
    return code;
}

// By its certificate, which stands in all seals that it signs with.
QString KWOESManager::keyOf(const QByteArray &id, stOESInfo *provider)
{
    // The key is the provider's name, a colon and a SHA-256 in hex. Two seals whose first
    // certificate is the same thus share one remembered password.
    provider = orCurrent(provider);
    if (!provider || id.isEmpty())
        return QString();
    const auto isSeal = [&id](const KWOESItem &item) { return item.first == id; };
    QByteArray data;
    // An identifier that is not among the loaded seals is taken for that of a certificate. The
    // seals must therefore be loaded first, or a seal's key comes out differently.
    if (std::none_of(provider->seals.cbegin(), provider->seals.cend(), isSeal)) {
        data = certificateById(provider->oesEntries, id);
    } else if (provider->oesEntries->OES_GetSeal && sealById(provider->oesEntries, id, &data) == 0) {
        // A seal that cannot be read, or that lists no certificate, leaves the data empty; the
        // hash below is then made of the identifier itself.
        const std::unique_ptr<eSeal> seal(ESealGM::createSealByData(data));
        data = QByteArray::fromStdString(seal ? seal->getCertList().value(0) : std::string());
    }
    return provider->name + QLatin1Char(':')
        + QString::fromLatin1(
            QCryptographicHash::hash(data.isEmpty() ? id : data, QCryptographicHash::Sha256).toHex());
}

// Reading and saving must pass the same number to the cache, or a saved password would not be
// found.
static const int keyOfProvider = 2;

// The cache comes first; the copy in memory counts only when the cache has nothing.
QString KWOESManager::rememberedKeyPassword(const QString &key)
{
    const QString kept = readPinCache(key, keyOfProvider);
    return kept.isEmpty() ? QString::fromUtf8(m_keyPasswords.value(key)) : kept;
}

bool KWOESManager::setRememberedKeyPassword(const QString &key, const QString &pin)
{
    // Wipes what an earlier call left in memory, so an old password does not stay behind once the
    // cache takes the new one. A key that is not there yet gets an empty entry.
    wipeSecret(&m_keyPasswords[key]);
    // Memory is used only if the cache did not save it, and such a password lasts no longer than
    // this object.
    if (!savePinCache(key, pin, keyOfProvider))
        m_keyPasswords[key] = pin.toUtf8();
    return true;
}

QString KWOESManager::errorMessage(int code, ofd_sign_interface *entries)
{
    if (!entries || code == 0)
        return {};
    // Answered from here, since the provider that would have to explain the code is the one that
    // is silent.
    if (code == OES_NO_ANSWER)
        return QStringLiteral(OES_NO_ANSWER_TEXT);
    QByteArray message;
    // The step through unsigned int keeps a negative code at 32 bits: -1 becomes 0xFFFFFFFF, where
    // a direct conversion to a 64-bit unsigned long would fill the upper half as well.
    const unsigned long number = static_cast<unsigned int>(code);
    if (entries->session && entries->OESV4_GetErrMessage)
        fetchOes<Bytes>(&message, [&](Bytes *out, int *length) {
            return entries->OESV4_GetErrMessage(entries->session, number, out, length);
        });
    else if (entries->OES_GetErrMessage)
        fetchOes<Bytes>(&message,
            [&](Bytes *out, int *length) { return entries->OES_GetErrMessage(number, out, length); });
    return QString::fromUtf8(message.constData());
}

// The code is recorded even when nothing is shown, which happens after a cancel or when the
// provider has no text for it. Without entries nothing is recorded either.
void KWOESManager::reportError(int code, ofd_sign_interface *entries)
{
    if (!entries)
        return;
    m_lastError = code;
    const QString text = code == userCancelled ? QString() : errorMessage(code, entries);
    if (!text.isEmpty())
        KWMessageBox::showMessage(
            windowInFront(), QStringLiteral("提示"), text, KWMessageBox::Ok, KWMessageBox::Warning);
}

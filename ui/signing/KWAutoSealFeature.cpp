#include "ui/signing/KWAutoSealFeature.h"

#include <cmath>

#include <QPointer>

#include "base/KWLog.h"
#include "base/KWWaiting.h"
#include "base/PictureFile.h"
#include "document/IKWDocSignatureManager.h"
#include "document/IKWDocTextManager.h"
#include "document/IKWDocument.h"
#include "ui/frame/EditGate.h"
#include "ui/frame/IKWFixedChildFrame.h"
#include "ui/signing/KWSealingFeature.h"
#include "ui/signing/SealProviders.h"
#include "ui/view/KWDocViewScene.h"
#include "ui/widgets/Attendance.h"

using Feature = KWAutoSealFeature;

static const QString title = QStringLiteral("提示"), cloudProvider = QStringLiteral("ymarkcloud");
static const char noPlace[] = "没有找到签章位置";

namespace {

// Hosts get no dialog, but can ask for the reason.
bool refuse(const QString &why)
{
    goesUnheard(windowInFront(), why);
    return false;
}

// After a login that failed. The provider knows more than that, such as that the key is locked.
QString loginFailure(const QString &keySN, stOESInfo *provider)
{
    IKWOESManager *manager = sealProviders();
    const auto isListed = [&](int loginModel) {
        return manager->accountList(loginModel, provider).contains(keySN);
    };
    if (provider && !keySN.isEmpty() && !isListed(1) && !isListed(2))
        return QStringLiteral("没有这个密钥");
    const QString why = provider ? manager->errorMessage(manager->lastErrorCode(), provider->oesEntries)
                                 : QString();
    return why.isEmpty() ? QStringLiteral("密码错误") : why;
}

// One host's calls come while an earlier one waits for a provider. They share its login, and the earlier one
// would wait for all that come later: only one at a time does anything.
class Turn {
public:
    Turn() { ++s_taken; }
    ~Turn() { --s_taken; }
    Turn(const Turn &) = delete;
    Turn &operator=(const Turn &) = delete;

    static bool isTaken() { return s_taken > 0; }

private:
    static int s_taken;
};
int Turn::s_taken = 0;

// The host's login, for as long as this lives.
class Login {
public:
    // Without a key, the PIN is that of the seal.
    Login(IKWDocument *document, const std::function<bool()> &isThere, const QString &keySN,
        const QString &pin, int sealIndex = -1)
        : m_isThere(isThere)
    {
        IKWOESManager *manager = sealProviders();
        stOESInfo *provider = manager->currentProvider();
        const bool isNamed = !keySN.isEmpty();
        if (isNamed)
            m_holds = manager->setLoginInfo(keySN, pin, QStringLiteral("1"), QStringLiteral("None"));
        if (m_holds)
            manager->loadSealList(provider);
        if (!isNamed)
            m_holds = manager->loginProvider(
                pin, provider ? provider->seals.value(sealIndex).first : QByteArray());
        if (m_holds)
            return;
        const QString why = loginFailure(keySN, provider);
        if (!goesUnheard(windowInFront(), why) && m_isThere())
            emit document->signatureManager()->addSignatureFail(why); // its user hears of it afterwards
    }
    ~Login()
    {
        sealProviders()->setLoginInfo(QString(), QString(), QString(), QString());
        sealProviders()->logoutProvider();
    }
    Login(const Login &) = delete;
    Login &operator=(const Login &) = delete;

    // Nothing signs without it: the provider would ask the user for his PIN.
    bool holds() const { return m_holds && m_isThere(); }
    bool takeSeal(int index, stSealData *seal) const
    {
        return holds() && (::takeSeal(index, seal) || refuse("没有找到指定的印章")) && m_isThere();
    }

private:
    const Turn m_turn;
    const std::function<bool()> m_isThere;
    bool m_holds = true;
};

// None gets the first seal. A name must not: it would sign with another seal than the host meant.
int sealIndexOf(const QString &text)
{
    bool isNumber = false;
    const int index = text.toInt(&isNumber);
    return isNumber || text.isEmpty() ? index : -1;
}

// "x*y"
bool readPoint(const QString &text, QPointF *point)
{
    const QStringList parts = text.split(QLatin1Char('*'));
    bool isX = false, isY = false;
    *point = QPointF(parts.value(0).toDouble(&isX), parts.value(1).toDouble(&isY));
    return parts.size() == 2 && isX && isY;
}

// A place is told in the log, a text that is looked for is not.
QString placeToLog(const QString &pos)
{
    QPointF point;
    return readPoint(pos, &point) ? pos : kwLengthOf(pos);
}

QPointF middleOf(const stTextChars &hit)
{
    return (hit.first().rect.topLeft() + hit.last().rect.bottomRight()) / 2;
}

} // namespace

// They look at the right themselves, when nobody waits for a provider any more.
KWCommandTable KWAutoSealFeature::commands()
{
    return {
        { "CreateSignature", command(KWRight::None, this, &Feature::createSignature) },
        { "SeriesSignature", command(KWRight::None, this, &Feature::seriesSignature) },
        { "CreateStraddleSignature", command(KWRight::None, this, &Feature::createStraddleSignature) },
        { "CreateSignatureByImage", command(KWRight::None, this, &Feature::createSignatureByImage) },
        { "DeleteSignature", command(KWRight::None, this, &Feature::deleteSignature) },
        { "DestroySignature", command(KWRight::None, this, &Feature::destroySignature) },
        { "AuthSignature", command(KWRight::None, this, &Feature::authSignature) },
    };
}

// Whatever asks a provider may take its time, and the host may close the document meanwhile: then nothing
// here may be touched any more.
std::function<bool()> KWAutoSealFeature::whileThere() const
{
    return [feature = QPointer<const KWAutoSealFeature>(this), asked = QPointer<IKWDocument>(document())] {
        return feature && asked && asked == feature->document();
    };
}

bool KWAutoSealFeature::isPermitted() const
{
    if (Turn::isTaken())
        return refuse("正在等待签章插件，请稍后再试");
    return document() && document()->signatureManager() && ::isPermitted(document(), KWRight::Signs);
}

bool KWAutoSealFeature::mayBegin()
{
    if (!isPermitted())
        return false;
    if (document()->isModified() && waitsForWork(frame())) // such as for the seal that a user has just set
        return refuse(QStringLiteral("文档正在保存，请稍后签章"));
    if (document()->isModified()) {
        frame()->tell(title, QStringLiteral("文档已经修改，请先保存然后签章"));
        return false;
    }
    // Its file would not take the seal, as nobody is there to say whose changes to keep.
    if (isUnattended(frame()) && !document()->foreignFile().isEmpty())
        return refuse("文件已被其他程序或窗口修改，请重新打开后签章");
    const QString refusal = document()->signatureManager()->signingRefusal();
    if (!refusal.isEmpty())
        return refuse(refusal);
    const auto isThere = whileThere();
    const bool loaded = sealProviders()->loadProviders() == 0;
    if (loaded || !isThere())
        return loaded && isThere();
    frame()->tell(title, QStringLiteral("签章插件没有安装或安装失败！"));
    return false;
}

QPointF KWAutoSealFeature::topLeft(const stSealData &seal, QPointF centre) const
{
    return centre
        - QPointF(document()->mmConvertToPx(double(seal.widthMM)),
              document()->mmConvertToPx(double(seal.heightMM)))
        / 2;
}

// Where the middle of each seal goes. All of it is known before the first signature saves the document.
QVector<Feature::Place> KWAutoSealFeature::places(int mode, int page, const QString &pos)
{
    enum { AtText, AtPoint, AtPercent, AtLastText, AtAllBackward, AtAllForward };
    QPointF point;
    if (mode == AtPoint || mode == AtPercent) {
        if (!readPoint(pos, &point))
            return {};
        const QSizeF size = document()->pageSize(page);
        if (mode == AtPercent)
            point = QPointF(size.width() * point.x(), size.height() * point.y()) / 100;
        if (!QRectF(QPointF(), size).contains(point)) // the engine would take the nearest edge
            return {};
        return { { page, point } };
    }
    IKWDocTextManager *text = document()->textManager();
    if (mode < AtText || mode > AtAllForward || !text || pos.isEmpty())
        return {};
    const bool backward = mode == AtLastText || mode == AtAllBackward;
    const bool onOnePage = mode == AtText || mode == AtLastText;
    QVector<Place> found;
    for (int at = page; at >= 1 && at <= document()->pageCount(); at += backward ? -1 : 1) {
        QVector<Place> here;
        for (const stTextChars &hit : text->searchPage(at, pos, false, false))
            here.append({ at, middleOf(hit) });
        if (backward)
            std::reverse(here.begin(), here.end());
        if (onOnePage)
            return here.mid(0, 1);
        found += here;
    }
    return found;
}

// False also when the window has gone meanwhile.
bool KWAutoSealFeature::sign(int page, QPointF corner, const stSealData &seal, int mode)
{
    const auto isThere = whileThere();
    const auto add = [&] {
        return document()->signatureManager()->addSignature(page, corner.x(), corner.y(), seal, mode);
    };
    return frame()->feature<KWSealingFeature>()->signForHost(add) && isThere();
}

// Each place gets its seal, or none does.
bool KWAutoSealFeature::signAll(const QVector<Place> &places, const stSealData &seal)
{
    const auto isThere = whileThere();
    if (places.isEmpty())
        return refuse(noPlace);
    int made = 0;
    while (made < places.size() && sign(places[made].page, topLeft(seal, places[made].point), seal))
        ++made;
    if (isThere() && made < places.size())
        takeBack(made, seal);
    return made == places.size();
}

// Nothing of them was saved yet.
void KWAutoSealFeature::takeBack(int seals, const stSealData &seal)
{
    const auto isThere = whileThere();
    const bool any = seals > 0;
    while (seals > 0 && isThere()
        && document()->signatureManager()->deleteLastSignature(seal, true) == QLatin1String("true"))
        --seals;
    if (!any || !isThere())
        return;
    if (seals == 0)
        document()->changeDocStatus(false); // as it was: only a saved document gets seals
    view()->reloadPages(-1);
}

// Who hears of a failure tries again: then the document must not have the seals already.
bool KWAutoSealFeature::finish(const stSealData &seal, int seals)
{
    const auto isThere = whileThere();
    const bool saved = document()->isCloudFile() || !document()->isModified()
        || frame()->feature<KWSealingFeature>()->signForHost([this] {
               // A draft is sealed where it lies; the frame would ask for a file.
               return document()->isTemporary() ? document()->save()
                                                : frame()->invoke("saveFile", { QString() }).toBool();
           });
    if (isThere() && !saved)
        takeBack(seals, seal);
    else if (isThere())
        view()->reloadPages(-1);
    return saved;
}

int KWAutoSealFeature::createSignature(const QString &keySN, const QString &sealIndex, const QString &pin,
    int mode, int page, const QString &pos, const QString &param)
{
    KW_INFO(KWLogSign, QStringLiteral("CreateSignature: pos %1 area %2").arg(placeToLog(pos), param));
    const bool hasPage = document() && page >= 1 && page <= document()->pageCount();
    if (!(hasPage || refuse(noPlace)) || !mayBegin())
        return -1;
    const int index = sealIndexOf(sealIndex);
    const Login login(document(), whileThere(), keySN, pin, index);
    stSealData seal;
    if (!login.takeSeal(index, &seal))
        return -1;
    const QVector<Place> where = places(mode, page, pos);
    return signAll(where, seal) && finish(seal, where.size()) ? 0 : -1;
}

bool KWAutoSealFeature::signOnPages(
    stSealData seal, int mode, int startPage, int endPage, const QString &pos, bool centred)
{
    const int atPoint = 1, atPercent = 2;
    if ((mode != atPoint && mode != atPercent) || startPage < 1 || endPage < startPage
        || endPage > document()->pageCount())
        return refuse(noPlace);
    const QVector<Place> where = places(mode, startPage, pos);
    if (where.isEmpty())
        return refuse(noPlace);
    seal.placementMode = PlacedOnPages;
    seal.pageRange = QStringLiteral("%1-%2").arg(startPage).arg(endPage);
    const QPointF corner = centred ? topLeft(seal, where.first().point) : where.first().point;
    return sign(startPage, corner, seal);
}

bool KWAutoSealFeature::seriesSignature(const QString &keySN, const QString &sealIndex, const QString &pin,
    int mode, int startPage, int endPage, const QString &pos, const QString &param, int align)
{
    KW_INFO(KWLogSign, QStringLiteral("SeriesSignature: pos %1 area %2").arg(placeToLog(pos), param));
    if (!mayBegin())
        return false;
    const int index = sealIndexOf(sealIndex);
    const Login login(document(), whileThere(), keySN, pin, index);
    stSealData seal;
    return login.takeSeal(index, &seal) && signOnPages(seal, mode, startPage, endPage, pos, align == 0)
        && finish(seal);
}

int KWAutoSealFeature::createSignatureByImage(const QString &keySN, const QString &pin, const QString &image,
    int width, int height, int mode, int startPage, int endPage, const QString &pos, const QString &param)
{
    KW_INFO(KWLogSign, QStringLiteral("CreateSignatureByImage: pos %1 area %2").arg(placeToLog(pos), param));
    if (!mayBegin())
        return -1;
    QByteArray bytes = QByteArray::fromBase64(image.toLatin1());
    stMakeSealData picture;
    picture.picture = QPixmap::fromImage(pictureOf(bytes));
    if (picture.picture.isNull()) {
        QBuffer buffer(&bytes);
        tellHost(frame(), pictureProblem(&buffer));
        return -1;
    }
    const Login login(document(), whileThere(), keySN, pin);
    picture.widthMM = width;
    picture.heightMM = height;
    picture.pictureType = QStringLiteral("PNG");
    picture.makeFromPicture = true;
    stSealData seal;
    return login.holds() && width > 0 && height > 0 && sealProviders()->makeSealData(picture, &seal)
            && login.holds() && signOnPages(seal, mode, startPage, endPage, pos, true) && finish(seal)
        ? 0
        : -1;
}

// How much of the seal each page gets, in percent: that of the first page, or of every one.
bool KWAutoSealFeature::shares(int ratioMode, const QString &ratios, stSealData *seal)
{
    const int firstPageOnly = 2, least = 3, most = 97;
    const auto tell = [this](const char *why) {
        frame()->tell(QStringLiteral("错误"), QString::fromUtf8(why));
        return false;
    };
    const QStringList parts = ratios.split(QLatin1Char(','));
    if (ratioMode == firstPageOnly && ratios.isEmpty())
        return tell("请设置首页占比！");
    int sum = 0;
    for (int i = 0; i < parts.size(); ++i) {
        const int share = parts[i].toInt();
        if (share < least || share > most)
            return tell("印章显示比例必须在3%至97%区间！");
        if (ratioMode == firstPageOnly) {
            seal->firstSideScale = share;
            return true;
        }
        sum += share;
        seal->oneSideSplit += QStringLiteral("%1-%2,").arg(i + 1).arg(share / 100.).toLatin1();
    }
    seal->oneSide = 5;
    return sum == 100 || tell("所有比例之和不是100%！");
}

int KWAutoSealFeature::createStraddleSignature(int sealIndex, const QString &pin, const QString &pos,
    int ratioMode, int pages, const QString &ratios, const QString &area)
{
    KW_INFO(KWLogSign, QStringLiteral("CreateStraddleSignature: pos %1 area %2").arg(placeToLog(pos), area));
    if (!mayBegin())
        return -1;
    const Login login(document(), whileThere(), QString(), pin, sealIndex);
    stSealData seal;
    QPointF centre;
    if (!login.takeSeal(sealIndex, &seal) || !shares(ratioMode, ratios, &seal) || !readPoint(pos, &centre))
        return -1;
    seal.kind = 1;
    seal.oddOrEven = pages - 1;
    return sign(0, centre, seal, 1) && finish(seal) ? 0 : -1;
}

static QByteArray lastSealId(IKWDocSignatureManager *signatures)
{
    signatures->loadAllSignV2(providerRefs());
    for (int i = 0; i < signatures->recordCount(); ++i) {
        const stSignInfo record = signatures->recordAt(i);
        if (signatures->isLastSignature(record.signature))
            return record.sealId.toUtf8();
    }
    return {};
}

// Without the PIN of the signer's key, the provider asks the user for it.
bool KWAutoSealFeature::deleteSignature(const QString &keySN, const QString &pin)
{
    if (!isPermitted())
        return false;
    IKWOESManager *manager = sealProviders();
    stOESInfo *provider = manager->providerByName(cloudProvider);
    if (!provider) {
        frame()->tell(title, QStringLiteral("没有找到对应的签章插件，无法删除该签章！"));
        return false;
    }
    const Turn turn;
    const auto isThere = whileThere();
    IKWDocSignatureManager *signatures = document()->signatureManager();
    if (!keySN.isEmpty())
        manager->setCurrentUKey(keySN, provider);
    const QByteArray id = keySN.isEmpty() ? lastSealId(signatures) : QByteArray();
    const bool mayTry = pin.isEmpty() // then the provider asks the user for it
        ? isThere() && !goesUnheard(frame(), QStringLiteral("需要钥匙密码"))
        : manager->loginProvider(pin, id, provider) || refuse(loginFailure(keySN, provider));
    const QString result = mayTry && isThere()
        ? signatures->deleteLastSignature(providerRecord(provider), true)
        : QString();
    manager->setCurrentUKey(QString(), provider);
    manager->logoutProvider(provider);
    if (isThere())
        view()->reloadPages(-1);
    return result == QLatin1String("true");
}

bool KWAutoSealFeature::destroySignature()
{
    KW_INFO(KWLogSign, QStringLiteral("DestroySignature"));
    if (!isPermitted())
        return false;
    const Turn turn;
    const auto isThere = whileThere();
    IKWDocSignatureManager *signatures = document()->signatureManager();
    signatures->deleteAllSignature(providerRefs());
    for (stOESInfo *provider : sealProviders()->providers())
        sealProviders()->logoutProvider(provider);
    if (!isThere())
        return false;
    view()->reloadPages(-1);
    return signatures->getSignCount() == 0;
}

// The provider cancels the seal; the signature stays. The handle must be that of a listed signature.
bool KWAutoSealFeature::authSignature(qlonglong handle, const QString &text)
{
    KW_INFO(KWLogSign, QStringLiteral("AuthSignature"));
    IKWDocSignatureManager *signatures = isPermitted() ? document()->signatureManager() : nullptr;
    const Turn turn;
    for (int i = 0; signatures && i < signatures->recordCount(); ++i) {
        const stSignInfo record = signatures->recordAt(i);
        if (reinterpret_cast<qlonglong>(record.signature) != handle)
            continue;
        stOESInfo *provider = sealProviders()->providerByName(record.providerName);
        if (!provider)
            provider = sealProviders()->providerByName(cloudProvider);
        const bool cancelled = provider
            && signatures->cancelSeal(record.signature, text, providerRecord(provider));
        if (provider)
            sealProviders()->logoutProvider(provider);
        return cancelled;
    }
    return false;
}

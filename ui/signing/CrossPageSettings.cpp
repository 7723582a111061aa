/*
 * Keeps how a seal is divided over the edges of pages, and sees to it that the division suits a
 * document. crossPageSettingsFit() is the check: it reads the kept settings, tries to divide anew
 * for the page count, and otherwise sends the user to a settings window behind the platform
 * bridge. Settings pass between these steps through the platform's settings file, so a change
 * counts once write() has run. fill() puts them into the seal's record.
 */
#include "ui/signing/CrossPageSettings.h"

#include <QJsonDocument>
#include <QJsonObject>
#include <QPointer>
#include <QVariant>
#include <QWidget>

#include "base/IKWGlobalManager.h"
#include "base/KWXmlConfig.h"
#include "base/PlatformBridge.h"
#include "document/SealRecords.h"
#include "seal/format/SealSplit.h"
#include "ui/widgets/KWLongWork.h"
#include "ui/widgets/KWMessageBox.h"

// An empty split stands for settings never made, and the other keys are then not read. A number
// that cannot be read becomes 0.
CrossPageSettings CrossPageSettings::read()
{
    KWXmlConfig file = platformSettings();
    const auto text = [&](const char *key) { return QString::fromStdString(file.value("CrossPage", key)); };
    CrossPageSettings kept;
    const QString split = text("OneSideSplit");
    if (split.isEmpty())
        return kept; // never set
    kept.split = split;
    kept.oddOrEven = text("OddOrEven").toInt();
    kept.oneSide = text("OneSide").toInt();
    kept.firstSideScale = text("FirstSideScale").toInt();
    return kept;
}

void CrossPageSettings::write() const
{
    KWXmlConfig file = platformSettings();
    file.setValue("CrossPage", "OddOrEven", std::to_string(oddOrEven));
    file.setValue("CrossPage", "OneSide", std::to_string(oneSide));
    file.setValue("CrossPage", "OneSideSplit", split.toStdString());
    file.setValue("CrossPage", "FirstSideScale", std::to_string(firstSideScale));
}

// Of 5 pages, 5 take part for oddOrEven 0, 3 for 1, and 2 otherwise. Parts are counted by their
// commas, so the last one needs a comma too: "30,30,40," has three. One seal over the pages needs
// exactly as many parts as pages; the other way needs at least two. With fewer than two pages
// nothing fits.
bool CrossPageSettings::fits(int pageCount) const
{
    const int pages = oddOrEven == 0 ? pageCount : oddOrEven == 1 ? (pageCount + 1) / 2 : pageCount / 2;
    const int parts = split.count(QLatin1Char(','));
    return pages >= 2 && (oneSide != 0 ? parts == pages : parts >= 2);
}

// Replaces the split even when the answer is false, and leaves it to the caller to write it.
bool CrossPageSettings::divideFor(int pageCount)
{
    split = QString::fromLatin1(splitText(splitSeal(keptSealPlan(pageCount))));
    return fits(pageCount);
}

QString CrossPageSettings::pagesText(int oddOrEven)
{
    static const char *const pages[] = { "所有页", "奇数页", "偶数页" };
    // Values out of range take the nearest text.
    return QString::fromUtf8(pages[qBound(0, oddOrEven, 2)]);
}

QString CrossPageSettings::wayText(bool oneSeal)
{
    return oneSeal ? QStringLiteral("一个印章分到各页") : QStringLiteral("相邻两页合成一个印章");
}

void CrossPageSettings::choose(bool oneSeal, int pageCount)
{
    CrossPageSettings settings = read();
    settings.oneSide = oneSeal;
    // Written before dividing, since divideFor() hands on nothing but the page count and the
    // choice would not reach the kept plan.
    settings.write();
    KWXmlConfig file = platformSettings();
    const auto divideBy = [&](SealWay way) {
        file.setValue(crossPageSection, "OneSideStrategy", std::to_string(way - FirstThenEven));
        return settings.divideFor(pageCount);
    };
    // For one seal, up to three ways are tried: the kept one, then Even, then EvenCycles with 10
    // pages for each seal. The last result is written without a check, so crossPageSettingsFit()
    // may still have to ask.
    if (!settings.divideFor(pageCount) && oneSeal && !divideBy(Even)) {
        file.setValue(
            crossPageSection, "OneSideStrategy4", "10"); // pages for each seal: parts that can be seen
        divideBy(EvenCycles);
    }
    settings.write();
}

void CrossPageSettings::fill(stSealData *record) const
{
    record->kind = 1;
    record->oddOrEven = oddOrEven;
    // The record gets 5 for any setting other than 0, not the setting itself.
    record->oneSide = oneSide != 0 ? 5 : 0;
    record->firstSideScale = firstSideScale;
    record->reservedCross = 0;
    record->oneSideSplit = split.toLatin1();
}

// True for Yes alone. A box with just an Ok button thus answers false, which lets
// changeCrossPageSettings() return it as its failure.
static bool tell(QWidget *parent, const char *text, int buttons = KWMessageBox::Ok)
{
    return KWMessageBox::showMessage(
               parent, QStringLiteral("提示"), QString::fromUtf8(text), buttons, KWMessageBox::Information)
        == KWMessageBox::Yes;
}

bool changeCrossPageSettings(QWidget *parent, int pageCount)
{
    PlatformBridgeApi *bridge = kwGlobal() ? kwGlobal()->platformBridge() : nullptr;
    if (!bridge || !bridge->yRPCInvokeComponent)
        return tell(parent, "没有安装骑缝章设置程序，无法更改骑缝方式。");
    CrossPageSettings settings = CrossPageSettings::read();
    // The settings window says pageRange for what is oddOrEven here, in the request as in the
    // answer.
    const QByteArray request = QStringLiteral(
        R"({"ymUnit":"ymSealCrossPageWndSet","param":{"pageCount":%1,"pageRange":%2,"OneSide":%3}})")
                                   .arg(pageCount)
                                   .arg(settings.oddOrEven)
                                   .arg(settings.oneSide)
                                   .toLatin1();
    QByteArray reply;
    doLongWork(parent->window(), QStringLiteral("请在设置窗口中完成设置"),
        [&] { reply = bridge->yRPCInvokeComponent(request.constData(), 0); });
    const QJsonObject answer = QJsonDocument::fromJson(reply).object();
    const QVariantMap data = answer.value(QStringLiteral("data")).toObject().toVariantMap();
    // Compared as text, so that 0 and "0" both count as success; a reply that is no JSON has no
    // ret and is refused. The kept settings then stay as they were.
    if (answer.value(QStringLiteral("ret")).toVariant().toString() != QLatin1String("0") || data.isEmpty())
        return false;
    settings.oddOrEven = data.value(QStringLiteral("pageRange")).toInt();
    settings.oneSide = data.value(QStringLiteral("OneSide")).toInt();
    settings.firstSideScale = data.value(QStringLiteral("FirstSideScale")).toInt();
    settings.split = data.value(QStringLiteral("OneSideSplit")).toString();
    settings.write();
    return true;
}

bool crossPageSettingsFit(QWidget *parent, int pageCount)
{
    // The parent may be deleted while a message or the settings window is open, so it is checked
    // again after the message and at the end.
    const QPointer<QWidget> alive(parent);
    while (alive && !CrossPageSettings::read().fits(pageCount)) {
        CrossPageSettings settings = CrossPageSettings::read();
        // A new division is tried before the user is troubled. If he does change the settings, the
        // loop reads and checks them again, until they fit or he declines.
        if (settings.divideFor(pageCount)) {
            settings.write();
            break;
        }
        if (!tell(parent, "骑缝章策略与文档页码不匹配，请重新设置骑缝章策略!",
                KWMessageBox::Yes | KWMessageBox::No)
            || !alive || !changeCrossPageSettings(parent, pageCount))
            return false;
    }
    return alive;
}

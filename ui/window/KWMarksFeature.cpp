/*
 * Puts marks on the pages and takes them off, either for a host that sends named commands or for
 * the user through a ribbon control. Each of these actions first fetches the watermark manager of
 * the open document and gives up when there is none. The marks are kept by that manager, so a
 * change there has to be followed by a reload of the view before the pages can show it. The user's
 * removal ends in the same clearing that a host can ask for.
 */
#include "ui/window/KWMarksFeature.h"

#include <QXmlStreamReader>

#include "base/KWLog.h"
#include "document/IKWDocWatermarkManager.h"
#include "document/IKWDocument.h"
#include "ui/panel/KWNaviPanel.h"
#include "ui/view/KWDocViewScene.h"
#include "ui/widgets/KWMessageBox.h"
#include "ui/window/EditGate.h"
#include "ui/window/KWFixedChildFrame.h"

using Feature = KWMarksFeature;

KWCommandTable KWMarksFeature::commands()
{
    return {
        { "addBarCode",
            command([this](const QString &text, int page, int x, int y, int unused1, int unused2, int opacity,
                        bool barCode, int rotation) {
                if (barCode) // nothing makes bar codes yet: the host must not take it for done
                    return QVariant(false);
                addBarCode(text, page, x, y, unused1, unused2, opacity, barCode, rotation);
                // Both ways out of the lambda return a QVariant, because its deduced return type
                // must be the same for each return.
                return QVariant();
            }) },
        { "addTrackInfo", command([this](const QString &xml) { addTrackInfo(xml); }) },
        { "clearTrackInfo", command(this, &Feature::clearTrackInfo) },
    };
}

KWControlTable KWMarksFeature::controls()
{
    // The right is tied to the control; the dialog asks mayEdit as well before it removes
    // anything.
    return { { "ribb_btn_page_watermark_mng",
        control(this, &Feature::triggeredWatermarkMngDialog).needs(KWRight::Marks) } };
}

void KWMarksFeature::addBarCode(
    const QString &text, int page, int x, int y, int, int, int opacity, bool barCode, int rotation)
{
    IKWDocWatermarkManager *watermarks = document() ? document()->watermarkManager() : nullptr;
    if (!watermarks || barCode) // nothing makes bar codes yet
        return;
    KWWatermarkParam mark;
    mark.type = 1;
    mark.alignment = 5;
    mark.offsetX = x;
    mark.offsetY = y;
    // Opacity comes in as a percentage and is kept as a fraction: 50 becomes 0.5.
    mark.opacity = float(opacity) / 100;
    mark.scale = 1;
    mark.rotation = float(rotation);
    mark.pages = QString::number(page);
    // QPixmap reads the text as the name of an image file. When that cannot be loaded the pixmap
    // is null, and neither a mark is added nor the page reloaded.
    mark.image = QPixmap(text);
    if (!mark.image.isNull() && watermarks->addWatermark(mark, 0))
        view()->reloadPages(page);
}

// <parameter name="..." value="..."/>; names in any case, and reading ends at the first error.
static QHash<QString, QString> parameters(const QString &xml)
{
    QHash<QString, QString> values;
    QXmlStreamReader reader(xml);
    while (!reader.atEnd()) {
        // The element name must match exactly; only the value of its name attribute is lowered, so
        // callers look up keys in small letters. A repeated name keeps its last value.
        if (reader.readNext() == QXmlStreamReader::StartElement
            && reader.name() == QLatin1String("parameter"))
            values[reader.attributes().value("name").toString().toLower()] = reader.attributes()
                                                                                 .value("value")
                                                                                 .toString();
    }
    // After an error this still holds the parameters read before it.
    return values;
}

// Gives the XML back unchanged on every path; the addTrackInfo command drops that result.
QString KWMarksFeature::addTrackInfo(const QString &xml)
{
    IKWDocWatermarkManager *watermarks = document() ? document()->watermarkManager() : nullptr;
    if (!watermarks)
        return xml;
    // A missing parameter reads as an empty string, and so as 0 where a number is wanted. An alpha
    // of 50 gives opacity 0.5 and a scale of 150 gives 1.5, but without them both are 0.
    const QHash<QString, QString> values = parameters(xml);
    KWWatermarkParam mark;
    mark.type = values["type"].toInt();
    mark.alignment = values["alignmode"].toInt();
    mark.offsetX = values["offsetx"].toInt();
    mark.offsetY = values["offsety"].toInt();
    mark.opacity = float(values["alpha"].toInt()) / 100;
    mark.scale = float(values["scale"].toInt()) / 100;
    mark.rotation = float(values["rotate"].toInt());
    mark.color = QColor(values["color"]);
    mark.pages = values["pages"];
    mark.creator = values["creator"];
    mark.text = values["text"];
    mark.fontName = values["fontname"];
    mark.fontSize = values["fontsize"].toInt();
    mark.image.loadFromData(values["img"].toUtf8());
    watermarks->addWatermark(mark, 1);
    // A printable mark is added a second time under the other number, besides the first and not
    // instead of it.
    if (values["printable"].toInt() == 1)
        watermarks->addWatermark(mark, 2);
    // The pages come as text from the XML, so there is no single page number to pass as addBarCode
    // does.
    view()->reloadPages(-1);
    panel()->refreshPanel();
    return xml;
}

void KWMarksFeature::clearTrackInfo()
{
    IKWDocWatermarkManager *watermarks = document() ? document()->watermarkManager() : nullptr;
    if (!watermarks)
        return;
    watermarks->clearRuntimeWatermarks();
    watermarks->clearPrintWatermarks();
    view()->reloadPages(-1);
    panel()->refreshPanel();
}

void KWMarksFeature::triggeredWatermarkMngDialog()
{
    IKWDocWatermarkManager *watermarks = document() ? document()->watermarkManager() : nullptr;
    // The order matters: without a manager the user is not asked, and mayEdit is consulted only
    // after a Yes.
    if (!watermarks
        || KWMessageBox::showMessage(frame(), QStringLiteral("提示"), QStringLiteral("是否清除所有水印"),
               KWMessageBox::Yes | KWMessageBox::No, KWMessageBox::Question)
            != KWMessageBox::Yes
        || !mayEdit(frame()->mainWindow(), document(), "PermsWatermark"))
        return;
    watermarks->clearWatermark();
    // Comes after clearWatermark because it also reloads the view and refreshes the panel, which
    // then covers both removals.
    clearTrackInfo();
    panel()->refreshThumbnails();
    KW_INFO(KWLogCommand, QStringLiteral("清空水印"));
}

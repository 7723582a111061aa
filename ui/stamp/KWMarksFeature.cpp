/*
 * Puts text, picture and bar code marks on the pages, for hosts through commands and for the user
 * through two buttons. AddWaterMark(), PrintWaterMark(), InsertImageExt() and antiFake() fill a
 * KWWatermarkParam and pass it to addMark(), which checks the pages, adds the mark and reloads the
 * view; addBarCode() and addTrackInfo() call the watermark manager themselves. The kind decides
 * where a mark counts: 0 in the document, 1 while viewing, 2 on paper. There may be no document,
 * so the methods test for one or leave that to addMark().
 */
#include "ui/stamp/KWMarksFeature.h"

#include <QDomDocument>
#include <QPointer>
#include <QRegularExpression>
#include <QXmlStreamReader>

#include "base/IKWGlobalManager.h"
#include "base/KWLog.h"
#include "base/PictureFile.h"
#include "document/IKWDocWatermarkManager.h"
#include "document/IKWDocument.h"
#include "ui/frame/EditGate.h"
#include "ui/frame/IKWFixedChildFrame.h"
#include "ui/frame/IKWMainWindow.h"
#include "ui/panel/KWNaviPanel.h"
#include "ui/stamp/KWAntiFakeDialog.h"
#include "ui/stamp/KWBarCode.h"
#include "ui/view/KWDocViewScene.h"
#include "ui/widgets/Attendance.h"
#include "ui/widgets/KWMessageBox.h"

using Feature = KWMarksFeature;

// The commands that need the Marks right add kind 0 to the document. Those with None deal only
// with kinds 1 and 2, which do not belong to its content.
KWCommandTable KWMarksFeature::commands()
{
    return {
        { "addBarCode", command(KWRight::Marks, this, &Feature::addBarCode) },
        { "addTrackInfo", command(KWRight::None, this, &Feature::addTrackInfo) },
        { "clearTrackInfo", command(KWRight::None, this, &Feature::clearTrackInfo) },
        { "AddWaterMark", command(KWRight::Marks, this, &Feature::AddWaterMark) },
        { "PrintWaterMark", command(KWRight::None, this, &Feature::PrintWaterMark) },
        { "InsertImageExt", command(KWRight::Marks, this, &Feature::InsertImageExt) },
    };
}

KWControlTable KWMarksFeature::controls()
{
    return {
        { "ribb_btn_page_watermark_mng",
            control(this, &Feature::triggeredWatermarkMngDialog).needs(KWRight::Marks) },
        { "ribb_btn_handle_antifake",
            control(this, &Feature::triggeredAntiFakeDialog).needs(KWRight::Marks) },
    };
}

void KWMarksFeature::addBarCode(
    const QString &text, int page, int x, int y, int, int, int opacity, bool barCode, int rotation)
{
    if (!document() || !document()->watermarkManager())
        return;
    KWWatermarkParam mark;
    mark.type = PictureMark;
    mark.alignment = 5;
    mark.offsetX = x;
    mark.offsetY = y;
    mark.opacity = float(opacity) / 100;
    mark.scale = 1;
    mark.rotation = float(rotation);
    mark.pages = QString::number(page);
    // Without barCode the text is the path of a picture file.
    mark.image = QPixmap::fromImage(
        barCode ? KWBarCode::picture(text, KWBarCode::Pdf417) : pictureInFile(text));
    // Only a picture file that cannot be read is reported to the host; a text that gives no bar
    // code ends the call quietly.
    if (mark.image.isNull() && !barCode)
        return tellHost(frame(), pictureFileProblem(text));
    if (!mark.image.isNull() && document()->watermarkManager()->addWatermark(mark, 0))
        view()->reloadPages(page);
}

// The common start for text marks: opaque, in natural size and on all pages. Callers then
// overwrite what differs.
KWWatermarkParam KWMarksFeature::textMark(const QString &text, const QString &fontName, int fontSize) const
{
    KWWatermarkParam mark;
    mark.opacity = mark.scale = 1;
    mark.pages = QStringLiteral("all");
    mark.text = text;
    mark.fontName = fontName;
    mark.fontSize = fontSize;
    return mark;
}

// Returns true only when the mark was added and the view reloaded. A missing document or manager
// gives false without a word, while the other two failures are told to the host.
bool KWMarksFeature::addMark(const KWWatermarkParam &mark, int kind)
{
    IKWDocWatermarkManager *watermarks = document() ? document()->watermarkManager() : nullptr;
    if (!watermarks)
        return false;
    if (document()->parsePageDesc(mark.pages).isEmpty()) {
        tellHost(frame(), QStringLiteral("文档中没有这些页面：%1").arg(mark.pages));
        return false;
    }
    if (!watermarks->addWatermark(mark, kind)) {
        tellHost(frame(), QStringLiteral("添加失败，文档没有改变。可能整个内容都在页面之外"));
        return false;
    }
    view()->reloadPages(-1);
    return true;
}

bool KWMarksFeature::AddWaterMark(int startPage, int endPage, const QString &text, int opacity, int fontSize,
    int rotation, bool behind, int x, int y, const QString &, const QString &colour, int alignment, double)
{
    KW_INFO(KWLogAnnot, QStringLiteral("AddWaterMark text%1").arg(kwLengthOf(text)));
    if (!document())
        return false;
    // A mark of kind 0 changes the document, so one that carries signatures is refused before
    // anything is built.
    if (document()->signatureCount() > 0) {
        goesUnheard(frame(), QStringLiteral("文档已签章，不能添加水印"));
        return false;
    }
    // The two unnamed parameters, name and scale in the header, have no effect: the font is fixed
    // here and the scale stays 1.
    KWWatermarkParam mark = textMark(text, QStringLiteral("宋体"), fontSize);
    mark.alignment = alignment;
    mark.offsetX = x;
    mark.offsetY = y;
    mark.opacity = float(opacity) / 100;
    mark.rotation = float(rotation);
    mark.color = QColor(colour);
    // Pages 2 and 5 become the description 2-5, which addMark() has parsed against the document.
    mark.pages = QStringLiteral("%1-%2").arg(startPage).arg(endPage);
    mark.aboveContent = !behind;
    return addMark(mark, 0);
}

bool KWMarksFeature::PrintWaterMark(
    const QString &text, const QString &fontName, int fontSize, int red, int green, int blue, int rotation)
{
    KW_INFO(KWLogAnnot,
        QStringLiteral("PrintWaterMark strContent%1 strFName(%2)").arg(kwLengthOf(text), fontName));
    KWWatermarkParam mark = textMark(text, fontName, fontSize);
    mark.opacity = 0.5;
    mark.color = QColor(red, green, blue);
    mark.rotation = float(rotation);
    // A colour part outside 0 to 255 makes the colour invalid, and the call then returns false
    // without a message to the host.
    return mark.color.isValid() && addMark(mark, 2);
}

bool KWMarksFeature::InsertImageExt(int page, int x, int y, int width, int height, const QString &path,
    bool above, double opacity, int rotation)
{
    KW_INFO(KWLogAnnot, QStringLiteral("InsertImageExt image(%1)").arg(path));
    const QPixmap picture = QPixmap::fromImage(pictureInFile(path));
    if (picture.isNull()) {
        tellHost(frame(), pictureFileProblem(path));
        return false;
    }
    const int bottomLeft = 6;
    // Width and height fall back separately, so giving only one of them can change the
    // proportions.
    const QSizeF size(width > 0 ? width : picture.width(), height > 0 ? height : picture.height());
    // The size is one of the screen's pixels, of which paper shows more.
    const double paper = 300. / 96,
                 density = qBound(
                     1., qMin(picture.width() / size.width(), picture.height() / size.height()), paper);
    KWWatermarkParam mark;
    mark.type = PictureMark;
    mark.alignment = bottomLeft;
    mark.offsetX = x;
    mark.offsetY = y;
    // Here the opacity comes as a fraction, not in percent as for addBarCode() and AddWaterMark().
    mark.opacity = float(opacity);
    // Undoes the enlargement by density below, so that the mark appears in the size asked for.
    mark.scale = float(1 / density);
    mark.rotation = float(rotation);
    mark.pages = QString::number(page);
    mark.aboveContent = above;
    // A picture of 1000 by 500 asked for at 200 by 100 has five times the pixels needed; density
    // stops at 3.125, so 625 by 313 are kept and shown at a scale of 0.32. A picture smaller than
    // the size asked for has density 1 and is enlarged to it.
    mark.image = picture.scaled((size * density).toSize(), Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
    return addMark(mark, 0);
}

bool KWMarksFeature::antiFake(
    const QString &text, const QString &fontName, int fontSize, int code, int rotation, int onPaperOnly)
{
    KWWatermarkParam mark = textMark(text, fontName, fontSize);
    // Code 1 gives blue 255 and 15 gives 241, while 16 and 17 stand for 224 and 210. Code 0 would
    // give 256, which makes the colour invalid, and the call returns false.
    mark.color = QColor(253, 254, code == 16 ? 224 : code == 17 ? 210 : 256 - code);
    mark.rotation = float(rotation);
    // This method has no entry in commands(), so it tests the right itself, and only for a mark in
    // the document; one for paper alone needs none.
    return mark.color.isValid() && (onPaperOnly || (document() && isPermitted(document(), KWRight::Marks)))
        && addMark(mark, onPaperOnly ? 2 : 0);
}

bool KWMarksFeature::triggeredAntiFakeDialog()
{
    // exec() runs an event loop in which this object can be deleted or the document closed, so
    // both are tested again before the panel is used.
    const QPointer<KWMarksFeature> alive(this);
    if (!document())
        return false;
    // Taken into a local so that the handler below does not need this object, which may be gone by
    // then.
    IKWMainWindow *reader = window();
    KWAntiFakeDialog dialog(view());
    connect(&dialog, &KWAntiFakeDialog::openTestFileClicked, reader, [reader] {
        reader->openFile(
            reader->globalManager()->programPath() + QStringLiteral("/docs/防伪溯源测试文档.ofd"));
    });
    const bool added = dialog.exec() == QDialog::Accepted;
    if (added && alive && document())
        panel()->refreshThumbnails();
    return added;
}

// <parameter name="..." value="..."/>, with or without an element around them all; names in any case, and
// reading ends at the first error.
static QHash<QString, QString> parameters(const QString &xml)
{
    QHash<QString, QString> values;
    // XML allows a declaration only at the very start, and the element put around the text below
    // would move it from there.
    static const QRegularExpression declaration(QStringLiteral("^\\s*<\\?xml[^>]*\\?>"));
    QXmlStreamReader reader(
        QLatin1String("<trace>") + QString(xml).remove(declaration) + QLatin1String("</trace>"));
    // An error also counts as the end, so the values read before it are kept.
    while (!reader.atEnd()) {
        if (reader.readNext() == QXmlStreamReader::StartElement
            && reader.name() == QLatin1String("parameter"))
            values[reader.attributes().value("name").toString().toLower()] = reader.attributes()
                                                                                 .value("value")
                                                                                 .toString();
    }
    return values;
}

// Takes the pictures out of a drawing that do not lie in it. Qt would follow their names, also in a drawing
// that lies in it as a picture.
static void leaveOwnPictures(const QDomElement &drawing)
{
    for (QDomElement part = drawing.firstChildElement(), next; !part.isNull(); part = next) {
        // Fetched first, because a part that has been removed no longer has a sibling.
        next = part.nextSiblingElement();
        const QString content = part.attribute(QStringLiteral("xlink:href"));
        // In a data URL the Base64 text follows the first comma.
        const QByteArray bytes = QByteArray::fromBase64(content.section(QLatin1Char(','), 1).toLatin1());
        // Compares the name without its prefix, so svg:image counts as image too.
        const bool isPicture = part.tagName().section(QLatin1Char(':'), -1) == QLatin1String("image");
        if (isPicture && (!content.startsWith(QLatin1String("data:")) || pictureOf(bytes).isNull()))
            part.parentNode().removeChild(part);
        else
            leaveOwnPictures(part);
    }
}

// It stands in the text, so it is a drawing.
static QImage drawingOf(const QString &text)
{
    QDomDocument drawing;
    // Read without namespace processing, so xlink:href keeps its prefix in the attribute's name.
    // An empty or malformed text gives a null image.
    if (!drawing.setContent(text))
        return QImage();
    drawing.removeChild(drawing.doctype()); // it can hold more of them
    leaveOwnPictures(drawing.documentElement());
    // The tree is written out again, so what gets drawn is the drawing without the removed parts.
    return QImage::fromData(drawing.toByteArray(), "SVG");
}

void KWMarksFeature::addTrackInfo(const QString &xml)
{
    IKWDocWatermarkManager *watermarks = document() ? document()->watermarkManager() : nullptr;
    if (!watermarks)
        return;
    const QHash<QString, QString> values = parameters(xml);
    KWWatermarkParam mark;
    // A parameter that is missing or not a number reads as 0. Alpha and scale are percentages, so
    // alpha 50 becomes 0.5, and without alpha the opacity is 0.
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
    mark.image = QPixmap::fromImage(drawingOf(values["img"]));
    watermarks->addWatermark(mark, 1);
    // Viewing and printing are separate kinds, so a mark meant for both is added twice.
    if (values["printable"].toInt() == 1)
        watermarks->addWatermark(mark, 2);
    view()->reloadPages(-1);
    panel()->refreshPanel();
}

void KWMarksFeature::clearTrackInfo()
{
    IKWDocWatermarkManager *watermarks = document() ? document()->watermarkManager() : nullptr;
    if (!watermarks)
        return;
    // Covers both kinds that addTrackInfo() adds, and thereby also the marks of PrintWaterMark(),
    // which are of the print kind.
    watermarks->clearRuntimeWatermarks();
    watermarks->clearPrintWatermarks();
    view()->reloadPages(-1);
    panel()->refreshPanel();
}

bool KWMarksFeature::triggeredWatermarkMngDialog()
{
    IKWDocWatermarkManager *watermarks = document() ? document()->watermarkManager() : nullptr;
    // The tests run in order and stop at the first that fails, so mayEdit() is asked only after
    // the user has agreed.
    if (!watermarks
        || KWMessageBox::showMessage(frame(), QStringLiteral("提示"), QStringLiteral("是否清除所有水印"),
               KWMessageBox::Yes | KWMessageBox::No, KWMessageBox::Question)
            != KWMessageBox::Yes
        || !mayEdit(frame()->mainWindow(), document(), KWRight::Marks))
        return false;
    watermarks->clearWatermark(); // a host's traces are not the user's to remove
    view()->reloadPages(-1);
    panel()->refreshThumbnails();
    KW_INFO(KWLogCommand, QStringLiteral("清空水印"));
    return true;
}

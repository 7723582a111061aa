// What hosts read from the document and put on its pages.
#include "ui/window/KWFixedChildFrame.h"

#include <QFontMetrics>
#include <QScreen>
#include <QXmlStreamReader>

#include "base/KWLog.h"
#include "document/IKWDocAnnotManager.h"
#include "document/IKWDocCustomTag.h"
#include "document/IKWDocCustomTagManager.h"
#include "document/IKWDocTextManager.h"
#include "document/IKWDocWatermarkManager.h"
#include "document/IKWDocument.h"
#include "ui/panel/KWNaviPanel.h"
#include "ui/view/KWDocViewScene.h"
#include "ui/widgets/KWMessageBox.h"
#include "ui/window/EditGate.h"
#include "ui/window/KWFindDialog.h"

// The common end of search() and FindNext(): selects the hit and scrolls to it. An empty hit
// answers false and leaves the selection and the position as they were.
bool KWFixedChildFrame::showHit(const stTextChars &hit)
{
    if (hit.isEmpty())
        return false;
    // The first character alone decides page and position, so a long hit is shown from its
    // beginning.
    const int page = hit.first().page;
    const QPoint corner = m_view->pagePointToPixels(page, hit.first().rect.topLeft()).toPoint();
    m_view->selectText(hit, 2);
    m_view->gotoPage(page, qMax(0, corner.x()), qMax(0, corner.y()));
    return true;
}

// Starts at the page in view. Without a current page, currentPage() below 1, it starts at page 1.
bool KWFixedChildFrame::search(const QString &text, bool wholeWord, bool caseSensitive)
{
    IKWDocTextManager *manager = m_document ? m_document->textManager() : nullptr;
    return manager
        && showHit(
            manager->searchStart(text, qMax(1, m_view->currentPage()), wholeWord, caseSensitive, false));
}

// Passes no text and no options: the manager has to remember them from searchStart().
bool KWFixedChildFrame::FindNext(bool reverse)
{
    IKWDocTextManager *manager = m_document ? m_document->textManager() : nullptr;
    return manager && showHit(manager->searchNext(reverse));
}

// Answers -1 without a view, else what the view's findText() says. 0 is a hit; KWFindDialog shows
// a message for 1 and for 2. The last argument is not used.
int KWFixedChildFrame::GoToText(const QString &text, bool wholeWord, bool caseSensitive, bool backward, bool)
{
    const int result = m_view ? m_view->findText(text, wholeWord, caseSensitive, backward) : -1;
    if (result == 0)
        uncoverHit();
    return result;
}

// The find dialog makes room when it lies over what it found.
void KWFixedChildFrame::uncoverHit()
{
    const stTextChars hit = m_view->selectedText();
    if (hit.isEmpty() || !m_findDialog || !m_findDialog->isVisible())
        return;
    // A null rectangle united with another gives the other, so the first character needs no case
    // of its own.
    QRectF place;
    for (const stTextChar &character : hit)
        place |= character.rect;
    const int page = hit.first().page;
    // The dialog's geometry is in screen coordinates, so both corners of the hit are brought there
    // before they are compared.
    const QPoint top = m_view->viewport()->mapToGlobal(
        m_view->pagePointToViewport(page, place.topLeft()).toPoint());
    const QPoint bottom = m_view->viewport()->mapToGlobal(
        m_view->pagePointToViewport(page, place.bottomRight()).toPoint());
    // normalized() because the two corners, once mapped, need not be top left and bottom right any
    // more.
    const QRect covered = QRect(top, bottom).normalized(), dialog = m_findDialog->geometry();
    if (!dialog.intersects(covered))
        return;
    // A hit from y 400 to 419 and a dialog 170 high on a screen ending at 1079: below is 420, and
    // 590 still fits, so the dialog goes to 420. A hit from 1000 to 1019 would need 1190, so the
    // dialog goes above, to 1000 - 170 = 830. Its horizontal place stays.
    const int below = covered.bottom() + 1, above = covered.top() - dialog.height();
    const bool fitsBelow = below + dialog.height() <= m_findDialog->screen()->availableGeometry().bottom();
    m_findDialog->move(dialog.left(), fitsBelow ? below : above);
}

void KWFixedChildFrame::addTextAnnot(int page, const QString &text, const QString &fontName,
    const QString &fontSize, int x, int y, const QString &colour)
{
    IKWDocAnnotManager *annots = m_document ? m_document->annotManager() : nullptr;
    if (!annots)
        return;
    stAnnotParam style;
    style.type = AnnotTextBox;
    style.contents = QStringList(text);
    style.textcolor = QColor(colour);
    style.fontname = fontName;
    style.fontsize = fontSize.toInt();
    // A font size that is no number becomes 0 in the annotation. The font that measures gets at
    // least 1, as QFont takes no point size of 0.
    const QSize size = QFontMetrics(QFont(fontName, qMax(1, style.fontsize))).boundingRect(text).size();
    stAnnotParam *before = annots->annotStyle();
    annots->setAnnotStyle(&style);
    // The box is as large as the measured text plus 5 in height: a text of 80 by 16 at (100, 200)
    // gets the corners (100, 200) and (180, 221).
    annots->addAnnotation({ QPoint(x, y), QPoint(x + size.width(), y + size.height() + 5) }, page);
    annots->setAnnotStyle(before); // the manager keeps the pointer
    m_view->reloadPages(page);
}

void KWFixedChildFrame::addBarCode(
    const QString &text, int page, int x, int y, int, int, int opacity, bool barCode, int rotation)
{
    IKWDocWatermarkManager *watermarks = m_document ? m_document->watermarkManager() : nullptr;
    if (!watermarks || barCode) // nothing makes bar codes yet
        return;
    KWWatermarkParam mark;
    mark.type = 1;
    mark.alignment = 5;
    mark.offsetX = x;
    mark.offsetY = y;
    // Given in percent: 50 becomes 0.5.
    mark.opacity = float(opacity) / 100;
    mark.scale = 1;
    mark.rotation = float(rotation);
    mark.pages = QString::number(page);
    // The text is taken as the path of an image file. One that cannot be loaded leaves a null
    // pixmap, and then no mark is added.
    mark.image = QPixmap(text);
    if (!mark.image.isNull() && watermarks->addWatermark(mark, 0))
        m_view->reloadPages(page);
}

// <parameter name="..." value="..."/>; names in any case, and reading ends at the first error.
static QHash<QString, QString> parameters(const QString &xml)
{
    // Only the names are put into lower case, the values stay as written. When a name comes twice,
    // the last value wins. What was read before an error is kept.
    QHash<QString, QString> values;
    QXmlStreamReader reader(xml);
    while (!reader.atEnd()) {
        if (reader.readNext() == QXmlStreamReader::StartElement
            && reader.name() == QLatin1String("parameter"))
            values[reader.attributes().value("name").toString().toLower()] = reader.attributes()
                                                                                 .value("value")
                                                                                 .toString();
    }
    return values;
}

// Answers the XML it was given in every case, so the result does not tell whether a mark was
// added.
QString KWFixedChildFrame::addTrackInfo(const QString &xml)
{
    IKWDocWatermarkManager *watermarks = m_document ? m_document->watermarkManager() : nullptr;
    if (!watermarks)
        return xml;
    // Being const, the hash answers an absent name with an empty string and inserts nothing. A
    // number left out is therefore 0. An alpha of 50 gives an opacity of 0.5, and a scale of 100
    // gives 1.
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
    // Printing needs a second entry of the same mark, and only the value 1 asks for it.
    // clearTrackInfo() clears the runtime and the print marks together.
    if (values["printable"].toInt() == 1)
        watermarks->addWatermark(mark, 2);
    m_view->reloadPages(-1);
    m_panel->refreshPanel();
    return xml;
}

void KWFixedChildFrame::clearTrackInfo()
{
    IKWDocWatermarkManager *watermarks = m_document ? m_document->watermarkManager() : nullptr;
    if (!watermarks)
        return;
    watermarks->clearRuntimeWatermarks();
    watermarks->clearPrintWatermarks();
    m_view->reloadPages(-1);
    m_panel->refreshPanel();
}

void KWFixedChildFrame::triggeredWatermarkMngDialog()
{
    IKWDocWatermarkManager *watermarks = m_document ? m_document->watermarkManager() : nullptr;
    // The order counts: the user confirms first, and mayEdit() is asked only after that.
    if (!watermarks
        || KWMessageBox::showMessage(
               this, QStringLiteral("提示"), QStringLiteral("是否清除所有水印"), 0x4000 | 0x10000, 1)
            != 0x4000
        || !mayEdit(m_window, m_document, "PermsWatermark"))
        return;
    watermarks->clearWatermark();
    // Takes away the marks of addTrackInfo() too, and reloads the pages.
    clearTrackInfo();
    m_panel->refreshThumbnails();
    KW_INFO(KWLogCommand, QStringLiteral("清空水印"));
}

// The tags that "a/b/c" names, as far as they exist.
static QList<IKWDocCustomTag *> tagsAlong(IKWDocument *document, const QStringList &names)
{
    IKWDocCustomTagManager *manager = document ? document->customTagManager() : nullptr;
    IKWDocCustomTag *tag = manager ? manager->root() : nullptr;
    QList<IKWDocCustomTag *> found;
    // Goes down one level for each name and takes the first child that bears it. The list ends at
    // the first name without a match: when b has no child c, "a/b/c" gives a and b. Callers see
    // from its length whether the whole path exists.
    for (const QString &name : names) {
        IKWDocCustomTag *next = nullptr;
        for (int i = 0; tag && !next && i < tag->childCount(); ++i) {
            IKWDocCustomTag *child = tag->child(i);
            if (child && child->name() == name)
                next = child;
        }
        if (!next)
            break;
        found.append(tag = next);
    }
    return found;
}

// A path that exists only in part answers the text of the deepest tag found; getTaggedRect() wants
// the whole path.
QString KWFixedChildFrame::getTaggedText(const QString &path)
{
    const auto tags = tagsAlong(m_document, path.split(QLatin1Char('/'), Qt::SkipEmptyParts));
    return tags.isEmpty() ? QString() : tags.last()->text();
}

QString KWFixedChildFrame::getTaggedRect(const QString &path)
{
    const QStringList names = path.split(QLatin1Char('/'), Qt::SkipEmptyParts);
    const auto tags = tagsAlong(m_document, names);
    if (names.isEmpty() || tags.size() < names.size())
        return {};
    QStringList places;
    const auto add = [&](IKWDocCustomTag *tag) {
        const QRect rect = tag->objectRect();
        places.append(QStringLiteral("%1 %2 %3 %4 %5")
                          .arg(rect.x())
                          .arg(rect.y())
                          .arg(rect.width())
                          .arg(rect.height())
                          .arg(tag->page()));
    };
    // The tag itself comes first, then its later siblings of the same name. tagsAlong() took the
    // first match, so none is missed. Each gives x, y, width, height and page, as in "10 20 100 30
    // 1;10 60 100 30 2".
    add(tags.last());
    IKWDocCustomTag *parent = tags.last()->parentTag();
    for (int i = tags.last()->indexInParent() + 1; parent && i < parent->childCount(); ++i) {
        IKWDocCustomTag *sibling = parent->child(i);
        if (sibling && sibling->name() == names.last())
            add(sibling);
    }
    return places.join(QLatin1Char(';'));
}

QString KWFixedChildFrame::getOpeParam() { return m_view ? m_view->getOpeParam() : QString(); }
bool KWFixedChildFrame::setOpeParam(const QString &json) { return m_view && m_view->setOpeParam(json); }

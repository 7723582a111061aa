/*
 * Carries the seal or stamp under the pointer and sets it down where the left button is released.
 * The setters must hand over the record before activate() turns it into a picture and a size for
 * the chosen tool; paint() then draws a copy at the present zoom. A press and its release lead to
 * place(), which calls sign() for seals and stamp() for the others, and then either keeps the tool
 * or goes back to the hand. signPlacedSeal() needs no pointer, as its record names the place.
 */
#include "ui/signing/KWDocViewSignature.h"

#include <utility>

#include <QApplication>
#include <QPointer>

#include "base/PictureFile.h"
#include "document/IKWDocAnnotManager.h"
#include "document/IKWDocSignatureManager.h"
#include "document/KWPng.h"
#include "ui/frame/EditGate.h"
#include "ui/signing/CrossPageSettings.h"
#include "ui/signing/SealProviders.h"
#include "ui/view/PageTransform.h"
#include "ui/widgets/KWMessageBox.h"
#include "ui/widgets/KWTools.h"

namespace {

QPixmap pixmapOf(const QByteArray &data) { return QPixmap::fromImage(pictureOf(data)); }

// At 96 dpi; the picture may hold more pixels, for the printer.
QSizeF ownSize(const QPixmap &picture)
{
    // A picture 400 pixels wide with a device pixel ratio of 2 counts as 200 wide.
    return picture.isNull() ? QSizeF() : QSizeF(picture.size()) / picture.devicePixelRatioF();
}

// Qt keeps override cursors on a stack, so each one set needs exactly one restore. The destructor
// sees to that on every way out of a method, and a copy would restore once too often.
class WaitCursor {
public:
    WaitCursor() { QApplication::setOverrideCursor(Qt::WaitCursor); }
    ~WaitCursor() { QApplication::restoreOverrideCursor(); }
    WaitCursor(const WaitCursor &) = delete;
    WaitCursor &operator=(const WaitCursor &) = delete;
};

} // namespace

QVector<int> KWDocViewSignature::mouseModes() const
{
    return { SealTool, CrossPageSealTool, DateStampTool, PreSealTool, RubberStampTool, NameStampTool };
}

void KWDocViewSignature::setSealData(const stSealData &record)
{
    m_seal = record;
    m_hasSeal = true;
}

// Takes the picture from the first source that has one: the bytes, the Base64 text, or takeSeal().
// The bytes stay in m_seal, so the record that is later passed to addSignature() has them too and
// a second call does not decode again.
QPixmap KWDocViewSignature::sealPicture()
{
    if (m_seal.sealImage.isEmpty() && !m_seal.sealImageBase64.isEmpty())
        m_seal.sealImage = QByteArray::fromBase64(m_seal.sealImageBase64.toLatin1());
    if (m_seal.sealImage.isEmpty())
        takeSeal(m_seal.sealIndex, &m_seal);
    return pixmapOf(m_seal.sealImage);
}

QSizeF KWDocViewSignature::fromMM(double width, double height) const
{
    return QSizeF(document()->mmConvertToPx(width), document()->mmConvertToPx(height));
}

void KWDocViewSignature::activate(int mode)
{
    clear();
    m_hasPlaced = false;
    // Starts the time in which mousePress() does not yet count a click.
    m_shown.start();
    // activate() runs for each choice of a tool. Without the unique connection userComes() would
    // be connected once more every time.
    connect(qApp, &QApplication::applicationStateChanged, this, &KWDocViewSignature::userComes,
        Qt::UniqueConnection);
    switch (mode) {
    case SealTool:
    case CrossPageSealTool:
        // The picture stays null then, so nothing is drawn and a click places nothing.
        if (!m_hasSeal)
            return;
        m_picture = sealPicture();
        m_size = fromMM(double(m_seal.widthMM), double(m_seal.heightMM));
        // rotate() only changes the number; the turn takes effect here. At 90 or 270 degrees width
        // and height change places: 40 by 30 becomes 30 by 40.
        m_picture = m_picture.transformed(QTransform().rotate(m_rotation));
        if (m_rotation % 180 != 0)
            m_size.transpose();
        return;
    case DateStampTool:
        m_picture = m_chapterStamp.picture;
        m_size = ownSize(m_picture);
        return;
    case PreSealTool:
        m_picture = m_preSeal.picture();
        m_size = fromMM(m_preSeal.widthMM, m_preSeal.heightMM);
        return;
    case RubberStampTool:
    case NameStampTool:
        m_picture = m_stamp.picture;
        if (m_stamp.customSize) {
            m_size = fromMM(m_stamp.widthMM, m_stamp.heightMM);
            return;
        }
        m_size = ownSize(m_picture);
        // A photograph has more pixels than a page has room.
        const QSizeF page = document()->pageSize(view()->currentPage());
        // Shrinks to fit the current page and keeps the proportions: 1600 by 1200 on a page of 800
        // by 1100 becomes 800 by 600.
        if (m_size.width() > page.width() || m_size.height() > page.height())
            m_size.scale(page, Qt::KeepAspectRatio);
    }
}

void KWDocViewSignature::clear()
{
    view()->updateLayers();
    m_picture = m_scaled = QPixmap();
}

void KWDocViewSignature::leave()
{
    clear();
    emit placingEnded();
}

bool KWDocViewSignature::cursor(QCursor *cursor) const
{
    if (!m_picture.isNull())
        *cursor = Qt::BlankCursor; // the picture is the pointer
    return !m_picture.isNull();
}

bool KWDocViewSignature::mouseMove(QMouseEvent *)
{
    view()->updateLayers();
    return true;
}

QString KWDocViewSignature::hint() const
{
    if (view()->mouseMode() == CrossPageSealTool)
        return QStringLiteral("骑缝章：%1，%2")
            .arg(CrossPageSettings::pagesText(m_seal.oddOrEven),
                CrossPageSettings::wayText(m_seal.oneSide != 0));
    if (view()->mouseMode() != SealTool)
        return QString();
    return signsAgain()                         ? QStringLiteral("右键结束")
        : m_seal.placementMode == PlacedOnPages ? QStringLiteral("第 %1 页").arg(m_seal.pageRange)
                                                : QString();
}

// Below the pointer's picture.
static void paintHint(QPainter *painter, const QString &text, QPoint top)
{
    painter->setFont(themeFont(13));
    const QFontMetrics metrics = painter->fontMetrics();
    const QString shown = metrics.elidedText(text, Qt::ElideRight, dpiScaled(240));
    QRect box(0, 0, metrics.horizontalAdvance(shown) + dpiScaled(16), metrics.height() + dpiScaled(6));
    box.moveTo(top - QPoint(box.width() / 2, 0));
    painter->setRenderHint(QPainter::Antialiasing);
    painter->setPen(Qt::NoPen);
    painter->setBrush(QColor(0, 0, 0, 170));
    painter->drawRoundedRect(box, dpiScaled(3), dpiScaled(3));
    painter->setPen(Qt::white);
    painter->drawText(box, Qt::AlignCenter, shown);
}

void KWDocViewSignature::paint(QPainter *painter)
{
    if (m_picture.isNull())
        return;
    // Asks for the pointer's place at each painting instead of keeping it from the last move, so a
    // repaint for another reason draws the picture in the right spot too.
    const QPoint pointer = view()->viewport()->mapFromGlobal(pointerPlace());
    if (!view()->viewport()->rect().contains(pointer))
        return;
    const double density = view()->devicePixelRatioF();
    // In device pixels: a width of 100 at scale 1.5 and density 2 gives 300. With the density set
    // on the pixmap below, it is drawn 150 wide.
    const QSize pixels = (m_size * double(document()->scale()) * density).toSize();
    if (pixels.isEmpty())
        return;
    // Smooth scaling on every mouse move would be slow, so the copy is kept until viewChanged() or
    // clear() drops it. What it depends on, such as zoom and page rotation, must therefore lead to
    // one of these.
    if (m_scaled.isNull()) {
        m_scaled = m_picture.scaled(pixels, Qt::IgnoreAspectRatio, Qt::SmoothTransformation)
                       .transformed(QTransform().rotate(document()->rotation())); // it turns with the page
        m_scaled.setDevicePixelRatio(density);
    }
    const QSizeF size = QSizeF(m_scaled.size()) / density;
    // White parts of the picture let the page show through. The normal mode has to be back before
    // the hint is painted, since its white text would be invisible when multiplied.
    painter->setCompositionMode(QPainter::CompositionMode_Multiply);
    painter->drawPixmap(pointer - QPoint(qRound(size.width() / 2), qRound(size.height() / 2)), m_scaled);
    painter->setCompositionMode(QPainter::CompositionMode_SourceOver);
    if (!hint().isEmpty())
        paintHint(painter, hint(), pointer + QPoint(0, qRound(size.height() / 2) + dpiScaled(4)));
}

// From another program, perhaps by a click on the page. In a host's window he may come with every click.
void KWDocViewSignature::userComes(Qt::ApplicationState state)
{
    // A window with the property "seen" is left out: if it became active with each click, the time
    // would start anew each time and no press would ever count.
    if (state == Qt::ApplicationActive && !view()->window()->property("seen").isValid())
        m_shown.start();
}

// With a double click interval of 400 ms, a press 250 ms after activate() is not remembered, and
// so its release places nothing.
bool KWDocViewSignature::mousePress(QMouseEvent *event)
{
    // Neither the click that brings the window back is a choice of a place, nor the second half of a double
    // click on OK in that of another program.
    m_isPressed = event->button() == Qt::LeftButton
        && m_shown.hasExpired(QApplication::doubleClickInterval());
    return true;
}

bool KWDocViewSignature::mouseRelease(QMouseEvent *event)
{
    // Read and reset in one step: a release counts only after a press of its own, and one press
    // cannot place twice.
    const bool wasPressed = std::exchange(m_isPressed, false);
    if (event->button() == Qt::RightButton) {
        view()->setMouseMode(HandTool);
        emit view()->SignFinished();
    }
    if (event->button() != Qt::LeftButton || !wasPressed || m_picture.isNull())
        return true;
    const int page = view()->pageAt(event->pos());
    if (page > 0)
        place(view()->mouseMode(), page, view()->viewportToPagePoint(page, event->pos()));
    else // the tool stays: the next click may hit one
        KWMessageBox::tell(view(), QStringLiteral("盖章位置不在页面范围内"));
    return true;
}

// Sets down what the tool carries, then decides whether the tool stays. The centre is where the
// user clicked, in page coordinates; the corner follows from m_size.
void KWDocViewSignature::place(int mode, int page, QPointF centre)
{
    // With the range "2-4" a click on page 5 ends here with a message.
    if (mode == SealTool && m_seal.placementMode == PlacedOnPages
        && !document()->parsePageDesc(m_seal.pageRange).contains(page)) // the tool stays, as beside a page
        return KWMessageBox::tell(view(),
            QStringLiteral("所选范围（第 %1 页）不包括第 %2 页，没有盖章。").arg(m_seal.pageRange).arg(page));
    const QPointer<KWDocViewSignature> alive(this); // a provider may ask the user
    const bool seals = mode == SealTool || mode == CrossPageSealTool;
    QPointF topLeft = centre - QPointF(m_size.width() / 2, m_size.height() / 2);
    if (!seals) // as the engine does with seals
        topLeft = cornerOnPage(view(), page, topLeft, m_size);
    StampSeal toSign;
    m_isDeclined = false;
    // The question of rights in mayStamp() may also take time with the user, so the layer and the
    // document are checked again before stamp() uses them.
    const bool done = seals ? sign(mode, page, centre, topLeft)
                            : mayStamp(mode) && alive && document()
            && stamp(mode, page, topLeft.toPoint(), m_size.toSize(), &toSign);
    if (done && seals && alive)
        emit sealed();
    // Signing, or a receiver of sealed(), may have closed the document or deleted this layer; no
    // member may be touched before this check.
    if (!alive || !document())
        return;
    if (done)
        view()->reloadPages(seals ? -1 : page);
    // Makes mouseDoubleClick() swallow the second press of a double click while the tool stays for
    // another seal.
    m_hasPlaced = done;
    if (m_isDeclined || (done && mode == SealTool && signsAgain()))
        return; // a better place, or the next one
    view()->setMouseMode(HandTool);
    emit view()->SignFinished();
    // The signature of a stamp is asked for only now, when the stamp is placed and the tool has
    // been put away.
    if (done && toSign.wanted)
        emit view()->startUseSign(page, topLeft.toPoint(), toSign.annotation, toSign.seal);
}

bool KWDocViewSignature::sign(int mode, int page, QPointF centre, QPointF topLeft)
{
    IKWDocSignatureManager *signatures = document()->signatureManager();
    if (!signatures)
        return false;
    // A copy, because m_seal may serve for further clicks: swapping its sides in place would turn
    // 40 by 30 into 30 by 40 at the first click and back at the second.
    stSealData seal = m_seal;
    if (m_rotation != 0) {
        // The record's own picture is upright; m_picture was already turned in activate().
        seal.sealImage = kwPng(m_picture);
        if (m_rotation % 180 != 0)
            std::swap(seal.widthMM, seal.heightMM);
    }
    seal.mayBeDoubtful = [this] { return mayBeDoubtful(); };
    const WaitCursor waiting;
    // An ordinary seal is given by its upper left corner. A cross-page seal gets the height of the
    // click itself, which is the middle of the picture.
    return mode == SealTool ? signatures->addSignature(page, topLeft.x(), topLeft.y(), seal, 0)
                            : signatures->addSignature(page, topLeft.x(), centre.y(), seal, 1);
}

// Nobody learns of it only when others read the document.
bool KWDocViewSignature::mayBeDoubtful()
{
    // Lies on top of the wait cursor that sign() has set; restoring it brings that one back.
    QApplication::setOverrideCursor(Qt::ArrowCursor); // while he is asked
    KWMessageBox question(view(), QStringLiteral("提示"),
        QStringLiteral("印章在这里显示不完整。\n仍要盖在这里吗？"),
        KWMessageBox::Yes | KWMessageBox::No, KWMessageBox::Warning);
    const bool may = question.exec() == KWMessageBox::Yes;
    QApplication::restoreOverrideCursor();
    // Lets place() tell a refusal by the user from a failure: after a refusal the tool stays for a
    // better place.
    m_isDeclined = !may;
    return may;
}

// A name stamp that signs changes nothing beside its signature.
bool KWDocViewSignature::mayStamp(int mode) const
{
    return (mode == NameStampTool && m_stamp.sign)
        || mayEdit(view()->mainWindow(), document(), KWRight::Signs);
}

// Returns whether the stamp is done and fills toSign if a signature is to follow. For a name stamp
// that signs, nothing is put on the page here; true only lets place() go on to startUseSign().
bool KWDocViewSignature::stamp(int mode, int page, QPoint topLeft, QSize size, StampSeal *toSign)
{
    if (mode == NameStampTool && m_stamp.sign) { // the picture itself becomes a seal
        toSign->wanted = toSign->seal.makeFromPicture = true;
        toSign->seal.sealName = QStringLiteral("署名签");
        toSign->seal.picture = m_stamp.picture;
        // Cuts off to whole millimetres: 42.9 becomes 42.
        toSign->seal.widthMM = int(document()->pxConvertToMM(size.width()));
        toSign->seal.heightMM = int(document()->pxConvertToMM(size.height()));
        toSign->seal.pictureType = QStringLiteral("PNG");
        return true;
    }
    IKWDocAnnotManager *annots = document()->annotManager();
    if (!annots)
        return false;
    if (mode == PreSealTool)
        return annots->addPreSealAnnot(topLeft, page, m_preSeal, size.width(), size.height());
    toSign->wanted = mode == DateStampTool ? m_chapterStamp.sign : m_stamp.sign;
    toSign->annotation = mode == DateStampTool
        ? annots->addChapterAnnot(topLeft, page, m_chapterStamp.picture)
        : annots->addStampAnnot(topLeft, page, m_stamp.picture, size.width(), size.height());
    // A null annotation means failure, and place() then does not look at toSign.
    return toSign->annotation;
}

void KWDocViewSignature::signPlacedSeal()
{
    const int byKeyword = 2;
    IKWDocSignatureManager *signatures = document() ? document()->signatureManager() : nullptr;
    if (!signatures || !m_hasSeal || m_seal.kind != byKeyword)
        return;
    // Called only for its effect: it fills the picture in m_seal before the record is passed on.
    sealPicture();
    const QPointer<KWDocViewSignature> alive(this);
    const WaitCursor waiting;
    const bool done = signatures->addSignature(0, 0, 0, m_seal, byKeyword);
    if (alive && done)
        view()->reloadPages(-1);
    // Sent after a failure too, so that whoever waits for the end hears of it.
    if (alive)
        emit view()->SignFinished();
}

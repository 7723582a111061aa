// The pointer of each tool; seals, stamps and pictures follow it as they will stand on the page.
#include "ui/view/KWDocViewScene_p.h"

#include <QPainter>

#include "base/IKWGlobalManager.h"
#include "base/IKWOESManager.h"
#include "document/IKWDocAnnotManager.h"
#include "ui/widgets/KWTools.h"

namespace {

// Builds and paints the picture that follows the pointer while a tool that places something is
// active. setMouseMode stores the mode, has makePreview render the picture at its final size, then
// lets updateCursor choose the pointer's shape; that order matters, because updateCursor hides the
// system pointer once a preview exists. paintPreview only draws the finished pixmap. Turning a
// seal runs through the same path again.
const double largestPicturePreview = 400;

QPixmap pixmapOf(const QByteArray &data)
{
    QPixmap picture;
    picture.loadFromData(data);
    return picture;
}

bool isOneOf(int mode, std::initializer_list<int> modes)
{
    return std::find(modes.begin(), modes.end(), mode) != modes.end();
}

} // namespace

// The seal's picture; its size in the record follows the picture's shape.
QPixmap KWDocViewScenePrivate::sealPicture()
{
    // Raw bytes come first, then Base64 text, then the provider by index. Bytes that are there but
    // do not decode end the search with a null pixmap.
    if (!seal.sealImage.isEmpty()) {
        const QPixmap picture = pixmapOf(seal.sealImage);
        if (!picture.isNull()) {
            // The smaller ratio fits the picture into the recorded box undistorted: 200 x 100
            // pixels in 40 x 40 mm give min(0.2, 0.4) = 0.2, so 40 x 20 mm. Doing it again changes
            // nothing.
            const float scale = qMin(seal.widthMM / picture.width(), seal.heightMM / picture.height());
            seal.widthMM = picture.width() * scale;
            seal.heightMM = picture.height() * scale;
        }
        return picture;
    }
    if (!seal.sealImageBase64.isEmpty())
        return pixmapOf(QByteArray::fromBase64(seal.sealImageBase64.toLatin1()));
    IKWOESManager *providers = kwGlobal() ? kwGlobal()->oesManager() : nullptr;
    KWOESSealData data;
    if (!providers || !providers->getSealData(seal.sealIndex, &data))
        return QPixmap();
    seal.widthMM = data.widthMM;
    seal.heightMM = data.heightMM;
    return pixmapOf(data.sealImage);
}

void KWDocViewScenePrivate::makePreview()
{
    const auto fromMM = [this](double width, double height) {
        return QSizeF(document->mmConvertToPx(width), document->mmConvertToPx(height));
    };
    const double zoom = double(document->scale());
    QPixmap picture;
    QSizeF size; // px
    if (isOneOf(mouseMode, { SealTool, CrossPageSealTool }) && hasSeal) {
        picture = sealPicture();
        size = fromMM(double(seal.widthMM), double(seal.heightMM));
        if (sealRotation != 0) {
            picture = picture.transformed(QTransform().rotate(sealRotation));
            // At 90 or 270 degrees the picture lies on its side, so its width and height change
            // places; at 180 they stay.
            if (sealRotation % 180 != 0)
                size.transpose();
        }
    } else if (mouseMode == DateStampTool) {
        picture = chapterStamp.picture;
        size = picture.size();
    } else if (mouseMode == PreSealTool) {
        picture = preSeal.picture;
        size = fromMM(preSeal.widthMM, preSeal.heightMM);
    } else if (isOneOf(mouseMode, { RubberStampTool, NameStampTool })) {
        picture = stamp.picture;
        size = stamp.customSize ? fromMM(stamp.widthMM, stamp.heightMM) : QSizeF(picture.size());
    } else if (mouseMode == InsertPictureTool) {
        picture = QPixmap(insertImagePath);
        // Dividing by the zoom cancels the multiplication below, so the picture keeps its own
        // pixel size at any zoom. 1600 x 800 at zoom 2 becomes 800 x 400, the limit makes it 200 x
        // 100, and 400 x 200 is shown.
        size = QSizeF(picture.size()) / zoom;
        const double longer = qMax(picture.width(), picture.height());
        if (longer > largestPicturePreview)
            size *= largestPicturePreview / longer;
    }
    // Cleared first, so that a mode without a picture, or one that fails to load, leaves a null
    // preview for paintPreview and updateCursor to test.
    preview = QPixmap();
    const double density = view->devicePixelRatioF();
    // Device pixels: 100 px at zoom 1.5 and density 2 give 300, which paint as 150 sharp logical
    // ones.
    const QSize pixels = (size * zoom * density).toSize();
    if (!picture.isNull() && !pixels.isEmpty()) {
        preview = picture.scaled(pixels, Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
        preview.setDevicePixelRatio(density);
    }
    view->viewport()->update();
}

void KWDocViewScenePrivate::paintPreview(QPainter *painter)
{
    const QPoint pointer = view->viewport()->mapFromGlobal(QCursor::pos());
    if (preview.isNull() || !view->viewport()->rect().contains(pointer))
        return;
    if (mouseMode == InsertPictureTool) {
        // An inserted picture hangs from the pointer by its top left corner; the others are
        // centred on it.
        painter->drawPixmap(pointer, preview);
        return;
    }
    const QSizeF size = QSizeF(preview.size()) / preview.devicePixelRatioF();
    painter->setCompositionMode(QPainter::CompositionMode_Multiply);
    painter->drawPixmap(pointer - QPoint(qRound(size.width() / 2), qRound(size.height() / 2)), preview);
}

void KWDocViewScenePrivate::updateCursor()
{
    QCursor cursor(Qt::ArrowCursor);
    if (mouseMode == HandTool) {
        cursor = dragging ? Qt::ClosedHandCursor : Qt::OpenHandCursor;
    } else if (mouseMode == HandOverLink) {
        cursor = Qt::PointingHandCursor;
    } else if (!preview.isNull()) {
        cursor = Qt::BlankCursor;
    } else if (isOneOf(mouseMode, { AnnotTool, LineTool, RectangleTool, CircleTool })) {
        IKWDocAnnotManager *annots = document->annotManager();
        const stAnnotParam *style = annots ? annots->annotStyle() : nullptr;
        const bool box = style && (style->type == AnnotTextBox || style->type == AnnotNoteBox);
        cursor = mouseMode == AnnotTool && box
            ? QCursor(Qt::CrossCursor)
            : QCursor(QPixmap(themeFile(QStringLiteral("annot_mouse.png"))), 0, 0);
    } else if (isOneOf(mouseMode, { TextTool, InsertTextTool })
        || (mouseMode >= FirstMarkupTool && mouseMode <= LastMarkupTool)
        || (mouseMode >= FirstReviseTool && mouseMode <= LastReviseTool)) {
        cursor = Qt::IBeamCursor;
    }
    view->viewport()->setCursor(cursor);
}

void KWDocViewScene::setMouseMode(int mode)
{
    if (!d)
        return;
    d->mouseMode = mode;
    d->makePreview();
    d->updateCursor();
}

void KWDocViewScene::rotateSealCursor(int degrees)
{
    if (!d || d->mouseMode != SealTool)
        return;
    // The remainder keeps its sign: 270 + 90 gives 0, while 0 - 90 stays -90.
    d->sealRotation = (d->sealRotation + degrees) % 360;
    // Setting the same mode again rebuilds the preview at the new angle.
    setMouseMode(SealTool);
}

void KWDocViewScene::initMouseSignRotate()
{
    // A preview already made keeps its angle until the mode is set again.
    if (d)
        d->sealRotation = 0;
}

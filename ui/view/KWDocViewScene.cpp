#include "ui/view/KWDocViewScene.h"

#include <QShortcut>

#include "base/IKWSetting.h"
#include "ui/view/KWDocViewScene_p.h"
#include "ui/widgets/KWTools.h"
#include "ui/window/IKWMainWindow.h"

static const qint64 cacheCapacity = 256 << 20;

KWDocViewScenePrivate::KWDocViewScenePrivate(KWDocViewScene *view, IKWDocument *document)
    : view(view)
    , document(document)
    , pageCache(cacheCapacity)
    , renderer(new PageRenderer(document))
    , textLayer(view)
{
    delayScrollTimer.setInterval(12);
    delayRenderTimer.setInterval(20);
    delayRenderTimer.setSingleShot(true);
    hoverTimer.setInterval(15);
    hoverTimer.setSingleShot(true);
    QObject::connect(&delayScrollTimer, &QTimer::timeout, view, &KWDocViewScene::onDelayScrollTimeOut);
    QObject::connect(&delayRenderTimer, &QTimer::timeout, view, &KWDocViewScene::onDelayRenderTimeOut);
    QObject::connect(&hoverTimer, &QTimer::timeout, view, [this] { hoverUpdate(); });
    QObject::connect(&textLayer, &KWDocViewText::textWanted, view, [this] { wantPictures(); });
    QObject::connect(&textLayer, &KWDocViewText::documentNeeded, view, [this] { freeDocument(); });
    // A picture that is announced while this object goes finds no timer any more, and is forgotten.
    QObject::connect(renderer.get(), &PageRenderer::ready, &delayRenderTimer, [this] { showPictures(); });
}

KWDocViewScenePrivate::~KWDocViewScenePrivate() = default;

KWDocViewScene::KWDocViewScene(IKWMainWindow *window, QWidget *parent)
    : IKWDocViewScene(parent)
    , m_window(window)
{
    setFrameShape(QFrame::NoFrame);
    setMouseTracking(true);
    viewport()->setMouseTracking(true);
    viewport()->setAttribute(Qt::WA_OpaquePaintEvent);
    verticalScrollBar()->setCursor(Qt::ArrowCursor);
    horizontalScrollBar()->setCursor(Qt::ArrowCursor);
    loadStyleSheet(this, QStringLiteral("qss/qscrollbar_common.qss"));
    connect(verticalScrollBar(), &QScrollBar::valueChanged, this, &KWDocViewScene::onVscrollBarChange);
    connect(horizontalScrollBar(), &QScrollBar::valueChanged, this, &KWDocViewScene::onHscrollBarChange);

    const auto shortcut = [this](const QKeySequence &keys) {
        return new QShortcut(keys, this, nullptr, nullptr, Qt::WidgetWithChildrenShortcut);
    };
    connect(shortcut(Qt::Key_F11), &QShortcut::activated, this, &KWDocViewScene::fullScreenRead);
    connect(shortcut(Qt::Key_Escape), &QShortcut::activated, this, [this] { exitFullScreenRead(); });
    connect(shortcut(QKeySequence::Copy), &QShortcut::activated, this, [this] { copyShortCut(); });
    connect(this, &KWDocViewScene::contextMenu, this, &KWDocViewScene::createContextMenu);
}

KWDocViewScene::~KWDocViewScene() = default;

IKWDocument *KWDocViewScene::document() { return d ? d->document : nullptr; }

void KWDocViewScene::setDocument(IKWDocument *document)
{
    if (d && d->document)
        disconnect(d->document, nullptr, this, nullptr);
    d.reset(); // waits for the picture that is being drawn
    viewport()->update();
    if (!document)
        return;
    d = std::make_unique<KWDocViewScenePrivate>(this, document);
    connect(document, &IKWDocument::scaleChanged, this, &KWDocViewScene::onScaleChanged);
    connect(document, &IKWDocument::rotateChanged, this, &KWDocViewScene::onRotateChanged);
    connect(document, &IKWDocument::pageLoaded, this, &KWDocViewScene::onPageLoaded);
    connect(document, &QObject::destroyed, this, [this] { setDocument(nullptr); });
    connect(document, &IKWDocument::openCloudFileFinished, this, &KWDocViewScene::onOpenCloudFileFinished);
    connect(document, &IKWDocument::downloadCloudFileFinished, this, [this] { reloadPageSizes(); });
    d->updateCursor();
    onOpenCloudFileFinished();
}

IKWMainWindow *KWDocViewScene::mainWindow() { return m_window; }

QVariant KWDocViewScene::setting(const char *name) const
{
    return m_window ? m_window->setting()->value(QLatin1String(name)) : QVariant();
}

void KWDocViewScene::setSealRecord(const stSealData &record)
{
    if (!d)
        return;
    d->seal = record;
    d->hasSeal = true;
}

const stSealData *KWDocViewScene::sealRecord() { return d && d->hasSeal ? &d->seal : nullptr; }

void KWDocViewScene::setChapterStampData(const ChapterPlacement &stamp)
{
    if (d)
        d->chapterStamp = stamp;
}

void KWDocViewScene::setPreSealData(const PreSealPlacement &seal)
{
    if (d)
        d->preSeal = seal;
}

void KWDocViewScene::setStampData(const AffixPlacement &stamp)
{
    if (d)
        d->stamp = stamp;
}

void KWDocViewScene::setInsertImagePath(const QString &path)
{
    if (d)
        d->insertImagePath = path;
}

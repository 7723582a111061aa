#include "ui/view/KWDocViewScene.h"

#include <QShortcut>

#include "base/IKWSetting.h"
#include "ui/annot/KWDocViewAnnot.h"
#include "ui/annot/KWDocViewModAnnot.h"
#include "ui/annot/KWDocViewRevise.h"
#include "ui/edit/KWDocViewObject.h"
#include "ui/signing/KWDocViewSignature.h"
#include "ui/signing/SealMarks.h"
#include "ui/view/KWDocViewHand.h"
#include "ui/view/KWDocViewScene_p.h"
#include "ui/view/KWDocViewSearch.h"
#include "ui/view/KWDocViewText.h"
#include "ui/view/PageByPage.h"
#include "ui/widgets/KWTools.h"
#include "ui/frame/IKWMainWindow.h"

KWDocViewScenePrivate::KWDocViewScenePrivate(KWDocViewScene *view, IKWDocument *document)
    : view(view)
    , document(document)
    , renderer(new PageRenderer(document))
{
    delayScrollTimer.setInterval(12);
    delayRenderTimer.setInterval(20);
    delayRenderTimer.setSingleShot(true);
    QObject::connect(&delayScrollTimer, &QTimer::timeout, view, &KWDocViewScene::onDelayScrollTimeOut);
    QObject::connect(&delayRenderTimer, &QTimer::timeout, view, &KWDocViewScene::onDelayRenderTimeOut);
    QObject::connect(view->m_text, &KWDocViewText::reading, &delayRenderTimer, [this](bool now) {
        if (now)
            renderer->pause();
        else
            wantPictures();
    });
    QObject::connect(view->m_text, &KWDocViewText::textWanted, &delayRenderTimer, [this] { wantPictures(); });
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
    connect(shortcut(QKeySequence::Copy), &QShortcut::activated, this, [this] { copyShortCut(); });
    connect(this, &KWDocViewScene::contextMenu, this, &KWDocViewScene::createContextMenu);

    addLayer(m_hand = new KWDocViewHand(this));
    addLayer(m_text = new KWDocViewText(this));
    addLayer(m_search = new KWDocViewSearch(this));
    PageByPage::of(this); // while events go through the layers none may come
    addLayer(m_annots = new KWDocViewModAnnot(this));
    addLayer(m_drawing = new KWDocViewAnnot(this));
    addLayer(m_revisions = new KWDocViewRevise(this));
    connect(m_text, &KWDocViewText::marked, m_drawing, &KWDocViewAnnot::markText);
    connect(m_annots, &KWDocViewModAnnot::textWanted, m_drawing, &KWDocViewAnnot::editText);
    connect(m_annots, &KWDocViewModAnnot::selected, m_revisions, &KWDocViewRevise::selectByHandle);
    addLayer(m_objects = new KWDocViewObject(this));
    addLayer(m_sealMarks = new SealMarks(this));
    addLayer(m_signatures = new KWDocViewSignature(this));
}

KWDocViewScene::~KWDocViewScene() = default;

IKWDocument *KWDocViewScene::document() { return d ? d->document : nullptr; }

void KWDocViewScene::setDocument(IKWDocument *document)
{
    if (d) {
        if (d->document)
            disconnect(d->document, nullptr, this, nullptr);
        for (ViewLayer *layer : layersOf(d->mouseMode))
            layer->leave();
        for (ViewLayer *layer : m_layers)
            layer->documentEnds();
    }
    d.reset(); // nobody waits for the picture that is being drawn
    viewport()->update();
    if (!document)
        return;
    d = std::make_unique<KWDocViewScenePrivate>(this, document);
    connect(document, &IKWDocument::scaleChanged, this, &KWDocViewScene::onScaleChanged);
    connect(document, &IKWDocument::rotateChanged, this, &KWDocViewScene::onRotateChanged);
    connect(document, &IKWDocument::pageLoaded, this, &KWDocViewScene::onPageLoaded);
    for (auto edited : { &IKWDocument::insertPageFinished, &IKWDocument::removePageFinished })
        connect(document, edited, this, [this](int page) { d->pagesEdited(page); });
    connect(document, &IKWDocument::movePageFinished, this, [this] { d->pagesEdited(0); });
    connect(document, &QObject::destroyed, this, [this] { setDocument(nullptr); });
    connect(document, &IKWDocument::openCloudFileFinished, this, &KWDocViewScene::onOpenCloudFileFinished);
    connect(document, &IKWDocument::downloadCloudFileFinished, this, [this] { reloadPageSizes(); });
    for (ViewLayer *layer : m_layers)
        layer->documentShown();
    updateCursor();
    onOpenCloudFileFinished();
}

IKWMainWindow *KWDocViewScene::mainWindow() { return m_window; }

QVariant KWDocViewScene::setting(const char *name) const
{
    return m_window ? m_window->setting()->value(QLatin1String(name)) : QVariant();
}

void KWDocViewScene::setSealRecord(const stSealData &record) { m_signatures->setSealData(record); }
const stSealData *KWDocViewScene::sealRecord() { return m_signatures->sealData(); }
void KWDocViewScene::setPreSealData(const PreSealPlacement &seal) { m_signatures->setPreSeal(seal); }
void KWDocViewScene::setStampData(const AffixPlacement &stamp) { m_signatures->setStamp(stamp); }
void KWDocViewScene::setInsertImagePath(const QString &path) { m_objects->setPicturePath(path); }
void KWDocViewScene::initMouseSignRotate() { m_signatures->setUpright(); }
void KWDocViewScene::signWithPlacedSeal() { m_signatures->signPlacedSeal(); }
void KWDocViewScene::selectSignature(int index) { m_sealMarks->select(index); }

void KWDocViewScene::setChapterStampData(const ChapterPlacement &stamp)
{
    m_signatures->setChapterStamp(stamp);
}

void KWDocViewScene::clearAnnotSelection() { m_annots->clearSelection(); }
void KWDocViewScene::selectAnnot(kwpw_annot *handle) { m_annots->selectAnnot(handle); }
void KWDocViewScene::nextRevise() { m_revisions->step(1); }
void KWDocViewScene::previousRevise() { m_revisions->step(-1); }

void KWDocViewScene::selectAnnotsByType(int annotType, bool select)
{
    m_annots->selectAnnotsByType(annotType, select);
}

void KWDocViewScene::rotateSealCursor(int degrees)
{
    if (mouseMode() != SealTool)
        return;
    m_signatures->rotate(degrees);
    setMouseMode(SealTool);
}

void KWDocViewScene::finishAnnotDrawing()
{
    for (ViewLayer *layer : layersOf(mouseMode()))
        if (d)
            layer->finish();
}

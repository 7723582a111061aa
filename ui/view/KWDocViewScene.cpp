/*
 * Sets up the page view and ties it to one document at a time. The constructor makes what lasts as
 * long as the view: scroll bars, shortcuts and layers. setDocument() makes what belongs to the
 * document, with its renderer and timers; layers hear of the old document's end while that part
 * still exists, and of the new one once its own is there. Before saving, finishAnnotDrawing() has
 * the layers finish what is being typed, and goOn() can open it again afterwards.
 */
#include "ui/view/KWDocViewScene.h"

#include <QApplication>
#include <QShortcut>

#include "base/IKWSetting.h"
#include "ui/frame/IKWMainWindow.h"
#include "ui/view/AccessiblePages.h"
#include "ui/view/CopyGate.h"
#include "ui/view/KWDocViewHand.h"
#include "ui/view/KWDocViewScene_p.h"
#include "ui/view/KWDocViewSearch.h"
#include "ui/view/KWDocViewText.h"
#include "ui/view/KeyPointer.h"
#include "ui/view/PageByPage.h"
#include "ui/widgets/Attendance.h"
#include "ui/widgets/Composed.h"
#include "ui/widgets/Fingers.h"
#include "ui/widgets/KWTools.h"
#include "ui/widgets/TypedAhead.h"

KWDocViewScenePrivate::KWDocViewScenePrivate(KWDocViewScene *view, IKWDocument *document)
    : view(view)
    , document(document)
    , renderer(new PageRenderer(document))
{
    // This timer repeats every 12 ms until it is stopped; the other two fire once for each start.
    delayScrollTimer.setInterval(12);
    delayRenderTimer.setInterval(20);
    delayRenderTimer.setSingleShot(true);
    QObject::connect(&delayScrollTimer, &QTimer::timeout, view, &KWDocViewScene::onDelayScrollTimeOut);
    QObject::connect(&delayRenderTimer, &QTimer::timeout, view, &KWDocViewScene::onDelayRenderTimeOut);
    arrivalTimer.setInterval(300);
    arrivalTimer.setSingleShot(true);
    QObject::connect(&arrivalTimer, &QTimer::timeout, view, [this] { tryAgain(); });
    // The timer is the context of these connections because it goes along with this object: the
    // captured `this` is then not used any longer. Drawing pauses while text is read, and pictures
    // are asked for again when that ends.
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
    // Moves have to arrive without a pressed button too, or the hand could not tell what lies
    // under the pointer.
    setMouseTracking(true);
    viewport()->setMouseTracking(true);
    // Qt no longer clears the background before a paint event, so painting has to cover every
    // exposed pixel itself.
    viewport()->setAttribute(Qt::WA_OpaquePaintEvent);
    verticalScrollBar()->setCursor(Qt::ArrowCursor);
    horizontalScrollBar()->setCursor(Qt::ArrowCursor);
    loadStyleSheet(this, QStringLiteral("qss/qscrollbar_common.qss"));
    m_layersLook.setSingleShot(true);
    m_layersLook.setInterval(100);
    connect(&m_layersLook, &QTimer::timeout, this, [this] {
        if (!m_layersAsk && isVisible())
            m_layersSeen = layersNow();
    });
    connect(verticalScrollBar(), &QScrollBar::valueChanged, this, &KWDocViewScene::onVscrollBarChange);
    connect(horizontalScrollBar(), &QScrollBar::valueChanged, this, &KWDocViewScene::onHscrollBarChange);

    const auto shortcut = [this](const QKeySequence &keys) {
        // The keys work only while the focus is in the view or one of its children, so F11 and
        // copying elsewhere in the window are not taken.
        return new QShortcut(keys, this, nullptr, nullptr, Qt::WidgetWithChildrenShortcut);
    };
    connect(shortcut(Qt::Key_F11), &QShortcut::activated, this, &KWDocViewScene::fullScreenRead);
    connect(shortcut(QKeySequence::Copy), &QShortcut::activated, this, [this] { copyShortCut(); });
    connect(this, &KWDocViewScene::contextMenu, this, &KWDocViewScene::createContextMenu);

    // A layer added later is asked earlier: search comes before text and text before the hand,
    // which accepts every press it gets and so has to be the last of the three.
    addLayer(m_hand = new KWDocViewHand(this));
    addLayer(m_text = new KWDocViewText(this));
    addLayer(m_search = new KWDocViewSearch(this));
    m_keys = new KeyPointer(this);
    auto *fingers = new Fingers(this, [this](QPoint distance) {
        // Outlives the single document, so `d` and the lock are checked at each movement.
        if (d && !d->locked)
            d->dragBy(distance);
    });
    fingers->draws = [this] { return anyLayer(&ViewLayer::draws); };
    makeAccessible(this);
    watchCopies();
    PageByPage::of(this); // while events go through the layers none may come
}

KWDocViewScene::~KWDocViewScene() = default;

IKWDocument *KWDocViewScene::document() { return d ? d->document : nullptr; }

void KWDocViewScene::setDocument(IKWDocument *document)
{
    if (d) {
        // The connections below use `d` without a check. They must end before it is reset, or a
        // late signal of the old document would meet a null or foreign `d`.
        if (d->document)
            disconnect(d->document, nullptr, this, nullptr);
        // Only the layers of the present mode are in use and have something to leave; the end of
        // the document concerns all of them. Both calls come before the reset, so layers can still
        // reach the document's state.
        for (ViewLayer *layer : layersOf(d->mouseMode))
            layer->leave();
        for (ViewLayer *layer : m_layers)
            layer->documentEnds();
    }
    d.reset(); // nobody waits for the picture that is being drawn
    viewport()->update();
    if (!document)
        return;
    // Must exist before the layers are told, as they may ask the view for its document at once.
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
    connect(document, &IKWDocument::moreArrived, this, [this] {
        // A running timer is not started again, so steady arrivals cannot put the attempt off:
        // with data every 100 ms it still comes about 300 ms after the first.
        if (!d->arrivalTimer.isActive())
            d->arrivalTimer.start();
    });
    for (ViewLayer *layer : m_layers)
        layer->documentShown();
    updateCursor();
    onOpenCloudFileFinished();
}

IKWMainWindow *KWDocViewScene::mainWindow() { return m_window; }

QVariant KWDocViewScene::setting(const char *name) const
{
    // Without a window the answer is an invalid QVariant, which toBool() turns into false and
    // toInt() into 0.
    return m_window ? m_window->setting()->value(QLatin1String(name)) : QVariant();
}

std::function<void()> KWDocViewScene::finishAnnotDrawing()
{
    TypedAhead::handOver(this);
    takeComposed();
    // Noted before the layers finish, since that may close the field and move the focus.
    const bool typesHere = viewport()->isAncestorOf(window()->focusWidget());
    std::function<void()> typing;
    for (ViewLayer *layer : layersOf(mouseMode()))
        if (d)
            if (const auto begun = layer->finish())
                typing = begun;
    // Outside a host call the caller gets the function and reopens the text himself. During one he
    // gets null, and the text is opened later from here, provided the focus was in the viewport.
    if (!typing || !isHostCalling())
        return typing;
    // The user knows nothing of a host that stores his text now and then.
    if (typesHere)
        afterHostCall([=, view = QPointer<KWDocViewScene>(this), shown = QPointer<IKWDocument>(document())] {
            if (view && shown && view->document() == shown)
                view->goOn(typing);
        });
    return {};
}

// As he left it, also when he looks at another tab by now.
void KWDocViewScene::goOn(const std::function<void()> &typing)
{
    const QPointer<KWDocViewScene> alive(this);
    // Opening the text can take the focus. If this view is hidden, the widget that had it gets it
    // back at the end, unless it has been destroyed meanwhile.
    const QPointer<QWidget> elsewhere(isVisible() ? nullptr : QApplication::focusWidget());
    typing();
    if (!alive)
        return;
    if (!viewport()->isAncestorOf(focusWidget())) // his text has gone: the keys would hit others
        TypedAhead::drop(this);
    if (elsewhere)
        elsewhere->setFocus();
}

#include "reader/frames/image/ImageChildFrame.h"

#include <QFileInfo>
#include <QShortcut>

#include "base/IKWGlobalManager.h"
#include "document/IKWDocManager.h"
#include "document/IKWDocument.h"
#include "reader/frames/image/ImageViewScene.h"
#include "ui/ribbon/KWRibbonBar.h"
#include "ui/ribbon/KWRibbonGeneratorUI.h"
#include "ui/view/ViewLayout.h"
#include "ui/widgets/KWBusyMark.h"
#include "ui/widgets/KWMessageBox.h"
#include "ui/window/FixedFrameUILoad.h"
#include "ui/window/IKWMainWindow.h"
#include "ui/window/KWFrameRibbon.h"

using Frame = ImageChildFrame;

const QHash<QString, ImageChildFrame::Action> &ImageChildFrame::actions()
{
    const auto mode = [](int mode) { return [mode](Frame *frame) { frame->m_view->setZoomMode(mode); }; };
    const auto zoomBy = [](float step) {
        return [step](Frame *frame) { frame->zoomTo(frame->m_document->scale() + step); };
    };
    const auto turnBy = [](int degrees) { return [degrees](Frame *frame) { frame->turn(degrees); }; };
    const auto step = [](int by) { return [by](Frame *frame) { frame->m_view->turnPage(by); }; };
    const auto ask = [](const char *request) {
        return [request](Frame *frame) { frame->mainWindow()->invoke(QLatin1String(request)); };
    };
    static const QHash<QString, Action> table = {
        { "ribb_btn_zoomout", zoomBy(-0.1f) },
        { "ribb_btn_zoomin", zoomBy(0.1f) },
        { "ribb_btn_actual", mode(0) },
        { "ribb_btn_width", mode(1) },
        { "ribb_btn_height", mode(2) },
        { "ribb_btn_wh", mode(3) },
        { "ribb_btn_page_turnright", turnBy(90) },
        { "ribb_btn_page_turnleft", turnBy(-90) },
        { "ribb_btn_first", [](Frame *frame) { frame->m_view->gotoPage(1); } },
        { "ribb_btn_pre", step(-1) },
        { "ribb_btn_next", step(1) },
        { "ribb_btn_last", [](Frame *frame) { frame->m_view->gotoPage(frame->m_document->pageCount()); } },
        { "quick_access_open", ask("openFile") },
        { "ribb_menu_open", ask("openFile") },
        { "ribb_menu_popup_open_local", ask("openFile") },
        { "ribb_menu_popup_open_network", ask("openCloud") },
        { "ribb_menu_help_about", ask("ShowAboutDlg") },
        { "ribb_menu_close", [](Frame *frame) { frame->closeTab(); } },
        { "ribb_menu_exit", [](Frame *frame) { frame->window()->close(); } },
    };
    return table;
}

ImageChildFrame::ImageChildFrame(IKWMainWindow *window, bool creationFlag)
    : KWChildFrame(window, creationFlag)
    , m_view(new ImageViewScene(window, this))
    , m_ribbon(new KWFrameRibbon(new FixedFrameUILoad(window, this), window,
          [](const QString &id) { return actions().contains(id); }))
{
    setContextMenuPolicy(Qt::PreventContextMenu);
    setCentralWidget(m_view);
    if (KWRibbonBar *bar = m_ribbon->load(QStringLiteral("img")))
        addToolBar(bar);
    connect(m_ribbon->generator(), &KWRibbonGeneratorUI::controlSignal, this,
        &ImageChildFrame::onRibbonControlEvent);
    connect(m_view, &IKWDocViewScene::currentPageChanged, this, &ImageChildFrame::updateRibbon);
    connect(m_view, &IKWDocViewScene::zoomModeChanged, this, &ImageChildFrame::updateRibbon);
    connect(m_view, &IKWDocViewScene::fullScreenRead, m_view, [this] { m_view->switchFullScreenRead(0); });
    const auto shortcut = [this](const char *keys, const char *control) {
        auto *made = new QShortcut(QKeySequence(QLatin1String(keys)), this);
        made->setContext(Qt::WidgetWithChildrenShortcut);
        connect(
            made, &QShortcut::activated, this, [this, control] { actions()[QLatin1String(control)](this); });
    };
    shortcut("Ctrl+O", "ribb_menu_open");
    shortcut("Ctrl+W", "ribb_menu_close");
}

ImageChildFrame::~ImageChildFrame() { releaseDocument(); }

void ImageChildFrame::setDocument(IKWDocument *document)
{
    m_document = document;
    connect(document, &IKWDocument::scaleChanged, this, &ImageChildFrame::updateRibbon);
    connect(document, &IKWDocument::downloadCloudFileFinished, this, &ImageChildFrame::onDocLoadFinished);
    connect(document, &IKWDocument::openURLError, this, &ImageChildFrame::onDownloadError);
    if (!document->isDownloadCloudFileFinished()) {
        m_busyMark = new KWBusyMark(QStringLiteral("正在加载中，请耐心等待"), this);
        m_busyMark->setGeometry(rect());
        connect(
            m_busyMark, &KWBusyMark::cancelBtnClicked, this, [this] { closeTab(); }, Qt::QueuedConnection);
        m_busyMark->show();
    }
    // Later, so that the tab is there and current when the document first shows.
    QMetaObject::invokeMethod(this, &ImageChildFrame::onDocLoadFinished, Qt::QueuedConnection);
}

bool ImageChildFrame::loadFile(const QString &path)
{
    IKWDocument *document = m_document ? nullptr : kwGlobal()->docManager()->open(path, nullptr);
    if (!document)
        return false;
    setDocument(document);
    return true;
}

void ImageChildFrame::onDocLoadFinished()
{
    if (!m_document || !m_document->isDownloadCloudFileFinished() || m_view->document())
        return;
    delete m_busyMark;
    m_view->setDocument(m_document);
    m_view->setPageLayout(1);
    m_view->setZoomMode(3);
    m_view->renderVisiblePages();
    m_view->setFocus();
    updateRibbon();
    emit OnOpen();
    if (m_document->isCloudFile())
        emit OnFileDownloadFinished(true);
}

void ImageChildFrame::onDownloadError()
{
    KWMessageBox::showMessage(mainWindow(), QStringLiteral("错误"), QStringLiteral("文件下载失败"), 0x400, 1);
    emit OnFileDownloadFinished(false);
    closeTab();
}

bool ImageChildFrame::close()
{
    if (!m_document)
        return true;
    releaseDocument();
    emit OnClose();
    return true;
}

void ImageChildFrame::releaseDocument()
{
    if (!m_document)
        return;
    disconnect(m_document, nullptr, this, nullptr);
    m_view->exitFullScreenRead();
    m_view->setDocument(nullptr);
    kwGlobal()->docManager()->close(m_document);
    m_document = nullptr;
}

QVariant ImageChildFrame::invoke(const QString &name, const QVariantList &args)
{
    if (name == QLatin1String("GetFilePath"))
        return infoText(3);
    if (name == QLatin1String("setZoomMode")) {
        if (args.size() == 1)
            m_view->setZoomMode(args[0].toInt());
        return QVariant();
    }
    return KWChildFrame::invoke(name, args);
}

bool ImageChildFrame::hasCommand(const QString &name)
{
    return QStringList({ "GetFilePath", "setZoomMode", "isOpen" }).contains(name);
}

QString ImageChildFrame::infoText(int kind)
{
    const QString path = m_document && kind >= 0 && kind <= 4 ? m_document->filePath() : QString();
    return kind == 0 || kind == 2 ? QFileInfo(path).fileName() : path;
}

int ImageChildFrame::tabMenuFlags()
{
    return !m_document ? 0 : m_document->isCloudFile() ? KWChildFrame::tabMenuFlags() : 60;
}

void ImageChildFrame::zoomTo(float zoom)
{
    m_view->setZoomMode(4);
    m_document->setScale(withinZoomLimits(double(zoom)));
}

void ImageChildFrame::turn(int degrees) { m_document->setRotate(m_document->rotation() + degrees); }

void ImageChildFrame::updateRibbon()
{
    if (!m_view->document())
        return;
    m_ribbon->showZoom(m_document->scale(), m_view->zoomMode());
    m_ribbon->showPage(qMax(1, m_view->currentPage()), m_document->pageCount(), m_view->hasNextPage());
    const bool turns = m_document->docType() != 9; // animated pictures do not
    m_ribbon->setEnabled(QStringLiteral("ribb_btn_page_turnright"), turns);
    m_ribbon->setEnabled(QStringLiteral("ribb_btn_page_turnleft"), turns);
}

void ImageChildFrame::onRibbonControlEvent(QObject *control, const QString &signal, const QList<void *> &args)
{
    const QString id = control->objectName();
    if (id == QLatin1String("ribb_menu_recentFile") && !args.isEmpty()) {
        mainWindow()->openFile(*static_cast<QString *>(args.first()));
    } else if (signal == QLatin1String("clicked()")) {
        const Action action = actions().value(id);
        if (action && m_document)
            action(this);
    } else if (id == QLatin1String("ribb_btn_zoom") && m_view->document()) {
        const float zoom = m_ribbon->typedZoom(id);
        if (zoom > 0 && qAbs(zoom - m_document->scale()) > 0.001f)
            zoomTo(zoom);
        updateRibbon();
    }
}

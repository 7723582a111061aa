/*
 * Shows an image document in a tab, with a bar for damage above the view, and ties it to ribbon,
 * page navigation and printer. loadFile() opens a document and setDocument() attaches it, but the
 * view gets it only in onDocLoadFinished(), once it has been downloaded. Until then m_document is
 * set while m_view->document() is not, and the methods test whichever they need. releaseDocument()
 * undoes this for close() and the destructor, and invoke() runs commands by name.
 */
#include "reader/frames/image/ImageChildFrame.h"

#include <QFileInfo>
#include <QUrl>
#include <QVBoxLayout>

#include "base/IKWGlobalManager.h"
#include "document/IKWDocManager.h"
#include "document/IKWDocument.h"
#include "reader/frames/image/ImageViewScene.h"
#include "ui/frame/IKWMainWindow.h"
#include "ui/print/KWPrintFeature.h"
#include "ui/ribbon/FixedFrameUILoad.h"
#include "ui/ribbon/KWFrameRibbon.h"
#include "ui/ribbon/KWRibbonBar.h"
#include "ui/signing/VerdictBar.h"
#include "ui/view/KWPageNavigation.h"
#include "ui/widgets/KWBusyMark.h"
#include "ui/widgets/KWMessageBox.h"
#include "ui/window/KWMenuFeature.h"

// controls() asks m_pages and m_printer for their rows, so both have to exist before m_ribbon.
// Members are made in the order in which the class declares them.
ImageChildFrame::ImageChildFrame(IKWMainWindow *window, bool creationFlag)
    : KWChildFrame(window, creationFlag)
    , m_view(new ImageViewScene(window, this))
    , m_damage(new VerdictBar)
    , m_pages(new KWPageNavigation(this))
    , m_printer(new KWWindowPrinter(window, this))
    , m_ribbon(new KWFrameRibbon(new FixedFrameUILoad(window, this), window, this, controls()))
{
    setContextMenuPolicy(Qt::PreventContextMenu);
    auto *const middle = new QWidget;
    auto *const column = new QVBoxLayout(middle);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(0);
    column->addWidget(m_damage);
    column->addWidget(m_view, 1);
    // Focus given to the middle widget goes on to the view, since the widget itself only holds the
    // layout.
    middle->setFocusProxy(m_view);
    setCentralWidget(middle);
    connect(m_damage, &VerdictBar::leftWithKeys, m_view, qOverload<>(&QWidget::setFocus));
    if (KWRibbonBar *bar = m_ribbon->load(QStringLiteral("img")))
        addToolBar(bar);
    m_ribbon->setView(m_view);
    m_pages->setView(m_view);
    m_printer->setCurrentPage([this] { return m_view->currentPage(); });
}

KWControlTable ImageChildFrame::controls()
{
    KWControlTable table = menuControls(this, mainWindow());
    replaceRows(table, m_pages->controls());
    replaceRows(table, m_printer->controls());
    return table;
}

ImageChildFrame::~ImageChildFrame() { releaseDocument(); }

void ImageChildFrame::setDocument(IKWDocument *document)
{
    m_document = document;
    connect(document, &IKWDocument::scaleChanged, m_ribbon, &KWFrameRibbon::showZoom);
    connect(
        document, &IKWDocument::damageFound, this, [this] { m_damage->showDamage(m_document->damage()); });
    // A download that ends later arrives by this signal, a document that is already complete by
    // the queued call below. If both come, the second finds the view filled and returns.
    connect(document, &IKWDocument::downloadCloudFileFinished, this, &ImageChildFrame::onDocLoadFinished);
    connect(document, &IKWDocument::openURLError, this, &ImageChildFrame::onDownloadError);
    if (!document->isDownloadCloudFileFinished()) {
        m_busyMark = new KWBusyMark(QStringLiteral("正在加载中，请耐心等待"), this);
        m_busyMark->setGeometry(rect());
        // Queued, so that the tab is not closed while the mark is still sending its click.
        connect(
            m_busyMark, &KWBusyMark::cancelBtnClicked, this, [this] { closeTab(); }, Qt::QueuedConnection);
        m_busyMark->show();
    }
    // Later, so that the tab is there and current when the document first shows.
    QMetaObject::invokeMethod(this, &ImageChildFrame::onDocLoadFinished, Qt::QueuedConnection);
}

bool ImageChildFrame::loadFile(const QString &path)
{
    // A frame takes one document: while it has one, nothing is opened and the answer is false.
    IKWDocument *document = m_document ? nullptr : kwGlobal()->docManager()->open(path, nullptr);
    if (!document)
        return false;
    setDocument(document);
    return true;
}

void ImageChildFrame::onDocLoadFinished()
{
    // The queued call may come after the document was released, before its download has ended, or
    // when the view has it already; in each case there is nothing to do.
    if (!m_document || !m_document->isDownloadCloudFileFinished() || m_view->document())
        return;
    delete m_busyMark;
    m_view->setDocument(m_document);
    m_printer->setDocument(m_document);
    m_view->setPageLayout(OnePage);
    m_view->setZoomMode(FitPage);
    m_view->renderVisiblePages();
    m_view->setFocus();
    updateRibbon();
    emit OnOpen();
    if (m_document->isCloudFile())
        emit OnFileDownloadFinished(true);
}

void ImageChildFrame::onDownloadError()
{
    // For a cloud file infoText() gives the file's name and not its address. Without a name,
    // trimmed() removes the line break that would be left at the end.
    KWMessageBox::showMessage(mainWindow(), QStringLiteral("错误"),
        QStringLiteral("文件下载失败\n%1").arg(infoText(BareFileName)).trimmed(), KWMessageBox::Ok,
        KWMessageBox::Error);
    emit OnFileDownloadFinished(false);
    closeTab();
}

// Answers true with or without a document, but OnClose is sent only if there was one, so a second
// call is silent. The destructor releases without the signal.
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
    // Cut first, so that nothing the document sends while it closes reaches this frame. Printer
    // and view then let go of it before the manager closes it, since they would otherwise keep a
    // pointer to it. Setting m_document to null makes a later call, such as the destructor's after
    // close(), do nothing.
    disconnect(m_document, nullptr, this, nullptr);
    m_printer->setDocument(nullptr);
    m_view->exitFullScreenRead();
    m_view->setDocument(nullptr);
    kwGlobal()->docManager()->close(m_document);
    m_document = nullptr;
}

QVariant ImageChildFrame::invoke(const QString &name, const QVariantList &args)
{
    if (name == QLatin1String("GetFilePath"))
        return infoText(PlainFilePath);
    // Any other number of arguments is ignored and the result is the same empty value.
    if (name == QLatin1String("setZoomMode")) {
        if (args.size() == 1)
            m_view->setZoomMode(args[0].toInt());
        return QVariant();
    }
    // Does not return: after the update the base class gets the command as well.
    if (name == QLatin1String("updateRibbons") || name == QLatin1String("EnableTools")) // by a host
        updateRibbon();
    // Runs only with exactly five arguments; otherwise the result is an empty value and the base
    // class is not asked.
    if (name == QLatin1String("PrintOut"))
        return args.size() == 5 ? m_printer->commands().value(name).run(args) : QVariant();
    return KWChildFrame::invoke(name, args);
}

bool ImageChildFrame::hasCommand(const QString &name)
{
    // Has to be kept in step with invoke(). "isOpen" has no branch there and goes to the base
    // class.
    return QStringList({ "GetFilePath", "setZoomMode", "updateRibbons", "EnableTools", "PrintOut", "isOpen" })
        .contains(name);
}

QString ImageChildFrame::infoText(int kind)
{
    // The kinds are used as a range from TabCaption to DocumentPath; a number outside it, or no
    // document, gives an empty text. For a local /tmp/a.png, TabCaption and BareFileName give
    // "a.png", the others the whole path.
    if (!m_document || kind < TabCaption || kind > DocumentPath)
        return QString();
    const QString path = m_document->filePath();
    const bool isName = kind == TabCaption || kind == BareFileName;
    if (m_document->isCloudFile() && (isName || kind == TabTip)) // the address may hold a secret
        return m_document->cloudFileName();
    return isName ? QFileInfo(path).fileName() : path;
}

int ImageChildFrame::tabMenuFlags()
{
    return !m_document ? 0 : m_document->isCloudFile() ? KWChildFrame::tabMenuFlags() : 60;
}

void ImageChildFrame::updateRibbon()
{
    // A host may ask for this through invoke() before the document is loaded. Once the view has
    // one, m_document is set too and can be used below.
    if (!m_view->document())
        return;
    m_ribbon->showBar(true);
    m_ribbon->showZoom();
    m_ribbon->showPages();
    m_ribbon->showHostSwitches();
    // The ids are put together, "first" becoming "ribb_btn_first". With a single page all five are
    // hidden.
    for (const char *id : { "first", "pre", "goto", "next", "last" }) // a TIFF may have several pages
        m_ribbon->set(QStringLiteral("ribb_btn_") + QLatin1String(id), QStringLiteral("visible"),
            m_document->pageCount() > 1);
    // Turning is offered for a document that cannot Play, so the value is the opposite of that
    // ability.
    for (const char *id : { "turnright", "turnleft" })
        m_ribbon->set(QStringLiteral("ribb_btn_page_") + QLatin1String(id), QStringLiteral("enabled_still"),
            !m_document->can(KWDocAbility::Play), QStringLiteral("enabled"));
}

#include "ui/window/KWFixedChildFrame.h"

#include <QDate>
#include <QFileInfo>
#include <QUrlQuery>
#include <QVBoxLayout>

#include "base/IKWSetting.h"
#include "base/KWLog.h"
#include "document/IKWDocSignatureManager.h"
#include "document/IKWDocument.h"
#include "ui/annot/KWAnnotFeature.h"
#include "ui/panel/KWNaviPanel.h"
#include "ui/signing/KWVerifyingFeature.h"
#include "ui/view/KWDocViewScene.h"
#include "ui/widgets/KWMessageBox.h"
#include "ui/widgets/KWNavigationBar.h"
#include "ui/widgets/KWTitleBar.h"
#include "ui/frame/EditGate.h"
#include "ui/frame/IKWMainWindow.h"
#include "ui/frame/KWChildFrame.h"
#include "ui/jobs/KWExportFeature.h"
#include "ui/stamp/KWMarksFeature.h"
#include "ui/pages/KWPagesFeature.h"
#include "ui/view/KWTextFeature.h"
#include "ui/window/SharedFeatures.h"

KWFixedChildFrame::KWFixedChildFrame(IKWMainWindow *window, bool creationFlag)
    : IKWFixedChildFrame(window->pageArea())
    , m_window(window)
    , m_creationFlag(creationFlag)
{
    setWindowFlags(Qt::Widget);                   // a page of the main window, no window of its own
    setContextMenuPolicy(Qt::PreventContextMenu); // the bars are not to be hidden by a right click
    auto *centre = new QWidget(this);
    m_centre = new QVBoxLayout(centre);
    m_centre->setContentsMargins(0, 0, 0, 0);
    setCentralWidget(centre);
    relaySignals(IKWChildFrame::staticMetaObject, this, window);

    addSharedFeatures(this);
}

KWFixedChildFrame::~KWFixedChildFrame() { releaseDocument(); }

// A feature that derives from one that is there takes its place.
void KWFixedChildFrame::addFeature(KWFrameFeature *feature)
{
    for (int i = m_features.size() - 1; i >= 0; --i) {
        const QMetaObject *there = m_features[i]->metaObject();
        if (there != &KWFrameFeature::staticMetaObject && feature->metaObject()->inherits(there))
            delete m_features.takeAt(i);
    }
    m_features.append(feature);
    m_commands.clear();
}

QVariant KWFixedChildFrame::setting(const char *name)
{
    return m_window->setting()->value(QLatin1String(name));
}

KWTitleBarTabItem *KWFixedChildFrame::tab() const
{
    return m_window->titleBar()
        ? m_window->titleBar()->navigationBar()->findItem(const_cast<KWFixedChildFrame *>(this))
        : nullptr;
}

void KWFixedChildFrame::tell(const QString &title, const QString &text, QWidget *parent)
{
    const bool isError = title == QStringLiteral("错误");
    KWMessageBox::showMessage(parent ? parent : this, title, text, KWMessageBox::Ok,
        isError ? KWMessageBox::Error : KWMessageBox::Information);
}

bool KWFixedChildFrame::closeTab() { return removeTab(this, m_window); }
void KWFixedChildFrame::on_appmenu_close_clicked() { closeTab(); }

int KWFixedChildFrame::tabMenuFlags()
{
    if (!m_document)
        return 0;
    if (!m_document->isCloudFile())
        return 60;
    return m_creationFlag ? 8 : 24;
}

// Names. "?docIndex=0&docVersion=1" at the end of a path chooses a document and a version of a package; any
// other "?" belongs to the name.

static int queryStart(const QString &address)
{
    const int start = address.lastIndexOf(QLatin1Char('?'));
    if (start < 0)
        return -1;
    const QUrlQuery query(address.mid(start + 1));
    return query.hasQueryItem("docIndex") || query.hasQueryItem("docVersion") ? start : -1;
}

static QString withoutDocQuery(const QString &address)
{
    const int start = queryStart(address);
    if (start < 0)
        return address;
    QStringList rest;
    for (const QString &item : address.mid(start + 1).split(QLatin1Char('&'), Qt::SkipEmptyParts)) {
        if (!item.startsWith(QLatin1String("docIndex=")) && !item.startsWith(QLatin1String("docVersion=")))
            rest.append(item);
    }
    return address.left(start)
        + (rest.isEmpty() ? QString() : QLatin1Char('?') + rest.join(QLatin1Char('&')));
}

QString KWFixedChildFrame::docSuffixText(const QString &address)
{
    const int start = queryStart(address);
    const QUrlQuery query(start < 0 ? QString() : address.mid(start + 1));
    QString text;
    if (query.hasQueryItem("docIndex"))
        text += QStringLiteral("(文档:%1)").arg(query.queryItemValue("docIndex").toInt() + 1);
    if (query.hasQueryItem("docVersion"))
        text += QStringLiteral("(版本:%1)").arg(query.queryItemValue("docVersion"));
    return text;
}

QString KWFixedChildFrame::stripDocQuery(const QString &address)
{
    return withoutDocQuery(address) + docSuffixText(address);
}

QString KWFixedChildFrame::currentFileName()
{
    if (!m_document)
        return {};
    if (isComplete() && m_document->getDocTabDisplay() == 1) {
        const QString title = m_document->getDocProperty(QStringLiteral("Title")).toString();
        if (!title.isEmpty())
            return title;
    }
    if (m_creationFlag)
        return m_document->cloudFileName();
    if (m_document->isCloudFile())
        return m_document->cloudFileName() + docSuffixText(m_document->filePath());
    return QFileInfo(withoutDocQuery(m_document->filePath())).fileName()
        + docSuffixText(m_document->filePath());
}

QString KWFixedChildFrame::currentFile()
{
    if (!m_document)
        return {};
    if (m_creationFlag)
        return m_document->cloudFileName();
    if (m_document->isCloudFile())
        return m_document->cloudFileName() + docSuffixText(m_document->filePath());
    return stripDocQuery(m_document->filePath());
}

QString KWFixedChildFrame::GetFilePath()
{
    return m_document ? withoutDocQuery(m_document->filePath()) : QString();
}

QString KWFixedChildFrame::infoText(int kind)
{
    if (!m_document)
        return {};
    switch (kind) {
    case TabCaption:
        return currentFileName();
    case TabTip:
        return currentFile();
    case BareFileName:
        return m_document->isCloudFile() ? m_document->cloudFileName() : QFileInfo(GetFilePath()).fileName();
    case PlainFilePath:
        return GetFilePath();
    case DocumentPath:
        return m_document->filePath();
    default:
        return {};
    }
}

// Plain answers from the document.

IKWDocument *KWFixedChildFrame::getDoc() { return m_document; }
IKWDocViewScene *KWFixedChildFrame::getView() { return m_view; }

int KWFixedChildFrame::getPageCount() { return m_document ? m_document->pageCount() : 0; }
int KWFixedChildFrame::getCurPageNo() { return m_view ? m_view->currentPage() : 0; }

QByteArray KWFixedChildFrame::getFileStream(bool base64)
{
    if (m_view)
        m_view->finishAnnotDrawing();
    const QByteArray content = m_document ? m_document->urlContent() : QByteArray();
    return base64 ? content.toBase64() : content;
}

double KWFixedChildFrame::getZoomRadio() { return m_document ? double(m_document->scale() * 100) : 1; }

void KWFixedChildFrame::setZoomRadio(double percent) { pages()->zoomTo(percent / 100); }

void KWFixedChildFrame::setMetaData(const QString &key, const QString &value)
{
    if (m_document && m_document->docType() == OfdDocument && isPermitted(m_document, "PermsEdit"))
        m_document->setDocumentMetaData(key, value);
}

QString KWFixedChildFrame::getMetaData(const QString &key)
{
    return m_document && m_document->docType() == OfdDocument ? m_document->getDocumentMetaData(key)
                                                              : QString();
}

void KWFixedChildFrame::setSealId(const QString &id)
{
    if (IKWDocSignatureManager *signatures = m_document ? m_document->signatureManager() : nullptr)
        signatures->setBoundSealId(id);
}

int KWFixedChildFrame::GetDocSignsCount()
{
    IKWDocSignatureManager *signatures = m_document ? m_document->signatureManager() : nullptr;
    return signatures ? signatures->getSignCount() : 0;
}

// What the features carry out.

KWPageNavigation *KWFixedChildFrame::pages() const { return feature<KWPagesFeature>()->navigation(); }
bool KWFixedChildFrame::jumpToPage(int page) { return pages()->jumpToPage(page); }
bool KWFixedChildFrame::LockScreen() { return feature<KWPagesFeature>()->LockScreen(); }
bool KWFixedChildFrame::UnLockScreen() { return feature<KWPagesFeature>()->UnLockScreen(); }
bool KWFixedChildFrame::isLockScreen() { return feature<KWPagesFeature>()->isLockScreen(); }

bool KWFixedChildFrame::search(const QString &text, bool wholeWord, bool caseSensitive)
{
    return feature<KWTextFeature>()->search(text, wholeWord, caseSensitive);
}

bool KWFixedChildFrame::FindNext(bool reverse) { return feature<KWTextFeature>()->FindNext(reverse); }

int KWFixedChildFrame::GoToText(
    const QString &text, bool wholeWord, bool caseSensitive, bool backward, bool unused)
{
    return feature<KWTextFeature>()->GoToText(text, wholeWord, caseSensitive, backward, unused);
}

void KWFixedChildFrame::autoVerifySign() { feature<KWVerifyingFeature>()->autoVerifySign(); }

QString KWFixedChildFrame::getTaggedText(const QString &path)
{
    return feature<KWTextFeature>()->getTaggedText(path);
}

QString KWFixedChildFrame::getTaggedRect(const QString &path)
{
    return feature<KWTextFeature>()->getTaggedRect(path);
}

void KWFixedChildFrame::addTextAnnot(int page, const QString &text, const QString &fontName,
    const QString &fontSize, int x, int y, const QString &colour)
{
    feature<KWAnnotFeature>()->addTextAnnot(page, text, fontName, fontSize, x, y, colour);
}

void KWFixedChildFrame::addBarCode(const QString &text, int page, int x, int y, int unused1, int unused2,
    int opacity, bool barCode, int rotation)
{
    feature<KWMarksFeature>()->addBarCode(text, page, x, y, unused1, unused2, opacity, barCode, rotation);
}

QString KWFixedChildFrame::addTrackInfo(const QString &xml)
{
    return feature<KWMarksFeature>()->addTrackInfo(xml);
}

void KWFixedChildFrame::clearTrackInfo() { feature<KWMarksFeature>()->clearTrackInfo(); }

bool KWFixedChildFrame::exportFile(
    const QString &path, int unused1, int dpi, const QString &pages, int unused2)
{
    return feature<KWExportFeature>()->exportFile(path, unused1, dpi, pages, unused2);
}

bool KWFixedChildFrame::exportImgResource(const QString &folder, const QString &pages)
{
    return feature<KWExportFeature>()->exportImgResource(folder, pages);
}

int KWFixedChildFrame::getExportStatus() { return feature<KWExportFeature>()->getExportStatus(); }
void KWFixedChildFrame::onCancelExport() { feature<KWExportFeature>()->onCancelExport(); }

void KWFixedChildFrame::switchFullScreenRead(int unused)
{
    if (m_view && m_document)
        m_view->switchFullScreenRead(unused);
}

QString KWFixedChildFrame::getOpeParam() { return m_view ? m_view->getOpeParam() : QString(); }
bool KWFixedChildFrame::setOpeParam(const QString &json) { return m_view && m_view->setOpeParam(json); }

// Rights and permissions.

void KWFixedChildFrame::setSaveRight(int right)
{
    m_saveRight = right != 0;
    updateRibbons(Controls::Saving);
}

bool KWFixedChildFrame::setPrintRight(int right) { return m_printRight = right != 0; }

void KWFixedChildFrame::setDocumentReadOnly(bool on)
{
    if (!m_document)
        return;
    m_document->setDocumentReadOnly(on);
    updateRibbons(Controls::Rights);
}

void KWFixedChildFrame::setValidPeriod(const QString &start, const QString &end)
{
    if (!m_document)
        return;
    const QString format = QStringLiteral("yyyy-MM-dd");
    m_document->setDocProperty(QStringLiteral("PermsValidPriodStart"), QDate::fromString(start, format));
    m_document->setDocProperty(QStringLiteral("PermsValidPriodEnd"), QDate::fromString(end, format));
    updateRibbons(Controls::Rights);
}

void KWFixedChildFrame::setPermission(int kind, bool allowed, int count)
{
    static const char *const names[] = { "PermsEdit", "PermsAnnot", "PermsExport", "PermsSignature",
        "PermsWatermark", "PrintScreen" };
    if (!m_document)
        return;
    if (kind >= 0 && kind < 6)
        m_document->setDocProperty(QString::fromLatin1(names[kind]), allowed);
    else if (kind == 6)
        m_document->setDocProperty(
            QStringLiteral("PermsPrint"), QStringLiteral("%1,%2").arg(int(allowed)).arg(count));
    updateRibbons(Controls::Rights);
}

bool KWFixedChildFrame::permission(const char *name)
{
    return m_document && m_document->getDocProperty(QString::fromLatin1(name)).toBool();
}

bool KWFixedChildFrame::hasRight(KWRight right)
{
    if (!m_document)
        return false;
    const bool saves = m_saveRight && setting("SaveEnable").toBool();
    switch (right) {
    case KWRight::None:
        return true;
    case KWRight::Edits:
        return permission("PermsEdit");
    case KWRight::Annotates:
        return permission("PermsEdit") && permission("PermsAnnot");
    case KWRight::Signs:
        return permission("PermsEdit") && permission("PermsSignature");
    case KWRight::Marks:
        return permission("PermsEdit") && permission("PermsWatermark");
    case KWRight::Exports:
        return permission("PermsExport") && setting("ExportEnable").toBool();
    case KWRight::Protects:
        return !m_document->isCloudFile()
            && m_document->getDocProperty(QStringLiteral("PermsEdit"), -1, false).toBool();
    case KWRight::Saves:
        return saves;
    case KWRight::SavesCopies:
        return saves && setting("SaveAsEnble").toBool() && permission("PermsExport");
    }
    return false;
}

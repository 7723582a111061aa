/*
 * Builds the window of one document and answers questions about it: names, paths, page numbers,
 * metadata and rights. The answers come from m_document and m_view. The document is null before
 * setDocument() and after releaseDocument(), so the getters check it and fall back to an empty or
 * zero value. Features are collected from the constructor on, and their commands are gathered
 * later from that list. hasRight() joins what the document grants with the settings and the
 * window's own save right.
 */
#include "ui/window/KWFixedChildFrame.h"

#include <QFileInfo>
#include <QVBoxLayout>

#include "base/IKWSetting.h"
#include "base/KWLog.h"
#include "document/IKWDocument.h"
#include "ui/frame/EditGate.h"
#include "ui/frame/IKWMainWindow.h"
#include "ui/frame/KWChildFrame.h"
#include "ui/view/KWDocViewScene.h"
#include "ui/widgets/KWMessageBox.h"
#include "ui/widgets/KWNavigationBar.h"
#include "ui/widgets/KWTitleBar.h"
#include "ui/frame/DocumentAddress.h"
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
    m_centre->setSpacing(0);
    setCentralWidget(centre);
    relaySignals(IKWChildFrame::staticMetaObject, this, window);

    addSharedFeatures(this);
}

// After a close() that went through there is nothing left to do, as releaseDocument() returns when
// the document is null.
KWFixedChildFrame::~KWFixedChildFrame() { releaseDocument(); }

// A feature that derives from one that is there takes its place.
void KWFixedChildFrame::addFeature(KWFrameFeature *feature)
{
    // Backwards, so that takeAt() does not shift the entries still to be looked at. inherits()
    // also holds for the class itself, so a second feature of the same class replaces the first. A
    // plain KWFrameFeature is exempt: every feature derives from it, so the next one added would
    // throw it out.
    for (int i = m_features.size() - 1; i >= 0; --i) {
        const QMetaObject *there = m_features[i]->metaObject();
        if (there != &KWFrameFeature::staticMetaObject && feature->metaObject()->inherits(there))
            delete m_features.takeAt(i);
    }
    m_features.append(feature);
    // The table may still hold functions that captured a feature deleted above.
    m_commands.clear();
}

QVariant KWFixedChildFrame::setting(const char *name)
{
    return m_window->setting()->value(QLatin1String(name));
}

KWTitleBarTabItem *KWFixedChildFrame::tab() const
{
    // Null when the window has no title bar, so callers must check the result.
    return m_window->titleBar()
        ? m_window->titleBar()->navigationBar()->findItem(const_cast<KWFixedChildFrame *>(this))
        : nullptr;
}

void KWFixedChildFrame::tell(const QString &title, const QString &text, QWidget *parent)
{
    // The title alone picks the icon: any other text than this one gives the information icon.
    const bool isError = title == QStringLiteral("错误");
    KWMessageBox::showMessage(parent ? parent : this, title, text, KWMessageBox::Ok,
        isError ? KWMessageBox::Error : KWMessageBox::Information);
}

bool KWFixedChildFrame::closeTab() { return removeTab(this, m_window); }

int KWFixedChildFrame::tabMenuFlags()
{
    if (!m_document)
        return 0;
    if (!m_document->isCloudFile())
        return 60;
    return m_creationFlag ? 8 : 24;
}

QString KWFixedChildFrame::currentFileName()
{
    if (!m_document)
        return {};
    // The title counts only when all of the document is here and the document asks for it. An
    // empty title falls through to the file names below.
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
    return withoutDocQuery(m_document->filePath()) + docSuffixText(m_document->filePath());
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
int KWFixedChildFrame::getPageCount() { return m_document ? m_document->pageCount() : 0; }
int KWFixedChildFrame::getCurPageNo() { return m_view ? m_view->currentPage() : 0; }

QByteArray KWFixedChildFrame::getFileStream(bool base64)
{
    // What is still being drawn has to be finished before the bytes are read, or they could lack
    // it.
    if (m_view)
        m_view->finishAnnotDrawing();
    const QByteArray content = m_document ? m_document->urlContent() : QByteArray();
    return base64 ? content.toBase64() : content;
}

void KWFixedChildFrame::setMetaData(const QString &key, const QString &value)
{
    if (m_document && m_document->can(KWDocAbility::AnswerMetaData))
        m_document->setDocumentMetaData(key, value);
}

QString KWFixedChildFrame::getMetaData(const QString &key)
{
    return m_document && m_document->can(KWDocAbility::AnswerMetaData) ? m_document->getDocumentMetaData(key)
                                                                       : QString();
}

// Rights and permissions.

void KWFixedChildFrame::setSaveRight(int right)
{
    m_saveRight = right != 0;
    updateRibbons(Controls::Saving);
}

void KWFixedChildFrame::setDocumentReadOnly(bool on)
{
    if (!m_document)
        return;
    m_document->setDocumentReadOnly(on);
    updateRibbons(Controls::Rights);
}

bool KWFixedChildFrame::hasRight(KWRight right)
{
    if (!m_document)
        return false;
    // The window's right and the setting must both allow it, so setSaveRight(0) stops saving
    // whatever the setting says.
    const bool saves = m_saveRight && setting("SaveEnable").toBool();
    switch (right) {
    case KWRight::None:
        return true;
    case KWRight::Exports:
        return m_document->grants(right) && setting("ExportEnable").toBool();
    case KWRight::Protects:
        // Asks for the right to edit as the file itself gives it, and refuses any cloud file.
        return !m_document->isCloudFile() && m_document->grants(KWRight::Edits, KWRightAsked::InFile);
    case KWRight::Saves:
        return saves;
    case KWRight::SavesCopies:
        // Stricter than Saves: with all settings on and exports granted, one hidden page is enough
        // to refuse a copy while plain saving stays allowed.
        return saves && setting("SaveAsEnble").toBool() && m_document->grants(KWRight::Exports)
            && m_document->hiddenPages().isEmpty(); // a copy would show them
    default:
        return m_document->grants(right);
    }
}

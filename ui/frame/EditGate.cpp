/*
 * Decides whether a change to a document may go ahead. Both mayEdit() and isPermitted() go through
 * grants(), which emits changeComes before it asks the document for the right. mayEdit() then
 * compares the signatures that the change would break with the number kept as a property on the
 * document, and asks the user only when there are more. Choosing a copy leads through saveAsCopy()
 * and askForCopy(), and the answer counts only when the document has moved to another path.
 */
#include "ui/frame/EditGate.h"

#include <QFileInfo>
#include <QPointer>

#include "base/IKWGlobalManager.h"
#include "base/KWFile.h"
#include "base/KWLog.h"
#include "document/IKWDocAnnotManager.h"
#include "document/IKWDocument.h"
#include "ui/frame/IKWChildFrame.h"
#include "ui/frame/IKWMainWindow.h"
#include "ui/widgets/Attendance.h"
#include "ui/widgets/KWMessageBox.h"
#include "ui/widgets/KWTools.h"

// So many signatures the user has agreed to lose; one that is added later is asked about again.
static const char agreed[] = "signaturesGivenUp";

EditGate *EditGate::instance()
{
    // Built on the first call and shared from then on, so whoever connects to changeComes hears of
    // the changes to all documents.
    static EditGate gate;
    return &gate;
}

QString askForCopy(IKWChildFrame *frame, IKWDocument *document, const QString &title, const QString &name)
{
    const QFileInfo original(frame->infoText(PlainFilePath));
    // A cloud file starts in the folder of the last save instead of its own, provided that there
    // is a global manager.
    const QString folder = document->isCloudFile() && kwGlobal() ? kwGlobal()->lastSaveFilePath()
                                                                 : original.path();
    // completeBaseName() drops only the last suffix: "a.b.ofd" proposes "a.b - 副本", and the
    // document's format adds the suffix again.
    const QString base = name.isEmpty() ? original.completeBaseName() + QStringLiteral(" - 副本") : name;
    return getSaveFileNameWithSuffix(frame, title,
        freeFile(QStringLiteral("%1/%2.%3").arg(folder, base, QLatin1String(document->format().suffix))),
        QString::fromUtf8(document->format().files));
}

static bool saveAsCopy(IKWMainWindow *window, const QPointer<IKWDocument> &document)
{
    // The path is taken before the dialog, because the comparison at the end needs the old one.
    const QString before = document->filePath();
    IKWChildFrame *frame = window ? window->findChildFrame(before) : nullptr;
    if (!frame)
        return false;
    const QPointer<IKWChildFrame> alive(frame);
    const QString path = askForCopy(frame, document, QStringLiteral("另存副本"), QString());
    // The dialog and the saving can outlive frame and document, hence the guarded pointers. A path
    // that stays the same means that the changes would still reach the signed file, so that counts
    // as no copy.
    return !path.isEmpty() && alive && frame->saveFileAs(path) && document && document->filePath() != before;
}

// That such a change breaks. A protection lies around what is signed.
static int signaturesAt(IKWDocument *document, KWRight right)
{
    if (right == KWRight::Protects)
        return 0;
    // Annotating counts only the signatures on annotations; without an annotation manager it falls
    // back to all signatures of the document, as for other rights.
    IKWDocAnnotManager *annots = right == KWRight::Annotates ? document->annotManager() : nullptr;
    return annots ? annots->signaturesOnAnnots() : document->signatureCount();
}

static bool grants(IKWDocument *document, KWRight right, KWRightAsked asked)
{
    // Has to come before the right is asked, so that listeners finish their own pending change
    // first.
    emit EditGate::instance()->changeComes(document);
    return document->grants(right == KWRight::Protects ? KWRight::Edits : right, asked);
}

bool isPermitted(IKWDocument *document, KWRight right)
{
    const bool granted = grants(document, right, KWRightAsked::ByHost);
    if (!granted) {
        KW_INFO(KWLogCommand, QStringLiteral("refused: the document lacks %1").arg(rightName(right)));
        goesUnheard(windowInFront(), QStringLiteral("当前文档不允许此操作"));
    }
    return granted;
}

bool mayEdit(IKWMainWindow *window, IKWDocument *document, KWRight right, bool isKept)
{
    const QPointer<IKWDocument> asked(document);
    if (!document)
        return false;
    const QString title = QStringLiteral("提示");
    if (!grants(document, right, KWRightAsked::ByUser)) {
        KWMessageBox::tell(window, QStringLiteral("当前文档不允许编辑"));
        return false;
    }
    const int signatures = isKept ? signaturesAt(document, right) : 0;
    // An unset property reads as 0, so a document without signatures passes unasked. After the
    // user has given up 2, a count of 2 passes and 3 asks again.
    if (signatures <= document->property(agreed).toInt())
        return true;
    // Without a copy to offer, the Yes button and its sentence are left out and Cancel becomes the
    // default.
    const bool mayCopy = document->isTemporary() || document->grants(KWRight::Exports);
    KWMessageBox question(window, title,
        QStringLiteral("文档已签章，修改后签章失效。")
            + (mayCopy ? QStringLiteral("\n可以先另存一个副本，在副本中修改，原文件的签章不受影响。")
                       : QString()),
        (mayCopy ? KWMessageBox::Yes : 0) | KWMessageBox::No | KWMessageBox::Cancel, KWMessageBox::Warning);
    question.setButtonText(KWMessageBox::Yes, QStringLiteral("另存副本"));
    question.setButtonText(KWMessageBox::No, QStringLiteral("仍要修改"));
    if (!mayCopy)
        question.setDefaultButton(KWMessageBox::Cancel);
    const int answer = question.exec();
    // exec() runs an event loop in which the document may be deleted, so the guard is read first.
    // Cancel, or a copy that did not come about, refuses the change.
    if (!asked || !(answer == KWMessageBox::No || (answer == KWMessageBox::Yes && saveAsCopy(window, asked))))
        return false;
    // Stored only after consent, so a cancelled question comes again at the next change. After a
    // copy the same object stands for the new file, which takes over the count.
    document->setProperty(agreed, signatures);
    return true;
}

bool takeForeignFile(IKWDocument *document)
{
    static const char told[] = "toldVersion";
    const QByteArray version = document ? document->foreignFile() : QByteArray();
    if (version.isEmpty() || version == document->property(told).toByteArray())
        return false;
    // Remembered on the document, so the same version answers true once and a later one is told
    // again.
    document->setProperty(told, version);
    return true;
}

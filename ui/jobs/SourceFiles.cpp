/*
 * Prepares files for a job that reads their pages. askForSource() lets the user pick one and
 * checks that it may be exported; offerToSave() then finds the windows that show the files, offers
 * to save changes and asks each window's features for consent. False or an empty path tells the
 * caller not to go on. Questions run event loops in which windows can close, so parent, frames and
 * features are held by QPointer.
 */
#include "ui/jobs/SourceFiles.h"

#include <QFileInfo>
#include <QPointer>
#include <QVector>

#include "base/IKWGlobalManager.h"
#include "base/KWText.h"
#include "document/IKWDocManager.h"
#include "document/IKWDocument.h"
#include "ui/frame/IKWChildFrame.h"
#include "ui/frame/IKWMainWindow.h"
#include "ui/frame/KWFrameFeature.h"
#include "ui/widgets/KWMessageBox.h"
#include "ui/widgets/KWTools.h"

using Frames = QVector<QPointer<IKWChildFrame>>;

// True means the job may go on: nothing was changed, all was saved, or the user does without
// saving. Cancelling, a failed save or a vanished parent gives false.
static bool offerToSaveChanged(
    QWidget *parent, const Frames &changed, const QList<QPair<QString, QString>> &names)
{
    if (changed.isEmpty())
        return true;
    KWMessageBox question(parent, QStringLiteral("提示"),
        QStringLiteral("以下文档有未保存的修改，是否先保存？\n%1")
            .arg(namesApart(names).join(QLatin1Char('\n'))),
        KWMessageBox::Yes | KWMessageBox::No | KWMessageBox::Cancel, KWMessageBox::Question);
    question.setButtonText(KWMessageBox::Yes, QStringLiteral("先保存"));
    question.setButtonText(KWMessageBox::No, QStringLiteral("不保存"));
    const QPointer<QWidget> alive(parent);
    const int answer = question.exec();
    // Each frame is tested when its turn comes, since an earlier save may have given it time to
    // close; one that is gone is passed over.
    for (const QPointer<IKWChildFrame> &frame : changed) {
        if (alive && frame && answer == KWMessageBox::Yes && !frame->save())
            return false; // it has said why
    }
    return alive && (answer == KWMessageBox::Yes || answer == KWMessageBox::No);
}

bool offerToSave(IKWMainWindow *window, QWidget *parent, const QStringList &files, const QString &verb)
{
    IKWDocManager *documents = kwGlobal() ? kwGlobal()->docManager() : nullptr;
    Frames open, changed;
    QList<QPair<QString, QString>> names;
    for (const QString &path : files) {
        IKWDocument *document = documents ? documents->documentIn(path) : nullptr;
        // Looked up by the document's own path, which may be written differently from the one
        // given.
        IKWChildFrame *frame = document && window ? window->findChildFrame(document->filePath()) : nullptr;
        // A document listed twice, or under two paths, is asked about once.
        if (!frame || open.contains(frame))
            continue;
        open.append(frame);
        // Unchanged documents remain in `open`, because their features are asked below as well.
        if (!document->isModified())
            continue;
        changed.append(frame);
        names.append({ QFileInfo(path).fileName(), path });
    }
    const QPointer<QWidget> alive(parent);
    if (!offerToSaveChanged(parent, changed, names))
        return false;
    // All features are gathered before the first is asked, so a window that closes during a
    // question only leaves null pointers here.
    QVector<QPointer<KWFrameFeature>> features;
    for (const QPointer<IKWChildFrame> &frame : qAsConst(open))
        for (KWFrameFeature *feature :
            frame ? frame->findChildren<KWFrameFeature *>() : QList<KWFrameFeature *>())
            features.append(feature);
    // The parent is tested after the question, as it may have closed meanwhile; that counts as a
    // refusal.
    for (const QPointer<KWFrameFeature> &feature : qAsConst(features))
        if (feature && (!feature->mayReadFile(verb) || !alive))
            return false;
    return true;
}

QString askForSource(IKWMainWindow *window, QWidget *parent, const QString &filter)
{
    IKWGlobalManager *global = kwGlobal();
    const QPointer<QWidget> alive(parent);
    const QString path = getOpenFileName(
        parent, QStringLiteral("打开文件"), global ? global->lastOpenFilePath() : QString(), filter);
    if (path.isEmpty() || !alive || !global)
        return alive ? path : QString();
    // The folder is remembered even if the file is refused afterwards.
    global->setLastOpenFilePath(QFileInfo(path).path());
    // Checked before the offer to save, so nobody saves a document that is then turned down.
    if (!global->docManager()->mayExport(path)) {
        KWMessageBox::tell(
            parent, QStringLiteral("该文档不允许导出，不能取用其页面：\n%1").arg(QFileInfo(path).fileName()));
        return QString();
    }
    return offerToSave(window, parent, { path }, QStringLiteral("取用")) ? path : QString();
}

/*
 * Puts a question before printing, saving, sealing, closing or other uses of a document that has
 * masks. All of them come down to mayLeaveMasks(), which returns true if the action may go on;
 * subclasses say whether there are masks and write the copy. A verb once accepted is kept in
 * m_accepted and not asked about again until maskAdded() empties the list.
 */
#include "ui/annot/KWMaskFeature.h"

#include <QPointer>

#include "document/CopyName.h"
#include "document/IKWDocAnnotManager.h"
#include "document/IKWDocument.h"
#include "ui/frame/EditGate.h"
#include "ui/frame/IKWFixedChildFrame.h"
#include "ui/frame/IKWMainWindow.h"
#include "ui/frame/UnsealedCopy.h"
#include "ui/widgets/KWMessageBox.h"
#include "ui/widgets/KWNavigationBar.h"
#include "ui/widgets/KWTitleBar.h"

QVector<KWMaskFeature::Road> KWMaskFeature::roads() const
{
    // These controls share one verb, so an answer given for one holds for the others.
    return { { "quick_access_print", "打印" }, { "ribb_menu_print", "打印" }, { "ribb_btn_print", "打印" } };
}

void KWMaskFeature::changeControls(KWControlTable *all)
{
    for (const Road &road : roads()) {
        const auto row = all->find(QLatin1String(road.control));
        // The former action is captured before the row gets the new one, which calls it only after
        // consent. Wrapping without that copy would lose it.
        if (row != all->end())
            row->run = [this, verb = QString::fromUtf8(road.verb), run = row->run](
                           const QString &text) { return mayLeaveMasks(verb) && run(text); };
    }
}

static const QString saves = QStringLiteral("保存"), seals = QStringLiteral("盖章"),
                     closes = QStringLiteral("关闭");

bool KWMaskFeature::maySave() { return mayLeaveMasks(saves); }

bool KWMaskFeature::maySeal() { return mayLeaveMasks(seals); }

bool KWMaskFeature::mayLoseMasks() { return mayLeaveMasks(closes); }

bool KWMaskFeature::mayLeaveMasks(const QString &verb)
{
    // Nothing to ask without a document, after an earlier consent to this verb, or when there are
    // no masks.
    if (!document() || m_accepted.contains(verb) || !hasMasks())
        return true;
    KWNavigationBar *tabs = window()->titleBar()->navigationBar();
    if (KWTitleBarTabItem *tab = tabs->findItem(frame()))
        tabs->setCurrentItem(tab); // so that the user sees what the question is about
    const QPointer<KWMaskFeature> alive(this);
    // An empty verb gets no button for going on, so it can lead to a copy but never to true while
    // there are masks.
    const int goesOn = verb.isEmpty() ? 0 : KWMessageBox::No;
    KWMessageBox question(frame(), QStringLiteral("提示"), whatMasksAre(),
        KWMessageBox::Yes | goesOn | KWMessageBox::Cancel, KWMessageBox::Warning);
    question.setButtonText(KWMessageBox::Yes, QStringLiteral("另存带遮罩的副本"));
    question.setDefaultButton(KWMessageBox::Yes); // nothing gets out with it
    if (goesOn)
        question.setButtonText(KWMessageBox::No, QStringLiteral("仍要%1").arg(verb));
    const int answer = question.exec();
    // Saving the copy takes the place of the action, which therefore does not go on.
    if (alive && document() && answer == KWMessageBox::Yes)
        saveMasked();
    if (!alive || !document() || answer != KWMessageBox::No)
        return false;
    // Where they are annotations, signatures break now.
    const bool isStored = (verb == saves || verb == seals) && document()->annotManager()
        && document()->annotManager()->hasDisplayMasks();
    if (isStored && (!mayEdit(window(), document(), KWRight::Annotates) || !alive || !document()))
        return false;
    m_accepted.append(verb);
    if (verb == seals)
        m_accepted.append(saves); // what is sealed is stored at once
    return true;
}

// The copy is shown: what can be seen in it is all that is there.
void KWMaskFeature::saveMasked()
{
    const QPointer<KWMaskFeature> alive(this);
    const QPointer<IKWMainWindow> reader(window());
    if (!document()->grants(KWRight::Exports)) {
        frame()->tell(QStringLiteral("提示"), QStringLiteral("当前文档不允许导出"));
        return;
    }
    const QString path = askForCopy(
        frame(), document(), QStringLiteral("另存带遮罩的副本"), maskedCopyName());
    // Each of these questions may outlast the feature or the document, so both are tested again
    // before the next use.
    if (path.isEmpty() || !alive || !document()
        || !acceptsUnsealedCopy(frame(), document(), path, maskedCopyName()) || !alive
        || !document())
        return;
    const bool saved = writeMaskedCopy(path);
    // Only closing is accepted by this; saving or printing the document itself is still asked
    // about.
    if (saved && alive)
        m_accepted.append(closes); // the copy has them
    // The window has a pointer of its own, since it may still be there when this feature is not.
    if (saved && reader)
        reader->openFile(path);
    else if (alive && document())
        frame()->tell(QStringLiteral("提示"), QStringLiteral("带遮罩的副本没有保存。\n%1").arg(path));
}

/*
 * Asks what a link is to do and gives the answer as a kind, a typed target and a chosen resource.
 * The kind decides which field counts: a page or an address is typed, while sounds, movies and
 * attachments are picked from a list that files() reads from the document. slotComboTypeChanged()
 * resets both fields on each change of kind, accept() refuses an empty or impossible target, and
 * linkAction() is for reading the result afterwards.
 */
#include "ui/annot/KWLinkAnnotDialog.h"

#include <QComboBox>
#include <QFormLayout>
#include <QIntValidator>
#include <QLabel>
#include <QLineEdit>

#include "document/IKWDocAttachedManager.h"
#include "document/IKWDocument.h"
#include "document/KWDocKinds.h"
#include "ui/frame/IKWFixedChildFrame.h"
#include "ui/frame/IKWMainWindow.h"
#include "ui/widgets/DialogButtons.h"
#include "ui/widgets/KWMessageBox.h"
#include "ui/widgets/KWTools.h"
#include "ui/widgets/TextColours.h"

// The values are also the rows of m_kind, the places in the table of messages and, for sounds and
// movies, the kinds of resources. Typed kinds come first; linkAction() relies on that.
enum LinkKind { ToPage, ToAddress, ToSound, ToMovie, ToAttachment };

KWLinkAnnotDialog::KWLinkAnnotDialog(IKWMainWindow *window)
    : KWDialog(window)
    , m_kind(new QComboBox)
    , m_file(new QComboBox(this))
    , m_target(new QLineEdit)
    , m_hint(new QLabel)
{
    setWindowTitle(QStringLiteral("链接"));
    // Without a document the dialog still opens, but offers the typed kinds alone, and
    // linkAction() returns false.
    if (auto *frame = qobject_cast<IKWFixedChildFrame *>(window ? window->currentChildFrame() : nullptr))
        m_document = frame->getDoc();
    const bool opensFiles = m_document && m_document->can(KWDocAbility::LinkToFiles);
    m_kind->addItems({ QStringLiteral("本文档内跳转"), QStringLiteral("打开或者访问一个URI链接") });
    if (opensFiles)
        m_kind->addItems({ QStringLiteral("播放一段音频"), QStringLiteral("播放一段视频"),
            QStringLiteral("打开本文档附件") });
    setTextColour(m_hint, quietText);

    auto *content = new QWidget;
    auto *form = new QFormLayout(content);
    form->setContentsMargins(dpiScaled(40), 0, dpiScaled(40), dpiScaled(20));
    form->setVerticalSpacing(dpiScaled(10));
    form->setHorizontalSpacing(dpiScaled(16));
    form->addRow(QStringLiteral("动作"), m_kind);
    form->addRow(QStringLiteral("链接"), m_target);
    form->addRow(QString(), m_hint);
    // Where files cannot be linked, no form takes the list over. It was given the dialog as parent
    // for that case, and is still filled while hidden.
    if (opensFiles)
        form->addRow(QStringLiteral("文件"), m_file);
    else
        m_file->hide();
    form->addRow(newDialogButtons(this, true));
    setContentWidget(content);
    setFixedWidth(dpiScaled(420));
    // Connected after the rows are added, so the first setup is the explicit call below.
    connect(m_kind, QOverload<int>::of(&QComboBox::currentIndexChanged), this,
        &KWLinkAnnotDialog::slotComboTypeChanged);
    slotComboTypeChanged(ToPage);
    m_target->setFocus();
}

QList<QPair<QString, QString>> KWLinkAnnotDialog::files(int kind) const
{
    QList<QPair<QString, QString>> files;
    if (!m_document)
        return files;
    if (kind == ToSound || kind == ToMovie)
        for (const stResourceInfo &resource : m_document->getResourceInfo())
            if (resource.kind == kind) // 2 and 3 there, too
                files.append({ resource.name, QString::number(resource.id) });
    IKWDocAttachedManager *attachments = kind == ToAttachment ? m_document->attachedManager() : nullptr;
    // An attachment is kept by its place in the list, a resource by its id. Attachments without a
    // name are left out, but the others keep their numbers.
    for (int i = 0; attachments && i < attachments->attachedCount(); ++i)
        if (const QString name = attachments->getAttachInfo(i).name; !name.isEmpty())
            files.append({ name, QString::number(i) });
    return files;
}

void KWLinkAnnotDialog::slotComboTypeChanged(int kind)
{
    static const char *const none[] = { "", "", "文档内没有音频文件", "文档内没有视频文件",
        "文档内没有附件" };
    const bool typed = kind == ToPage || kind == ToAddress;
    const int pages = m_document ? m_document->pageCount() : 0;
    m_target->clear();
    m_target->setEnabled(typed);
    // The field does not own its validator. Once deleted it is gone from the field too, so an
    // address may hold any text. qMax() keeps the range from being upside down when there are no
    // pages.
    delete m_target->validator();
    if (kind == ToPage)
        m_target->setValidator(new QIntValidator(1, qMax(1, pages), m_target));
    m_hint->setText(kind == ToPage ? QStringLiteral("（请输入1-%1范围内文档页码）").arg(pages)
            : kind == ToAddress    ? QStringLiteral("（请输入网址）")
                                   : QString());
    m_file->clear();
    m_file->setEnabled(!typed);
    for (const auto &file : files(kind))
        m_file->addItem(file.first, file.second);
    // This row only tells that there is nothing. It carries no data, so linkAction() finds an
    // empty resource.
    if (!typed && m_file->count() == 0)
        m_file->addItem(QString::fromUtf8(none[kind]));
}

void KWLinkAnnotDialog::accept()
{
    const int kind = m_kind->currentIndex();
    if ((kind == ToPage || kind == ToAddress) && m_target->text().trimmed().isEmpty())
        KWMessageBox::tell(this, QStringLiteral("URI或者跳转页码不能为空！"));
    else if (kind == ToPage && !m_target->hasAcceptableInput())
        m_target->selectAll(); // the range stands below
    else
        KWDialog::accept();
}

bool KWLinkAnnotDialog::linkAction(int *kind, QString *target, QString *resource) const
{
    *kind = m_kind->currentIndex();
    *target = m_target->text().trimmed();
    *resource = m_file->currentData().toString();
    // All three results are set even when this returns false. Only the field that belongs to the
    // kind is tested.
    return m_document && !(*kind <= ToAddress ? target : resource)->isEmpty();
}

#include "ui/panel/DocPropPage.h"

#include <climits>

#include <QLineEdit>

#include "ui/frame/EditGate.h"
#include "ui/widgets/KWMessageBox.h"

DocPropPage::DocPropPage(IKWFixedChildFrame *frame)
    : m_frame(frame)
    , m_document(frame->getDoc())
{
    // The dialog hears of the frame's end, too, and what is being typed then asks for its document.
    connect(frame, &QObject::destroyed, this, [this] { m_frame = nullptr; });
}

IKWDocument *DocPropPage::document() const { return m_document && m_frame ? m_frame->getDoc() : nullptr; }

bool DocPropPage::mayWrite(KWRight right)
{
    const QPointer<DocPropPage> alive(this);
    return document() && mayEdit(m_frame->mainWindow(), document(), right) && alive && document();
}

void DocPropPage::tell(const QString &text) { KWMessageBox::tell(this, text); }

QLineEdit *DocPropPage::newEdit(
    const std::function<QString()> &read, const std::function<void(const QString &)> &write)
{
    auto *edit = new QLineEdit;
    edit->setMaxLength(INT_MAX); // else a long text is cut off, and written so when the focus leaves
    connect(edit, &QLineEdit::editingFinished, this, [=] {
        const QString text = edit->text();
        if (m_asking || !document() || text == read()) // a question takes the focus: that ends editing again
            return;
        const QPointer<DocPropPage> alive(this);
        m_asking = true;
        const bool may = mayWrite();
        if (!alive || !document())
            return;
        m_asking = false;
        if (may)
            write(text);
        load();
    });
    return edit;
}

void DocPropPage::put(QLineEdit *edit, const QString &text)
{
    if (edit->text() == text) // the cursor stays where the user has it
        return;
    edit->setText(text);
    edit->setCursorPosition(0); // long texts are read from their beginning
}

void DocPropPage::showEvent(QShowEvent *event)
{
    KWScrollCentralArea::showEvent(event);
    if (document())
        load();
}

// A page of the properties dialog. It shows what the document says each time it comes to the front, and
// writes every change into the open document at once.
#ifndef UI_PANEL_DOCPROPPAGE_H
#define UI_PANEL_DOCPROPPAGE_H

#include <functional>

#include <QPointer>

#include "document/IKWDocument.h"
#include "ui/frame/IKWFixedChildFrame.h"
#include "ui/widgets/KWScrollCentralArea.h"

class QLineEdit;

class DocPropPage : public KWScrollCentralArea {
    Q_OBJECT
public:
    explicit DocPropPage(IKWFixedChildFrame *frame);

protected:
    virtual void load() = 0;

    IKWFixedChildFrame *frame() const { return m_frame; }
    IKWDocument *document() const; // null when the window has none, or closed it
    // Asks before signatures break; false when the page has gone, too.
    bool mayWrite(KWRight right = KWRight::Edits);
    void tell(const QString &text);

    // A line that writes what the user typed, and shows what the document made of it.
    QLineEdit *newEdit(
        const std::function<QString()> &read, const std::function<void(const QString &)> &write);
    static void put(QLineEdit *edit, const QString &text);

    void showEvent(QShowEvent *event) override;

private:
    QPointer<IKWFixedChildFrame> m_frame;
    QPointer<IKWDocument> m_document; // goes first when a host closes the window under the dialog
    bool m_asking = false;
};

#endif

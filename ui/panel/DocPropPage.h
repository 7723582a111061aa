// A page of the properties dialog. It shows what the document says each time it comes to the front, and
// writes every change into the open document at once.
#ifndef UI_PANEL_DOCPROPPAGE_H
#define UI_PANEL_DOCPROPPAGE_H

#include <functional>

#include "document/IKWDocument.h"
#include "ui/widgets/KWScrollCentralArea.h"

class IKWFixedChildFrame;
class QLineEdit;

class DocPropPage : public KWScrollCentralArea {
    Q_OBJECT
public:
    explicit DocPropPage(IKWFixedChildFrame *frame);

protected:
    virtual void load() = 0;

    IKWFixedChildFrame *frame() const { return m_frame; }
    IKWDocument *document() const; // null when the window has none, or closed it
    bool mayWrite();               // asks before signatures break; false when the page has gone, too
    void tell(const QString &text);

    // A line that writes what the user typed, and shows what the document made of it.
    QLineEdit *newEdit(
        const std::function<QString()> &read, const std::function<void(const QString &)> &write);
    static void put(QLineEdit *edit, const QString &text);

    void showEvent(QShowEvent *event) override;

private:
    IKWFixedChildFrame *m_frame;
    bool m_asking = false;
};

#endif

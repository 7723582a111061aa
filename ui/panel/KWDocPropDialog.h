// The properties of a document, page by page.
#ifndef UI_PANEL_KWDOCPROPDIALOG_H
#define UI_PANEL_KWDOCPROPDIALOG_H

#include <QPointer>

#include "ui/frame/IKWFixedChildFrame.h"
#include "ui/widgets/KWDialog.h"

class KW_EXPORT KWDocPropDialog : public KWDialog {
    Q_OBJECT
public:
    explicit KWDocPropDialog(IKWFixedChildFrame *frame);

private slots:
    void slotOkClicked(); // saves the document; stays when that fails

private:
    QPointer<IKWFixedChildFrame> m_frame; // a host may close it meanwhile
};

#endif

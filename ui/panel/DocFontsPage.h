// The fonts that the document uses, and which of them are missing here.
#ifndef UI_PANEL_DOCFONTSPAGE_H
#define UI_PANEL_DOCFONTSPAGE_H

#include "ui/panel/DocPropPage.h"

class KWListView;

class DocFontsPage : public DocPropPage {
    Q_OBJECT
public:
    explicit DocFontsPage(IKWFixedChildFrame *frame);

protected:
    void load() override;

private:
    KWListView *m_list;
};

#endif

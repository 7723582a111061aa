// What the menu of a document's window offers beside its document: other documents, settings, help.
#ifndef UI_WINDOW_KWMENUFEATURE_H
#define UI_WINDOW_KWMENUFEATURE_H

#include "ui/frame/KWFrameFeature.h"

class IKWChildFrame;

// The entries that every kind of window has.
KW_EXPORT KWControlTable menuControls(IKWChildFrame *frame, IKWMainWindow *window);

class KW_EXPORT KWMenuFeature : public KWFrameFeature {
    Q_OBJECT
public:
    using KWFrameFeature::KWFrameFeature;

    KWControlTable controls() override;

    void on_appmenu_setting_clicked();
    void on_appmenu_fileAssoc_clicked();
};

#endif

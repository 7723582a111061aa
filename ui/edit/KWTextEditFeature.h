// The ribbon tab for text that is being typed on a page.
#ifndef UI_EDIT_KWTEXTEDITFEATURE_H
#define UI_EDIT_KWTEXTEDITFEATURE_H

#include "ui/frame/KWFrameFeature.h"

class KWRibbonControl;
class KWTextObjectEditor;
class QComboBox;

class KW_EXPORT KWTextEditFeature : public KWFrameFeature {
    Q_OBJECT
public:
    using KWFrameFeature::KWFrameFeature;

    KWControlTable controls() override;
    void partsMade() override; // after that of KWObjectEditFeature

private:
    KWRibbonControl *control(const char *id) const; // null while the tab is not there, as the next one
    QComboBox *box(const char *id) const;
    void fillLists();
    void showLooks();
    void chooseColor();
    void leave();

    KWTextObjectEditor *m_editor = nullptr;
};

#endif

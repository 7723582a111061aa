// The tools that change the objects of a page, and the ribbon tab of the editor that is open.
#ifndef UI_EDIT_KWOBJECTEDITFEATURE_H
#define UI_EDIT_KWOBJECTEDITFEATURE_H

#include "ui/frame/KWFrameFeature.h"

class KWFixedDocEditScene;
class ObjectEditor;

class KW_EXPORT KWObjectEditFeature : public KWFrameFeature {
    Q_OBJECT
public:
    using KWFrameFeature::KWFrameFeature;

    KWControlTable controls() override;
    void partsMade() override;

    // Null before partsMade(), which features that were added later find done.
    KWFixedDocEditScene *scene() const { return m_scene; }

private:
    void showTab(ObjectEditor *editor);
    void hideTab(ObjectEditor *editor);

    KWFixedDocEditScene *m_scene = nullptr;
    QString m_tabBefore;
};

#endif

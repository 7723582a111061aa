// Pictures on the pages: inserting them, and what the ribbon and the menu of a
// picture change.
#ifndef UI_EDIT_KWPICTUREFEATURE_H
#define UI_EDIT_KWPICTUREFEATURE_H

#include <functional>

#include "document/IKWDocObjectManager.h"
#include "ui/frame/KWFrameFeature.h"

class KWFixedDocEditScene;
class KWPictureEditor;

class KW_EXPORT KWPictureFeature : public KWFrameFeature {
    Q_OBJECT
public:
    using KWFrameFeature::KWFrameFeature;

    KWControlTable controls() override;
    void partsMade() override;

private:
    // An object by its page and its index there.
    using Change = void (KWPictureFeature::*)(int page, int index);

    void insertPicture();
    QString askForPicture(); // empty: none, and the user knows why
    void showObjectMenu(const QPoint &global, int page, int index);

    void turn(int page, int index);
    void turnBack(int page, int index);
    void mirror(int page, int index);
    void replace(int page, int index);
    void askTransparency(int page, int index);
    void bringToFront(int page, int index) { setProperty(page, index, ObjectProperty::Stacking, 0); }
    void sendToBack(int page, int index) { setProperty(page, index, ObjectProperty::Stacking, 1); }
    void remove(int page, int index);
    void setProperty(int page, int index, int property, const QVariant &value);
    QVariant property(int page, int index, int property) const;

    KWFixedDocEditScene *m_scene = nullptr;
    KWPictureEditor *m_editor = nullptr;
};

#endif

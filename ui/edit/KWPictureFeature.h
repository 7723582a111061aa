// Pictures on the pages: inserting one.
#ifndef UI_EDIT_KWPICTUREFEATURE_H
#define UI_EDIT_KWPICTUREFEATURE_H

#include "ui/window/KWFrameFeature.h"

class KW_EXPORT KWPictureFeature : public KWFrameFeature {
    Q_OBJECT
public:
    using KWFrameFeature::KWFrameFeature;

    KWControlTable controls() override;
    void partsMade() override;

private:
    void insertPicture();
    QString askForPicture(); // empty: none, and the user knows why
};

#endif

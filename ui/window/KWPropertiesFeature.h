// The properties of the document, for its user.
#ifndef UI_WINDOW_KWPROPERTIESFEATURE_H
#define UI_WINDOW_KWPROPERTIESFEATURE_H

#include "ui/window/KWFrameFeature.h"

class KW_EXPORT KWPropertiesFeature : public KWFrameFeature {
    Q_OBJECT
public:
    using KWFrameFeature::KWFrameFeature;

    KWControlTable controls() override;

    void on_appmenu_docproperty_clicked();
};

#endif

// The properties of the document, for its user.
#ifndef UI_PANEL_KWPROPERTIESFEATURE_H
#define UI_PANEL_KWPROPERTIESFEATURE_H

#include "ui/frame/KWFrameFeature.h"

class KW_EXPORT KWPropertiesFeature : public KWFrameFeature {
    Q_OBJECT
public:
    using KWFrameFeature::KWFrameFeature;

    KWControlTable controls() override;

    void on_appmenu_docproperty_clicked();
};

#endif

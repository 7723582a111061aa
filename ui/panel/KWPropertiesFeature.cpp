/*
 * Opens the properties dialog for its ribbon control and then brings the frame's ribbons and
 * validity check up to date.
 */
#include "ui/panel/KWPropertiesFeature.h"

#include <QPointer>

#include "ui/frame/IKWFixedChildFrame.h"
#include "ui/panel/KWDocPropDialog.h"

KWControlTable KWPropertiesFeature::controls()
{
    return { { "ribb_menu_property", control(this, &KWPropertiesFeature::on_appmenu_docproperty_clicked) } };
}

void KWPropertiesFeature::on_appmenu_docproperty_clicked()
{
    // The dialog runs an event loop, after which this feature or the document may be gone.
    const QPointer<KWPropertiesFeature> alive(this);
    if (!document())
        return;
    KWDocPropDialog dialog(frame());
    dialog.exec();
    if (!alive || !document())
        return;
    frame()->updateRibbons(Controls::Rights);
    frame()->checkValidPeriod(); // it may have been set to other days
}

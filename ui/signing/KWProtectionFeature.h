// Protecting a document by a password or by binding it to this computer, and taking that off again.
#ifndef UI_SIGNING_KWPROTECTIONFEATURE_H
#define UI_SIGNING_KWPROTECTIONFEATURE_H

#include "ui/frame/KWFrameFeature.h"

class KW_EXPORT KWProtectionFeature : public KWFrameFeature {
    Q_OBJECT
public:
    using KWFrameFeature::KWFrameFeature;

    KWControlTable controls() override;

    void on_appmenu_docEncrypt_clicked();
};

#endif

// Says above the pages, for as long as the document is open, what it lacks.
#ifndef UI_WINDOW_KWDAMAGEFEATURE_H
#define UI_WINDOW_KWDAMAGEFEATURE_H

#include "ui/frame/KWFrameFeature.h"

class VerdictBar;

class KW_EXPORT KWDamageFeature : public KWFrameFeature {
    Q_OBJECT
public:
    using KWFrameFeature::KWFrameFeature;

    KWCommandTable commands() override;
    void partsMade() override;
    void documentShown() override;
    void documentEnds() override;

private:
    void tell();

    VerdictBar *m_bar = nullptr;
};

#endif

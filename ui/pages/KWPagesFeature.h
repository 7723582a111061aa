// Pages, zoom and full-screen reading of a document's window, the hand and text selection.
#ifndef UI_PAGES_KWPAGESFEATURE_H
#define UI_PAGES_KWPAGESFEATURE_H

#include "ui/frame/KWFrameFeature.h"
#include "ui/view/KWPageNavigation.h"

// Plugs page handling into the frame through the four overrides, with one KWPageNavigation held by
// value, so that it lives exactly as long as the feature.
class KW_EXPORT KWPagesFeature : public KWFrameFeature {
    Q_OBJECT
public:
    using KWFrameFeature::KWFrameFeature;

    KWCommandTable commands() override;
    KWControlTable controls() override;
    void partsMade() override;
    void updateControls(int parts) override;

private:
    // Takes a pointer to a navigation member without arguments, so that one helper can build the
    // command for several such moves.
    KWCommand goesBy(void (KWPageNavigation::*slot)());
    KWCommand scrollsByScreens(int screens);
    void setRotation(int degrees);
    bool setScrollBars(int x, int y);
    QString coordinate();
    bool goToCoordinate(const QString &text);
    int pageSize(int page, int what);
    bool showPages(const QString &pages, int visible, const QString &prohibitText);
    void switchFullScreen();
    bool setLocked(bool on);

    KWPageNavigation m_navigation;
};

#endif

// The tab with the page grid: while it is current, the grid stands in the place of the pages.
#ifndef UI_PAGES_KWPAGEEDITFEATURE_H
#define UI_PAGES_KWPAGEEDITFEATURE_H

#include <QPointer>

#include "ui/frame/KWFrameFeature.h"

class PageEditScene;

class KW_EXPORT KWPageEditFeature : public KWFrameFeature {
    Q_OBJECT
public:
    using KWFrameFeature::KWFrameFeature;

    KWControlTable controls() override;
    void changeControls(KWControlTable *all) override;
    void documentShown() override;
    void documentEnds() override;
    void updateControls(int parts) override;

    PageEditScene *scene(); // made when it is first needed

private slots:
    void showTab(int index);

private:
    void showZoom();
    void setDragMode(int mode);
    void followRibbon();

    QPointer<PageEditScene> m_scene;
    int m_readPage = 1; // when the grid was last shown
};

#endif

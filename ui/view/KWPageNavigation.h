// What one can do with the pages of every window that shows some: turn to them, zoom, lay out, rotate.
#ifndef UI_VIEW_KWPAGENAVIGATION_H
#define UI_VIEW_KWPAGENAVIGATION_H

#include <QObject>
#include <QPointer>

#include "base/KWExport.h"
#include "ui/frame/KWControlTable.h"

class IKWDocument;
class KWDocViewScene;

// Without a view or a document in it nothing happens.
class KW_EXPORT KWPageNavigation : public QObject {
    Q_OBJECT
public:
    using QObject::QObject;

    void setView(KWDocViewScene *view); // and answers its page menu
    KWControlTable controls();

    bool jumpToPage(int page); // the nearest that there is
    void zoomTo(double zoom);

public slots:
    void triggeredHeadPage();
    void triggeredTailPage();
    void triggeredFrontPage();
    void triggeredNextPage();
    void onGotoAction(const QString &text); // "3" or "3/20"
    void onScaleUp();
    void onScaleDown();
    void onScaleChange(const QString &text); // "75" or "75%"
    void triggeredShowRate(int mode);        // a ViewZoomMode
    void triggeredShowMode(int layout);
    void triggeredLeftTurn();
    void triggeredRightTurn();
    void onRightContextMenu(int entry);

signals:
    void layoutChanged();

private:
    IKWDocument *document() const;
    void setLayoutPair(int continuous); // keeps "continuous" or "by the page"
    void turnBy(int degrees);

    QPointer<KWDocViewScene> m_view;
};

#endif

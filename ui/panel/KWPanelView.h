// One view of the navigation panel.
#ifndef UI_PANEL_KWPANELVIEW_H
#define UI_PANEL_KWPANELVIEW_H

#include <QWidget>

#include "base/KWExport.h"

class IKWDocument;
class IKWDocViewScene;
class QVBoxLayout;

// A title with a close button, and the view's content below it.
class KW_EXPORT KWPanelView : public QWidget {
    Q_OBJECT
public:
    KWPanelView(const QString &title, IKWDocViewScene *scene, QWidget *parent);

    // Shows what the document holds now. Without a document it lets go of everything.
    virtual void refreshView() = 0;

signals:
    void closeBtnClicked();

protected:
    IKWDocViewScene *scene() const { return m_scene; }
    IKWDocument *document() const;
    void setContent(QWidget *content);

private:
    IKWDocViewScene *m_scene;
    QVBoxLayout *m_column;
};

#endif

// One view of the navigation panel.
#ifndef UI_PANEL_KWPANELVIEW_H
#define UI_PANEL_KWPANELVIEW_H

#include <QPointF>
#include <QWidget>

#include "base/KWExport.h"

class IKWDocument;
class IKWDocViewScene;
class KWPushButton;
class QHBoxLayout;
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
    struct Place {
        int page;
        QPointF point;
    };

    IKWDocViewScene *scene() const { return m_scene; }
    IKWDocument *document() const;
    Place readingPlace() const; // the top left corner of what the user sees

    // Before every change. False: refused, or the document has gone, perhaps with this view; touch nothing.
    bool mayChange();
    bool isEditable() const;    // for what to offer
    bool isHeldBySeals() const; // its outline and attachments stay as they are
    // Of a list that holds nothing: that, and how it gets something where the user may add it.
    static QString emptyText(const char *what, const char *how, bool mayAdd);

    void tell(const QString &text);
    bool agreed(const QString &question); // false as well when the document has gone meanwhile

    bool agreedToRemoveNode(const QString &name, bool hasChildren);

    KWPushButton *addButton(const char *icon, const QString &tip); // in a row below the title
    void setContent(QWidget *content);

private:
    IKWDocViewScene *m_scene;
    QVBoxLayout *m_column;
    QHBoxLayout *m_buttons = nullptr;
};

#endif

// What lies below a tab of the ribbon: groups of controls side by side.
#ifndef UI_RIBBON_KWRIBBONPAGE_H
#define UI_RIBBON_KWRIBBONPAGE_H

#include <QFrame>

class KWRibbonControl;
class QGridLayout;
class QHBoxLayout;
class QToolButton;

// A place in a box: where, and how many columns wide. Without row and column the next free place is taken.
struct KWRibbonPlace {
    int row = -1;
    int column = -1;
    int colSpan = 1;
};

// Small controls in a grid, filled row by row.
class KWRibbonBox : public QWidget {
    Q_OBJECT
public:
    explicit KWRibbonBox(int columns, QWidget *parent = nullptr); // 0: as many as the widest control takes

    void addControl(KWRibbonControl *control, const KWRibbonPlace &place);
    void setCompact(bool on); // buttons show their pictures alone, and their texts as tips

signals:
    void shownChanged(); // of one of the controls

private:
    void arrange();

    QGridLayout *m_grid;
    int m_columns;
    QList<QPair<KWRibbonControl *, KWRibbonPlace>> m_controls;
};

// Big buttons and boxes side by side over the group's caption. Small controls that follow each other share a
// box.
class KWRibbonGroup : public QFrame {
    Q_OBJECT
public:
    explicit KWRibbonGroup(const QString &text, QWidget *parent = nullptr);

    void addControl(KWRibbonControl *control, bool big, const KWRibbonPlace &place);
    KWRibbonBox *addBox(int columns);

protected:
    void paintEvent(QPaintEvent *event) override;

private:
    void hideWhenEmpty(); // a group whose controls are all hidden goes away, and comes back with one of them

    QHBoxLayout *m_row;
    KWRibbonBox *m_open = nullptr;
};

// The groups of one tab. Where room is short the boxes become compact, the last one first; what still does
// not fit is reached with arrows at the ends or the wheel, and shows when it gets the keys.
class KWRibbonPage : public QWidget {
    Q_OBJECT
public:
    explicit KWRibbonPage(QWidget *parent = nullptr);

    KWRibbonGroup *addGroup(const QString &text);

protected:
    bool event(QEvent *event) override;
    void resizeEvent(QResizeEvent *event) override;
    void wheelEvent(QWheelEvent *event) override;
    bool eventFilter(QObject *watched, QEvent *event) override;

private:
    void fit();
    void scrollBy(int pixels);
    void scrollTo(const QWidget *control);

    bool m_fitting = false;
    QWidget *m_content;
    QToolButton *m_left;
    QToolButton *m_right;
    int m_offset = 0;
};

#endif

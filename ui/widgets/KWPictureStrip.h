// Pictures with their names in a row, to choose one.
#ifndef UI_WIDGETS_KWPICTURESTRIP_H
#define UI_WIDGETS_KWPICTURESTRIP_H

#include <QWidget>

#include "base/KWExport.h"

class QListWidget;
class QToolButton;

class KW_EXPORT KWPictureStrip : public QWidget {
    Q_OBJECT
public:
    // Sizes at 96 dpi. What does not fit into so many cells is scrolled to.
    KWPictureStrip(const QSize &picture, int cellsShown, QWidget *parent = nullptr);

    void clear();
    // In its own size when there is room for it, else smaller. A null picture leaves the place empty.
    void add(const QImage &picture, const QSizeF &size, const QString &name);
    int count() const;
    int current() const; // -1 without pictures
    void setCurrent(int index);

signals:
    void currentChanged();
    void confirmed(); // by a double click or the enter key

private:
    QSize cell() const;
    void scroll(int cells);
    void updateArrows();

    const QSize m_picture;
    QListWidget *m_list;
    QToolButton *m_left, *m_right;
};

#endif

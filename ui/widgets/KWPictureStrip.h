// Pictures with their names in a row, to choose one.
#ifndef UI_WIDGETS_KWPICTURESTRIP_H
#define UI_WIDGETS_KWPICTURESTRIP_H

#include <QStringList>
#include <QWidget>

#include "base/KWExport.h"

class QListWidget;
class QToolButton;

class KW_EXPORT KWPictureStrip : public QWidget {
    Q_OBJECT
public:
    // The room for each picture, at 96 dpi, and for so many lines below the name. What does not fit into so
    // many cells is scrolled to.
    explicit KWPictureStrip(const QSize &room = { 120, 124 }, int cellsShown = 3, int factLines = 0);

    void clear();
    // As large as on paper when there is room for it, else smaller. Without a picture or a size the place
    // stays empty.
    void add(
        const QImage &picture, const QSizeF &millimetres, const QString &name, const QStringList &facts = {});
    int count() const;
    int current() const;        // -1: none is chosen
    void setCurrent(int index); // none where there is no such picture

signals:
    void currentChanged();
    void confirmed(); // by a double click or the enter key, whatever the desktop's way with single clicks

protected:
    bool eventFilter(QObject *watched, QEvent *event) override;

private:
    QSize cell() const;
    void scroll(int cells);
    void updateArrows();

    const QSize m_room;
    const int m_factLines;
    QListWidget *m_list;
    QToolButton *m_left, *m_right;
};

#endif

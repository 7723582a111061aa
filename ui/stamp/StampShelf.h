// The upper half of the stamp dialogs: the stamps that there are, and the chosen one beside them.
#ifndef UI_STAMP_STAMPSHELF_H
#define UI_STAMP_STAMPSHELF_H

#include <QPixmap>
#include <QPointer>
#include <QWidget>

#include "document/IKWDocument.h"

class IKWMainWindow;
class KWTreeWidget;
class QCheckBox;
class QLabel;
class QLineEdit;
class QVBoxLayout;

// Without tips there are no buttons to add and remove one.
struct StampShelfTexts {
    QString title, head, addTip, removeTip;
};

class StampShelf : public QWidget {
    Q_OBJECT
public:
    explicit StampShelf(const StampShelfTexts &texts, int previewSize = 200);

    void setNames(const QStringList &names, int current);
    int current() const;                      // -1: none, or the head
    void showPicture(const QPixmap &picture); // as large as it fits, never larger than it is
    bool showsPicture() const;

signals:
    void chosen(int index);
    void addWanted();
    void removeWanted();

private:
    const QString m_head, m_addTip;
    KWTreeWidget *m_tree;
    QLabel *m_preview;
};

// "等比例": a size in millimetres in place of the picture's own.
class KW_EXPORT StampSize : public QWidget {
    Q_OBJECT
public:
    explicit StampSize(IKWDocument *document);

    void setPicture(const QPixmap &picture); // whose shape the height follows
    bool isCustom() const;
    QSizeF millimetres() const; // of the picture's shape, unless the user has typed another height
    QString objection() const;  // empty: the size can be used

private:
    void fill();
    void followWidth(const QString &width);
    double heightOf(double width) const { return width * m_own.height() / m_own.width(); }

    QPointer<IKWDocument> m_document; // a host may close it meanwhile
    QSizeF m_own;                     // mm
    QCheckBox *m_custom;
    QLineEdit *m_width, *m_height;
};

QPixmap fittedStamp(const QPixmap &picture, QSize room, double density); // never larger than it is
QSizeF stampSize(const QPixmap &picture);                                // px at 96 dpi
IKWDocument *documentOf(IKWMainWindow *window);                  // of its current tab; null when it has none
QVBoxLayout *newStampColumn(QWidget *content);                   // with the margins of these dialogs
QPixmap choosePicture(QWidget *dialog, QString *path = nullptr); // null: none, and the user knows why

#endif

// Typing on the page: the text as it will stand there, with the choice of its looks beside it.
#ifndef UI_ANNOT_KWTEXTEDITCTRL_H
#define UI_ANNOT_KWTEXTEDITCTRL_H

#include <QFontDatabase>
#include <QImage>
#include <QWidget>

#include "base/KWExport.h"
#include "document/AnnotRecords.h"

class QComboBox;
class QGraphicsView;
class QTextEdit;
class QToolButton;

class KW_EXPORT KWTextEditCtrl : public QWidget {
    Q_OBJECT
public:
    explicit KWTextEditCtrl(QWidget *parent);

    // What a list of fonts offers: first the usual Chinese ones, which others have, then the installed ones.
    static QStringList families(QFontDatabase::WritingSystem of = QFontDatabase::SimplifiedChinese);

    void setText(const QString &text);
    void setLooks(const stAnnotParam &looks);
    stAnnotParam typed(const stAnnotParam &before) const; // with what was typed and chosen here
    QString text() const;                                 // as it was typed; lines are broken by showing it
    bool isEmpty() const;
    QImage letters() const; // as they stand here, without frame and cursor

    // All px; the text's place in the parent follows from the zoom.
    void setEditSize(const QSizeF &size);
    QSizeF editSize() const; // it grows with the text
    void setZoom(double zoom);
    void moveTo(QPoint place); // of the corner where the text begins
    // The text is typed as it will stand on a page that is seen turned; degrees, clockwise.
    void setTurn(int degrees);

    void open();

signals:
    void resized();
    void textChanged();

private:
    class Letters;

    QStringList textLines() const; // as they are laid out
    void showLooks();
    void chooseColor();
    void spaceLines();
    void fit();
    double em() const; // px of the screen
    QFont font() const;

    QWidget *m_tools;
    QToolButton *m_bold, *m_italic, *m_colorButton;
    QComboBox *m_family, *m_size;
    QTextEdit *m_text;
    Letters *m_letters;
    QGraphicsView *m_turned = nullptr; // holds the text while that is turned
    int m_turn = 0;
    QColor m_color;
    QSizeF m_least;
    QPoint m_place;
    double m_zoom = 1;
};

#endif

// The writing area, with rulers in millimetres along its edges.
#ifndef PROGRAMS_YHANDWRITING_YHANDWRITINGVIEW_H
#define PROGRAMS_YHANDWRITING_YHANDWRITINGVIEW_H

#include <QPixmap>
#include <QWidget>

#include "programs/yHandwriting/CHandWritingModel.h"

class CODHandWriting;
class CODText;
class QTextEdit;

class yHandWritingView : public QWidget {
    Q_OBJECT
public:
    explicit yHandWritingView(QWidget *parent = nullptr);

    CHandWritingModel *GetModel() { return &m_model; }
    void SetDrawMode(DrawMode mode); // ends what was being written
    QRect area() const;              // without the rulers

    void SetPenColor(const QColor &color); // of what is selected, too, as the next two
    void SetPenWidth(int width) { m_penWidth = width; }
    void SetTextFont(const QFont &font);
    void SetSeal(const QImage &picture, QSizeF millimetres); // the next click in DM_SEAL sets it down

public slots:
    void DeleteSelected();
    void ClearAll();

signals:
    void OnDrawModeChange(DrawMode mode);

protected:
    void paintEvent(QPaintEvent *event) override;
    void mousePressEvent(QMouseEvent *event) override;
    void mouseMoveEvent(QMouseEvent *event) override;
    void mouseReleaseEvent(QMouseEvent *event) override;
    void mouseDoubleClickEvent(QMouseEvent *event) override;
    void keyPressEvent(QKeyEvent *event) override;
    bool eventFilter(QObject *watched, QEvent *event) override;

private:
    enum Drag { NoDrag, Writing, Moving, Resizing, Selecting };

    void pressToSelect(QPointF point);
    bool fits(const QRectF &seal) const;
    void placeSeal(QPointF centre);
    void editText(CODText *text);
    void colorField();
    void endText();
    void endStep(); // whatever is being written or dragged
    void showCursor(QPointF point);
    void startWriting(QPoint at);
    void paintAll(QPainter *painter) const;
    void drawRulers(QPainter *painter) const;

    CHandWritingModel m_model;
    DrawMode m_mode = DM_SELECT;
    Drag m_drag = NoDrag;
    CODShape::Handle m_handle = CODShape::NoHandle;
    QPointF m_pressed, m_last;
    CODHandWriting *m_ink = nullptr; // takes the next strokes
    QPixmap m_written;               // all but the end of the stroke that is being written
    CODText *m_text = nullptr;       // in the field
    QTextEdit *m_field;

    QColor m_color = Qt::black;
    int m_penWidth = 2;
    QFont m_font;
    QImage m_seal;
    QSizeF m_sealSize;
};

#endif

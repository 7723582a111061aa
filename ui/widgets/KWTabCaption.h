// The caption of a page: blue with a line when the page is current. For tabs side by side and in a column.
#ifndef UI_WIDGETS_KWTABCAPTION_H
#define UI_WIDGETS_KWTABCAPTION_H

#include <QAbstractButton>

class KWTabCaption : public QAbstractButton {
    Q_OBJECT
public:
    KWTabCaption(const QString &text, const QPixmap &picture, bool inColumn, QWidget *parent = nullptr);

    void setInColumn(bool inColumn);

    QSize sizeHint() const override;

protected:
    void paintEvent(QPaintEvent *event) override;
    void changeEvent(QEvent *event) override;

private:
    QPixmap m_picture;
    bool m_inColumn;
};

#endif

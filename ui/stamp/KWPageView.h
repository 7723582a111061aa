// The preview of a page on a grey card.
#ifndef UI_STAMP_KWPAGEVIEW_H
#define UI_STAMP_KWPAGEVIEW_H

#include <QPixmap>
#include <QWidget>

#include "base/KWExport.h"

class KW_EXPORT KWPageView : public QWidget {
    Q_OBJECT
public:
    explicit KWPageView(QWidget *parent = nullptr);

    void setPixmap(const QPixmap &pixmap); // is shown as large as it fits
    QSize sizeHint() const override;

signals:
    void pixResize(); // a picture of another size would be sharper now

protected:
    void resizeEvent(QResizeEvent *event) override;
    void paintEvent(QPaintEvent *event) override;

private:
    QPixmap m_pixmap;
};

#endif

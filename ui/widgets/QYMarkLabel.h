// A label with a faint slanted text over its content.
#ifndef UI_WIDGETS_QYMARKLABEL_H
#define UI_WIDGETS_QYMARKLABEL_H

#include <QLabel>

#include "base/KWExport.h"

class KW_EXPORT QYMarkLabel : public QLabel {
    Q_OBJECT
public:
    explicit QYMarkLabel(QWidget *parent = nullptr, Qt::WindowFlags flags = {});

    void setLabelText(const QString &text);

protected:
    void paintEvent(QPaintEvent *event) override;

private:
    QString m_mark;
};

#endif

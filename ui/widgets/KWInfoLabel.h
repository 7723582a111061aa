// A quiet caption.
#ifndef UI_WIDGETS_KWINFOLABEL_H
#define UI_WIDGETS_KWINFOLABEL_H

#include <QLabel>

#include "base/KWExport.h"

// The look is set once in the constructor; a later setText() keeps it.
class KW_EXPORT KWInfoLabel : public QLabel {
    Q_OBJECT
public:
    explicit KWInfoLabel(const QString &text, QWidget *parent = nullptr);
};

#endif

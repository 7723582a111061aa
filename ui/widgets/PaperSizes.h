// Sheets of paper, as dialogs offer them.
#ifndef UI_WIDGETS_PAPERSIZES_H
#define UI_WIDGETS_PAPERSIZES_H

#include <QSizeF>
#include <QString>
#include <QVector>

#include "base/KWExport.h"

class QLayout;
class QLineEdit;

struct PaperSize {
    const char *name;
    double width, height; // mm
};

KW_EXPORT const QVector<PaperSize> &paperSizes();
KW_EXPORT QVector<PaperSize> documentSizes(); // those for new pages

// "A4 (210x297毫米)", or with another name in place of A4.
KW_EXPORT QString sizeEntry(const QString &name, QSizeF mm);

// Lets `edit` take one side of a new page, and puts the unit behind it.
KW_EXPORT QLayout *pageSideRow(QLineEdit *edit);

#endif

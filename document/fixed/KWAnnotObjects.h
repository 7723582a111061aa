// The objects that an annotation shows, changed all at once.
#ifndef DOCUMENT_FIXED_KWANNOTOBJECTS_H
#define DOCUMENT_FIXED_KWANNOTOBJECTS_H

#include <QColor>
#include <QFont>
#include <QRectF>
#include <QStringList>
#include <QVector>

#include "document/model/KWEngine.h"

QVector<int> kwAnnotObjects(kwpw_annot *annot);
QRectF kwAnnotRect(kwpw_annot *annot);                                      // px; null when it covers nothing
bool kwSetAnnotRect(kwpw_annot *annot, const QRectF &rect, int object = 0); // 0: of the annotation
bool kwIsText(kwpw_annot *annot, int object);
// Moved as far as it hangs over the edge of its page, where nobody would see it.
QRectF kwOnPage(QRectF rect, const QSizeF &page);

bool kwSetOpacity(kwpw_annot *annot, double opacity);

// What a QColor is to the engine.
struct KWEngineColor {
    explicit KWEngineColor(const QColor &color);
    float parts[4];
};
QColor kwQtColor(const float color[4]);

// The texts of an annotation: lines below each other, all of one look.
struct KWAnnotLines {
    QStringList lines;
    QFont font;
    QColor color;
    float alpha = -1; // below 0: as the document has it

    QSizeF size() const; // px, with the room around them
    // Into an annotation without texts. Its box is px, as is the frame that they stand in.
    bool write(kwpw_annot *annot, const QRectF &box, const QRectF &frame) const;
    // In place of its texts, whoever wrote them; the box grows with them, on its page.
    bool rewrite(kwpw_annot *annot, const QSizeF &page) const;
};
KWAnnotLines kwAnnotLines(kwpw_document *document, kwpw_annot *annot);

#endif

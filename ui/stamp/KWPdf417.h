// A PDF417 symbol of some bytes: five columns, error correction of level 5.
#ifndef UI_STAMP_KWPDF417_H
#define UI_STAMP_KWPDF417_H

#include <QImage>
#include <QVector>

#include "base/KWExport.h"

class KW_EXPORT KWPdf417 {
public:
    void encode(const QByteArray &bytes);

    QImage image; // null without bytes, and when they need more than 90 rows

    static const quint32 patterns[3][929]; // of the codewords, by cluster

private:
    void addData(const QByteArray &bytes, int length, int padding);
    void addCorrection();
    void draw(int rows);

    QVector<int> m_codewords;
};

#endif

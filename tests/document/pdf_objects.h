// The frame of a PDF file around objects that a test writes itself.
#ifndef TESTS_DOCUMENT_PDF_OBJECTS_H
#define TESTS_DOCUMENT_PDF_OBJECTS_H

#include <QByteArray>
#include <QList>

// They are numbered from 1 on; the first one is the catalog.
inline QByteArray pdfOfObjects(const QList<QByteArray> &objects)
{
    QByteArray file = "%PDF-1.7\n", table;
    for (int i = 0; i < objects.size(); ++i) {
        table += QByteArray::number(file.size()).rightJustified(10, '0') + " 00000 n \n";
        file += QByteArray::number(i + 1) + " 0 obj\n" + objects[i] + "\nendobj\n";
    }
    const QByteArray size = QByteArray::number(objects.size() + 1), start = QByteArray::number(file.size());
    return file + "xref\n0 " + size + "\n0000000000 65535 f \n" + table + "trailer<</Root 1 0 R/Size " + size
        + ">>\nstartxref\n" + start + "\n%%EOF\n";
}

// `head`: what its dictionary says besides the length.
inline QByteArray pdfStream(const QByteArray &head, const QByteArray &data)
{
    return "<<" + head + "/Length " + QByteArray::number(data.size()) + ">>stream\n" + data + "\nendstream";
}

#endif

// Small documents, made from a few lines of text.
#ifndef TESTS_DOCUMENT_SAMPLE_FILES_H
#define TESTS_DOCUMENT_SAMPLE_FILES_H

#include <QByteArray>
#include <QList>
#include <QPair>
#include <QStringList>

// A page a text, A4. Lines stand below each other from (20 mm, 20 mm); the page's number colours a square at
// its top left corner: see pageColor.
QByteArray pdfOf(const QStringList &pages);
QByteArray turnedPdfOf(const QStringList &pages, int degrees); // the pages themselves
QByteArray ofdOf(const QStringList &pages);
QByteArray unitOfdOf(const QString &page); // its text stands in a graphic unit that the page shows
QByteArray coveredOfdOf(const QStringList &pages, const QByteArray &png);
QByteArray signedOfdOf(const QStringList &pages); // lists one signature, without a value
// One page with this XML, and its annotations; text may use Font 2.
QByteArray ofdOfObjects(const QByteArray &objects, const QByteArray &annots = {});
QByteArray forStreaming(QByteArray package); // as one that was written in reading order
QByteArray zipOf(const QList<QPair<QByteArray, QByteArray>> &parts);

// Red, green or blue, by turns.
inline unsigned pageColor(int page)
{
    return page % 3 == 1 ? 0xffff0000 : page % 3 == 2 ? 0xff00ff00 : 0xff0000ff;
}

#endif

// What the parent process sends: the document and the print settings that it wants.
#ifndef PROGRAMS_PAGEWELLPRINTER_PRINTREQUEST_H
#define PROGRAMS_PAGEWELLPRINTER_PRINTREQUEST_H

#include <QByteArray>
#include <QList>
#include <QString>

struct stPrintSetItem {
    QString name;        // "name": printers, joined by "|:|"; "copy"; others say nothing here
    QString value;       // with "\" for "/", as the names of shared printers have it
    bool enable = false; // the user may choose otherwise
};

struct PrintRequest {
    QByteArray file; // the whole document as Base64
    QList<stPrintSetItem> settings;
};

PrintRequest readPrintRequest(const QByteArray &json); // what is missing or unreadable stays empty

#endif

// What a certificate says, row by row.
#ifndef PROGRAMS_YCERTVIEW_CERTIFICATEROWS_H
#define PROGRAMS_YCERTVIEW_CERTIFICATEROWS_H

#include <QString>
#include <QVector>

class yCertificate;

struct CertificateRow {
    QString label, value;
    QString whole; // where the value is a short form of it
};

QVector<CertificateRow> certificateRows(const yCertificate &certificate, const QByteArray &der);

#endif

// Whether a part of an OFD package is what the standard defines.
#ifndef DOCUMENT_OFD_KWPARTSCHEMA_H
#define DOCUMENT_OFD_KWPARTSCHEMA_H

#include <functional>

#include <QByteArray>
#include <QString>

struct KWPartFault {
    QString element, text;
    int line = 0;
};

// `known`: the standard defines this part; others need only be well formed. False when there was a fault.
bool checkPart(const QByteArray &xml, bool known, const std::function<void(const KWPartFault &)> &report);

#endif

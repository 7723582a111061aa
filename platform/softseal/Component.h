// The platform's windows run as programs of their own.
#ifndef PLATFORM_SOFTSEAL_COMPONENT_H
#define PLATFORM_SOFTSEAL_COMPONENT_H

#include <QByteArray>

#include "base/KWExport.h"

// By its program's name or path, or by the name that requests give it. Answers 0 and its reply; 0x0D003014
// when it gave none, is not installed, or no window may open.
KW_EXPORT int runComponent(const QByteArray &name, const QByteArray &request, QByteArray *reply);

// What the user told the log-in or the handwriting window.
struct ComponentReply {
    QByteArray subjectId, pin;
    QByteArray picture; // PNG
    int widthMM = 0, heightMM = 0;
};
// Wipes the reply. 0x0D003021 when the user left.
KW_EXPORT int readReply(QByteArray *reply, ComponentReply *out);

#endif

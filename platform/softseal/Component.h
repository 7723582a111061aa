// The platform's windows run as programs of their own.
#ifndef PLATFORM_SOFTSEAL_COMPONENT_H
#define PLATFORM_SOFTSEAL_COMPONENT_H

#include <QByteArray>

#include "base/KWExport.h"

// Answers 0 and the program's reply; 0x0D003014 when it is not installed or no window may open.
KW_EXPORT int runComponent(const QByteArray &program, const QByteArray &request, QByteArray *reply);

struct LoginReply {
    QByteArray id, name, pin;
};
// Of yUserLogin; wipes the reply. 0x0D003021 when the user left.
int readLoginReply(QByteArray *reply, LoginReply *login);

#endif

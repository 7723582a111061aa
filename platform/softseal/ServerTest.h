// Whether a seal server can be reached.
#ifndef PLATFORM_SOFTSEAL_SERVERTEST_H
#define PLATFORM_SOFTSEAL_SERVERTEST_H

#include <QByteArray>

bool serverAnswers(const QByteArray &url); // anything, within 5 s

#endif

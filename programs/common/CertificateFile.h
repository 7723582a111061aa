// Certificates as people hand them on.
#ifndef PROGRAMS_COMMON_CERTIFICATEFILE_H
#define PROGRAMS_COMMON_CERTIFICATEFILE_H

#include <QByteArray>

// The DER of a certificate that is given as DER, as PEM, or as bare Base64; empty when it is none.
QByteArray certificateFrom(const QByteArray &content);

#endif

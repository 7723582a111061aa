// Certificates as the pages show them: by their subject's name, and whole in the viewer.
#ifndef PROGRAMS_YPLATFORMTOOLS_CERTIFICATEVIEWER_H
#define PROGRAMS_YPLATFORMTOOLS_CERTIFICATEVIEWER_H

#include <QString>

// Both take the Base64 text that the platform hands out.
QString commonName(const QString &certificate); // "" of what is no certificate
void openCertViewer(const QString &certificate);

#endif

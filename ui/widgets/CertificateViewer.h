// The program that shows a certificate whole.
#ifndef UI_WIDGETS_CERTIFICATEVIEWER_H
#define UI_WIDGETS_CERTIFICATEVIEWER_H

#include "base/KWExport.h"

class QString;
class QWidget;

// Takes the certificate as Base64. The user is told when the program doesn't start.
KW_EXPORT void openCertViewer(QWidget *parent, const QString &certificate);

#endif

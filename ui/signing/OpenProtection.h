// Opening what a document protects: itself, or some of its pages.
#ifndef UI_SIGNING_OPENPROTECTION_H
#define UI_SIGNING_OPENPROTECTION_H

#include "base/KWExport.h"

class IKWDocument;
class QWidget;

// With the user's certificate or password. False: it stays closed, and the user knows why.
KW_EXPORT bool openProtection(QWidget *parent, IKWDocument *document);

#endif

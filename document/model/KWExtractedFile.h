// Files that come out of a document.
#ifndef DOCUMENT_MODEL_KWEXTRACTEDFILE_H
#define DOCUMENT_MODEL_KWEXTRACTEDFILE_H

#include <QByteArray>
#include <QString>

#include "engine/table/kwpw_ops.h"

// The name of an attachment with its suffix, as a safe one.
QString attachmentFileName(kwpw_document *document, kwpw_attachment *attachment);

// For another program to read, while this one runs. A file of that name with other content stays: the new one
// gets a number. Empty when nothing was written.
QString writeExtractedFile(const QString &name, const QByteArray &data);

#endif

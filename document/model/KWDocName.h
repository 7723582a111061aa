// Names of documents as callers give them: a path or an address. Its query may choose a document and a
// version of a package ("docIndex", "docVersion"), and that of an address carry headers (takeHeaders).
#ifndef DOCUMENT_MODEL_KWDOCNAME_H
#define DOCUMENT_MODEL_KWDOCNAME_H

#include <QString>

QString plainDocName(const QString &name); // without the choice of document and version

// `name` with the choice that `other` makes; a version that is named takes the place of the chosen one.
QString docNameAs(const QString &name, const QString &other, int version = -1);

// The same for all names of one file: a link, "..", a relative path. The choice of a document stays.
QString realDocName(const QString &name);

#endif

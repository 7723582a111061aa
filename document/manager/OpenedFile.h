// How a document's file becomes a document.
#ifndef DOCUMENT_MANAGER_OPENEDFILE_H
#define DOCUMENT_MANAGER_OPENEDFILE_H

#include <QByteArray>
#include <QString>

class KWDocument;
class QThread;

// An IKWDocManager::OpenResult, on any thread. All that its drive has to answer is asked here, also what a
// window asks first. The document belongs to `home`, and to nobody there; null where it has nothing to show.
int openFile(const QString &name, QThread *home, KWDocument **document);

KWDocument *newForBytes(const QString &fileName, const QByteArray &head); // null for an unknown suffix

#endif

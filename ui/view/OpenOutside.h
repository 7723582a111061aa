// What a document holds for other programs: addresses and files. Nothing of it opens without a question, and
// programs never do.
#ifndef UI_VIEW_OPENOUTSIDE_H
#define UI_VIEW_OPENOUTSIDE_H

#include <functional>

#include <QString>

class IKWDocument;
class QWidget;

void openAddress(QWidget *parent, const QString &address);

// `extract` writes the file once the user agrees and answers its path; empty when it cannot. Another program
// may keep what it gets: the document must permit that.
void openFileOfDocument(
    QWidget *parent, IKWDocument *document, const QString &name, const std::function<QString()> &extract);

#endif

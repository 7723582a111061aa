// Hands documents to the reader, where the user signs them, and lists the last ones.
#ifndef PROGRAMS_YPLATFORMTOOLS_YMARKSTARTCHILDFRAME_H
#define PROGRAMS_YPLATFORMTOOLS_YMARKSTARTCHILDFRAME_H

#include "programs/yPlatformTools/ChildFrame.h"
#include "programs/yPlatformTools/RecentDocuments.h"

class QStackedLayout;
class QTreeWidget;

class yMarkStartChildFrame : public ChildFrame {
    Q_OBJECT
public:
    yMarkStartChildFrame(const QString &label, const QString &name, QWidget *parent);

protected:
    void dragEnterEvent(QDragEnterEvent *event) override;
    void dropEvent(QDropEvent *event) override;

private:
    QWidget *newFirstView();
    QWidget *newListView();
    void showDocuments();
    void addRow(const RecentDocument &document);
    void chooseDocument();
    void openAgain(const QString &path);
    void openDocumentToSign(const QString &path);

    RecentDocuments m_documents;
    QTreeWidget *m_list;
    QStackedLayout *m_views; // before the first document, the list
};

#endif

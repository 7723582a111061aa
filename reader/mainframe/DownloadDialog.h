#ifndef READER_MAINFRAME_DOWNLOADDIALOG_H
#define READER_MAINFRAME_DOWNLOADDIALOG_H

#include "ui/widgets/KWDialog.h"

class IKWDocManager;

// Stands while a document comes from a server, so that the user can break it off. The other windows wait from
// the start; the dialog shows itself when it takes longer.
class DownloadDialog : public KWDialog {
public:
    DownloadDialog(QWidget *parent, IKWDocManager *documents);

    bool isCancelled() const { return m_cancelled; }
    void reject() override;

protected:
    QString question() const override { return {}; }

private:
    void appear();

    IKWDocManager *m_documents;
    bool m_cancelled = false;
};

#endif

// Cuts documents into smaller ones; each file has settings of its own.
#ifndef UI_JOBS_KWSPLITDLG_H
#define UI_JOBS_KWSPLITDLG_H

#include "ui/jobs/KWBatchDlg.h"

// The page lists of the parts, in order. Empty when there is nothing to make.
KW_EXPORT QStringList splitPages(int first, int last, int pagesEach);

class KW_EXPORT KWSplitDlg : public KWBatchDlg {
    Q_OBJECT
public:
    KWSplitDlg(QWidget *parent, int sourceKind);

protected:
    QString filter() const override;
    QVector<KWBatchThread::Task> tasks() override;
    void rowAdded(int row) override;

private:
    QStringList parts(int row) const;

    int m_sourceKind;
};

#endif

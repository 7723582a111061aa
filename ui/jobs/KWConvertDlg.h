// Converts files between OFD, PDF and pictures.
#ifndef UI_JOBS_KWCONVERTDLG_H
#define UI_JOBS_KWCONVERTDLG_H

#include "ui/jobs/KWBatchDlg.h"

class KW_EXPORT KWConvertDlg : public KWBatchDlg {
    Q_OBJECT
public:
    KWConvertDlg(QWidget *parent, int sourceKind, int targetKind); // of KWDocKind

protected:
    QString filter() const override;
    QVector<KWBatchThread::Task> tasks() override;

private:
    void keepSources(); // that the chosen conversion takes

    QComboBox *m_kind;
    QLabel *m_hint; // what becomes of seals
};

#endif

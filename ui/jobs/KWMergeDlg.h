// Joins the pages of several files into one document.
#ifndef UI_JOBS_KWMERGEDLG_H
#define UI_JOBS_KWMERGEDLG_H

#include "ui/jobs/KWBatchDlg.h"

class QLineEdit;

class KW_EXPORT KWMergeDlg : public KWBatchDlg {
    Q_OBJECT
public:
    // With a target it makes that new document and closes; else the user names the file.
    KWMergeDlg(QWidget *parent, int docKind, const QString &targetPath);

signals:
    void mergeSuccess(const QString &path);

protected:
    QString filter() const override;
    QVector<KWBatchThread::Task> tasks() override;
    void taken(const QString &source, const BatchResult &result) override;

private:
    void moveRow(int by);
    void forgetResults();

    const QString m_target;
    QLineEdit *m_name;
};

#endif

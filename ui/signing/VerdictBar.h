// A strip above the pages that says how the document's signatures stand.
#ifndef UI_SIGNING_VERDICTBAR_H
#define UI_SIGNING_VERDICTBAR_H

#include <QWidget>

#include "base/KWExport.h"
#include "document/SealRecords.h"

class QLabel;
class QProgressBar;
class QPushButton;

class KW_EXPORT VerdictBar : public QWidget {
    Q_OBJECT
public:
    explicit VerdictBar(QWidget *parent = nullptr);

    void showProgress(int done, int total);
    // Fewer reports than that: it was stopped. A warning makes the bar doubtful, a remark is only said.
    void showVerdict(const QVector<stSignVerifyInfo> &reports, int total, const QString &warning,
        const QString &remark = QString());
    void showNotice(int status, const QString &text);
    // One that stays; `action` is what its button offers.
    void showLasting(int status, const QString &text, const QString &action);
    // What the document lacks; nothing hides it.
    void showDamage(const QString &damage, const QString &action = QString());

signals:
    void stopped();       // while it shows the progress
    void detailsWanted(); // afterwards
    void leftWithKeys();  // it goes, and one of its buttons has the focus

protected:
    void hideEvent(QHideEvent *event) override;

private:
    void paint(int status);

    bool m_checking = false;
    QLabel *m_icon, *m_text;
    QProgressBar *m_progress;
    QPushButton *m_action, *m_close;
};

#endif

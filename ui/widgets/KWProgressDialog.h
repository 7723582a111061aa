// How far something is: the verification of a document's seals, or other work.
#ifndef UI_WIDGETS_KWPROGRESSDIALOG_H
#define UI_WIDGETS_KWPROGRESSDIALOG_H

#include "ui/widgets/KWJobDialog.h"

class QLabel;
class QProgressBar;
class QPushButton;

class KW_EXPORT KWProgressDialog : public KWJobDialog {
    Q_OBJECT
public:
    explicit KWProgressDialog(QWidget *parent, const QString &text = QStringLiteral("正在验证签章..."));

    void setText(const QString &text);
    void setTotal(int total); // 0: not known
    QPushButton *addStopButton();

public slots:
    void setProgress(int done);

protected:
    QString question() const override { return {}; }

private:
    QString m_text;
    QLabel *m_label;
    QProgressBar *m_bar;
    QWidget *m_content;
};

#endif

#include "ui/widgets/KWProgressDialog.h"

#include <QLabel>
#include <QProgressBar>
#include <QVBoxLayout>

#include "ui/widgets/KWTools.h"

KWProgressDialog::KWProgressDialog(QWidget *parent)
    : KWDialog(parent)
    , m_label(new QLabel)
    , m_bar(new QProgressBar)
{
    setWindowTitle(QStringLiteral("提示"));
    m_bar->setTextVisible(false);
    auto *content = new QWidget;
    auto *column = new QVBoxLayout(content);
    column->setContentsMargins(dpiScaled(14), 0, dpiScaled(14), dpiScaled(12));
    column->setSpacing(dpiScaled(8));
    column->addWidget(m_label);
    column->addWidget(m_bar);
    setContentWidget(content);
    setFixedSize(dpiScaled(360), dpiScaled(130));
    setTotal(0);
}

void KWProgressDialog::setTotal(int total)
{
    m_bar->setRange(0, total);
    setProgress(0);
}

void KWProgressDialog::setProgress(int done)
{
    m_bar->setValue(done);
    m_label->setText(QStringLiteral("正在验证签章...%1/%2").arg(done).arg(m_bar->maximum()));
}

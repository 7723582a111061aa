#include "ui/widgets/KWProgressDialog.h"

#include <QLabel>
#include <QProgressBar>
#include <QPushButton>
#include <QVBoxLayout>

#include "ui/widgets/KWTools.h"

KWProgressDialog::KWProgressDialog(QWidget *parent, const QString &text)
    : KWJobDialog(parent)
    , m_text(text)
    , m_label(new QLabel)
    , m_bar(new QProgressBar)
    , m_content(new QWidget)
{
    setWindowTitle(QStringLiteral("提示"));
    m_bar->setTextVisible(false);
    auto *column = new QVBoxLayout(m_content);
    column->setContentsMargins(dpiScaled(14), 0, dpiScaled(14), dpiScaled(12));
    column->setSpacing(dpiScaled(8));
    column->addWidget(m_label);
    column->addWidget(m_bar);
    setContentWidget(m_content);
    setFixedSize(dpiScaled(360), dpiScaled(130));
    setTotal(0);
}

QPushButton *KWProgressDialog::addStopButton()
{
    auto *stop = new QPushButton(QStringLiteral("停止"));
    stop->setObjectName(QStringLiteral("stopButton"));
    stop->setAutoDefault(false); // no key pressed by chance ends the work
    static_cast<QVBoxLayout *>(m_content->layout())->addWidget(stop, 0, Qt::AlignRight);
    setFixedSize(dpiScaled(380), dpiScaled(170));
    return stop;
}

void KWProgressDialog::setText(const QString &text)
{
    m_text = text;
    setProgress(m_bar->value());
}

void KWProgressDialog::setTotal(int total)
{
    m_bar->setRange(0, total);
    setProgress(0);
}

void KWProgressDialog::setProgress(int done)
{
    m_bar->setValue(done);
    m_label->setText(m_bar->maximum() > 0
            ? QStringLiteral("%1%2/%3").arg(m_text).arg(done).arg(m_bar->maximum())
            : m_text);
}

/*
 * Shows a bar and a line of text for the sheets done so far, in a dialog that blocks the window
 * under it. The stop button rejects the dialog, so whoever runs the print has to listen for the
 * rejection and end the run.
 */
#include "ui/print/PrintProgress.h"

#include <QLabel>
#include <QProgressBar>
#include <QPushButton>
#include <QVBoxLayout>

#include "ui/widgets/KWTools.h"

PrintProgress::PrintProgress(int sheets, QWidget *parent)
    : KWDialog(parent)
    , m_label(new QLabel)
    , m_bar(new QProgressBar)
{
    setWindowTitle(QStringLiteral("打印"));
    setWindowModality(Qt::WindowModal);
    m_bar->setTextVisible(false);
    m_bar->setRange(0, sheets);
    auto *stop = new QPushButton(QStringLiteral("停止"));
    stop->setAutoDefault(false); // no key pressed by chance ends a print
    connect(stop, &QPushButton::clicked, this, &QDialog::reject);
    auto *content = new QWidget;
    auto *column = new QVBoxLayout(content);
    column->setContentsMargins(dpiScaled(20), dpiScaled(4), dpiScaled(20), dpiScaled(16));
    column->setSpacing(dpiScaled(10));
    column->addWidget(m_label);
    column->addWidget(m_bar);
    column->addWidget(stop, 0, Qt::AlignRight);
    setContentWidget(content);
    setFixedWidth(dpiScaled(380));
    // Comes after setRange(), since the text takes its total from the bar's maximum.
    setProgress(0);
}

void PrintProgress::setProgress(int sheets)
{
    m_bar->setValue(sheets);
    m_label->setText(QStringLiteral("正在打印...  %1 / %2").arg(sheets).arg(m_bar->maximum()));
}

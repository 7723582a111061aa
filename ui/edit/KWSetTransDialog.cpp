/*
 * Offers a slider and a list of tens for one value and keeps the two in step. Each one's signal
 * sets the other, and m_transparency holds the result that opacity() converts for the caller.
 */
#include "ui/edit/KWSetTransDialog.h"

#include <QComboBox>
#include <QLabel>
#include <QListView>
#include <QSlider>
#include <QVBoxLayout>

#include "ui/widgets/DialogButtons.h"
#include "ui/widgets/KWTools.h"

KWSetTransDialog::KWSetTransDialog(QWidget *parent, int transparency)
    : KWDialog(parent)
    , m_slider(new QSlider(Qt::Horizontal))
    , m_choice(new QComboBox)
    , m_transparency(transparency)
{
    setWindowTitle(QStringLiteral("透明度"));
    loadStyleSheet(this, QStringLiteral("dialog/dialog.qss"));
    // An opacity is stored in 255 steps: 29 may be what is left of 30.
    const int shown = transparency + 1;
    m_slider->setRange(0, 100);
    m_slider->setSingleStep(10);
    m_slider->setValue(shown);
    m_choice->setView(new QListView);
    for (int percent = 0; percent <= 100; percent += 10)
        m_choice->addItem(QStringLiteral("%1%").arg(percent));
    // With the 1 added, 29 and 30 both give entry 3, and 100 gives entry 10, the last.
    m_choice->setCurrentIndex(shown / 10);
    m_choice->setFixedWidth(dpiScaled(80));
    // Connected only after the first values are set, so that showing them does not round
    // m_transparency.
    connect(m_slider, &QSlider::valueChanged, this, &KWSetTransDialog::setTransIndex);
    connect(m_choice, QOverload<int>::of(&QComboBox::currentIndexChanged), this,
        &KWSetTransDialog::setTransValue);

    auto *content = new QWidget;
    auto *column = new QVBoxLayout(content);
    column->setContentsMargins(dpiScaled(50), 0, dpiScaled(50), dpiScaled(30));
    auto *row = new QHBoxLayout;
    row->setSpacing(dpiScaled(10));
    row->addWidget(new QLabel(QStringLiteral("透明度")));
    row->addWidget(m_slider, 1);
    row->addWidget(m_choice);
    column->addLayout(row, 1);
    column->addLayout(newDialogButtons(this, true));
    setContentWidget(content);
    setFixedSize(dpiScaled(376), dpiScaled(200));
}

void KWSetTransDialog::setTransIndex(int percent)
{
    // 37 selects entry 3 and counts as 30. If the entry changes, setTransValue() also moves the
    // slider to 30; the signals end there, as the entry is then already the current one.
    m_choice->setCurrentIndex(percent / 10);
    m_transparency = percent / 10 * 10;
}

void KWSetTransDialog::setTransValue(int index)
{
    m_transparency = 10 * index;
    m_slider->setValue(m_transparency);
}

#include "ui/widgets/KWPanelToolBar.h"

#include <QVBoxLayout>

#include "ui/widgets/KWButton.h"
#include "ui/widgets/KWTools.h"

KWPanelToolBar::KWPanelToolBar(QWidget *parent)
    : QWidget(parent)
    , m_column(new QVBoxLayout(this))
{
    m_column->setContentsMargins(0, dpiScaled(10), 0, 0);
    m_column->setSpacing(0);
    m_column->addStretch();
}

void KWPanelToolBar::addButton(KWButton *button)
{
    m_column->insertWidget(m_column->count() - 1, button, 0, Qt::AlignHCenter);
    // On a low screen the buttons stand closer, and on a very low one they shrink to their pictures.
    button->setMinimumHeight(dpiScaled(18));
    m_column->insertItem(
        m_column->count() - 1, new QSpacerItem(0, dpiScaled(10), QSizePolicy::Minimum, QSizePolicy::Maximum));
    const int index = m_buttons.size();
    m_buttons.append(button);
    connect(button, &KWButton::clicked, this, [this, index] { emit toolBarClicked(index); });
}

void KWPanelToolBar::setCurrentIndex(int index)
{
    for (int i = 0; i < m_buttons.size(); ++i)
        m_buttons[i]->setChecked(i == index);
}

void KWPanelToolBar::addStretch(int factor)
{
    m_column->insertStretch(qMax(0, m_column->count() - 1), factor);
}

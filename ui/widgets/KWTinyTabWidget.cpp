#include "ui/widgets/KWTinyTabWidget.h"

#include <QBoxLayout>
#include <QStackedWidget>

#include "ui/widgets/KWTabCaption.h"
#include "ui/widgets/KWTools.h"

KWTinyTabWidget::KWTinyTabWidget(QWidget *parent, int position)
    : QWidget(parent)
    , m_outer(new QBoxLayout(QBoxLayout::TopToBottom, this))
    , m_bar(new QBoxLayout(QBoxLayout::LeftToRight))
    , m_pages(new QStackedWidget)
{
    m_outer->setContentsMargins(0, 0, 0, 0);
    m_outer->setSpacing(dpiScaled(8));
    m_bar->setSpacing(0);
    m_bar->addStretch();
    m_outer->addLayout(m_bar);
    m_outer->addWidget(m_pages, 1);
    connect(m_pages, &QStackedWidget::currentChanged, this, [this](int index) {
        for (int i = 0; i < m_captions.size(); ++i)
            m_captions[i]->setChecked(i == index);
        emit currentChanged(index);
    });
    setTabBarPosition(position);
}

int KWTinyTabWidget::addTab(QWidget *page, const QString &text) { return addTab(page, QPixmap(), text); }

int KWTinyTabWidget::addTab(QWidget *page, const QPixmap &icon, const QString &text)
{
    auto *caption = new KWTabCaption(text, icon, m_position == 2, this);
    const int index = m_captions.size();
    connect(caption, &KWTabCaption::clicked, this, [this, caption, index] {
        setCurrentIndex(index);
        caption->setChecked(true); // a click on the current caption must not uncheck it
    });
    m_bar->insertWidget(m_bar->count() - 1, caption);
    m_captions.append(caption);
    page->setAccessibleName(text);
    return m_pages->addWidget(page);
}

int KWTinyTabWidget::currentIndex() const { return m_pages->currentIndex(); }

void KWTinyTabWidget::setCurrentIndex(int index) { m_pages->setCurrentIndex(index); }

void KWTinyTabWidget::setTabBarPosition(int position)
{
    m_position = position;
    const bool column = position == 2;
    m_outer->setDirection(column ? QBoxLayout::LeftToRight : QBoxLayout::TopToBottom);
    m_bar->setDirection(column ? QBoxLayout::TopToBottom : QBoxLayout::LeftToRight);
    for (KWTabCaption *caption : qAsConst(m_captions))
        caption->setInColumn(column);
}

void KWTinyTabWidget::setTabSpacing(int spacing) { m_bar->setSpacing(dpiScaled(spacing)); }

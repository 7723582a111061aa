/*
 * Builds the ribbon's tool bar and keeps two lists in step: the captions in m_tabs and the pages
 * in m_pages, where caption i belongs to page i. addTab and removeTab change both, and
 * markCurrentTab carries the index of the stack over to the captions. A click on a caption and
 * setCurrentTab switch the stack, whose currentChanged first marks the caption and then goes out
 * as pageIndexChanged. The menu exists from the start, but its button stays hidden until setMenu.
 */
#include "ui/ribbon/KWRibbonBar.h"

#include <QAbstractButton>
#include <QEvent>
#include <QHBoxLayout>
#include <QPushButton>
#include <QStackedWidget>

#include "base/IKWGlobalManager.h"
#include "base/IKWThemeManager.h"
#include "ui/ribbon/KWRibbonMenu.h"
#include "ui/ribbon/KWRibbonPage.h"
#include "ui/widgets/KWTabCaption.h"
#include "ui/widgets/KWTools.h"

namespace {

const int rowHeight = 41;

// Unscaled, for the caller to scale. Without a theme manager or a current theme the height is 131,
// which leaves 90 for the page below the row of 41.
int barHeight()
{
    IKWThemeManager *themes = kwGlobal() ? kwGlobal()->themeManager() : nullptr;
    IKWTheme *theme = themes ? themes->currentTheme() : nullptr;
    return theme ? theme->intValue(QStringLiteral("KWRibbonBar.Height"), 131) : 131;
}

} // namespace

KWRibbonBar::KWRibbonBar(QWidget *parent)
    : QToolBar(parent)
    , m_menuButton(new QPushButton)
    , m_menu(new KWRibbonMenu(this))
    , m_quickAccess(new QWidget)
    , m_captions(new QHBoxLayout)
    , m_pages(new QStackedWidget)
{
    setMovable(false);
    setFloatable(false);
    setContextMenuPolicy(Qt::PreventContextMenu); // else the window offers to hide the bar
    loadStyleSheet(this, QStringLiteral("ribbon/ribbon.qss"));
    addStyleSheet(this, QStringLiteral("qss/fields.qss"));
    setFixedHeight(dpiScaled(barHeight()));

    auto *content = new QWidget(this);
    content->setObjectName(QStringLiteral("ribbonContent"));
    // Ignored, so that the width the controls would like does not become a demand on the window.
    content->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Expanding);
    auto *column = new QVBoxLayout(content);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(0);

    m_row = new QWidget(content);
    m_row->setFixedHeight(dpiScaled(rowHeight));
    auto *row = new QHBoxLayout(m_row);
    row->setContentsMargins(dpiScaled(8), 0, dpiScaled(8), 0);
    row->setSpacing(dpiScaled(8));
    m_menuButton->setObjectName(QStringLiteral("fileButton"));
    m_menuButton->setFixedSize(dpiScaled(64), dpiScaled(30));
    m_menuButton->setFocusPolicy(Qt::TabFocus);
    m_menuButton->hide();
    connect(m_menuButton, &QPushButton::clicked, this, [this] { m_menu->popupBelow(m_menuButton); });
    row->addWidget(m_menuButton);
    auto *quick = new QHBoxLayout(m_quickAccess);
    quick->setContentsMargins(0, 0, 0, 0);
    quick->setSpacing(dpiScaled(4));
    row->addWidget(m_quickAccess);
    m_captions->setSpacing(0);
    row->addLayout(m_captions);
    row->addStretch();
    column->addWidget(m_row);

    m_pages->setObjectName(QStringLiteral("ribbonPages"));
    column->addWidget(m_pages, 1);
    // Connected before the next one, so whoever hears pageIndexChanged finds the captions already
    // marked.
    connect(m_pages, &QStackedWidget::currentChanged, this, &KWRibbonBar::markCurrentTab);
    connect(m_pages, &QStackedWidget::currentChanged, this, &KWRibbonBar::pageIndexChanged);
    addWidget(content);
}

QWidget *KWRibbonBar::tabAt(int index) const { return m_pages->widget(index); }

int KWRibbonBar::tabCount() const { return m_pages->count(); }

QString KWRibbonBar::currentTab() const
{
    const QWidget *page = m_pages->currentWidget();
    return page ? page->objectName() : QString();
}

void KWRibbonBar::setCurrentTab(const QString &id)
{
    const int index = indexOf(id);
    if (index >= 0)
        m_pages->setCurrentIndex(index);
}

void KWRibbonBar::removeTab(const QString &id)
{
    const int index = indexOf(id);
    if (index < 0)
        return;
    QWidget *page = m_pages->widget(index);
    // The caption leaves its list before the page leaves the stack: removing the current page
    // emits currentChanged at once, and markCurrentTab then needs both to agree.
    m_tabs.takeAt(index)->deleteLater();
    m_pages->removeWidget(page);
    page->setParent(nullptr); // its controls are found no more from now on
    page->deleteLater();
    // When a page before the current one goes, the index drops without a signal, say from 2 to 1,
    // so the captions are marked again here.
    markCurrentTab(m_pages->currentIndex());
}

QWidget *KWRibbonBar::applicationMenu() const { return m_menu; }

void KWRibbonBar::setTabAreaVisible(bool visible)
{
    m_row->setVisible(visible);
    // The row's height is taken off before scaling: a bar of 131 shrinks to 90.
    setFixedHeight(dpiScaled(barHeight() - (visible ? 0 : rowHeight)));
}

// Asks for the button's own state, since isVisible() would also be false while the window is not
// shown.
bool KWRibbonBar::hasMenu() const { return !m_menuButton->isHidden(); }

KWRibbonMenu *KWRibbonBar::setMenu(const QString &text, const QIcon &icon, const QSize &iconSize)
{
    m_menuButton->setText(text);
    m_menuButton->setShortcut(QKeySequence(QStringLiteral("Alt+F"))); // setText() takes it away
    m_menuButton->setIcon(icon);
    m_menuButton->setIconSize(iconSize);
    m_menuButton->show();
    return m_menu;
}

KWRibbonPage *KWRibbonBar::addTab(const QString &id, const QString &text)
{
    auto *page = new KWRibbonPage;
    page->setObjectName(id);
    auto *caption = new KWTabCaption(text, QPixmap(), false, m_row);
    caption->setFixedHeight(dpiScaled(rowHeight - 6));
    caption->setAutoExclusive(true); // arrows lead from one to the next, past the controls between them
    connect(caption, &QAbstractButton::clicked, this, [this, page] {
        m_pages->setCurrentWidget(page);
        markCurrentTab(m_pages->currentIndex()); // a click on the current caption must not uncheck it
    });
    m_captions->addWidget(caption);
    // Listed before the page is added: the first page becomes current at once, and the signal then
    // marks captions from this list.
    m_tabs.append(caption);
    m_pages->addWidget(page);
    markCurrentTab(m_pages->currentIndex());
    return page;
}

bool KWRibbonBar::event(QEvent *event)
{
    const bool result = QToolBar::event(event);
    if (event->type() == QEvent::StyleChange || event->type() == QEvent::Polish) // these set Qt's own margins
        layout()->setContentsMargins(0, 0, 0, 0);
    return result;
}

// If two pages share an id, the first one is found; at -1 the callers do nothing.
int KWRibbonBar::indexOf(const QString &id) const
{
    for (int i = 0; i < m_pages->count(); ++i) {
        if (m_pages->widget(i)->objectName() == id)
            return i;
    }
    return -1;
}

// Only the current caption is reached with Tab. The index -1, from an empty stack, matches no
// caption.
void KWRibbonBar::markCurrentTab(int index)
{
    for (int i = 0; i < m_tabs.size(); ++i) {
        m_tabs[i]->setChecked(i == index);
        m_tabs[i]->setFocusPolicy(i == index ? Qt::TabFocus : Qt::NoFocus); // arrows lead to the others
    }
}

/*
 * Puts a column of buttons beside a stack of views and makes a view when it is first to be shown.
 * m_current holds a view's index, not its position, and m_indexes translates between that and the
 * button's place. A click while the panel is folded only notes the view and emits openPanel;
 * setPanelVisible then widens the panel and calls showCurrentView. Folding hides the stack and
 * keeps the views in m_views for the next opening.
 */
#include "ui/panel/KWNaviPanel.h"

#include <QHBoxLayout>
#include <QStackedWidget>

#include "ui/panel/KWBookMarkView.h"
#include "ui/panel/KWCustomTagView.h"
#include "ui/panel/KWThumbNailView.h"
#include "ui/widgets/KWButton.h"
#include "ui/widgets/KWPanelToolBar.h"
#include "ui/widgets/KWTools.h"

namespace {

enum { Thumbnails = 1, Bookmarks = 2, CustomTags = 3 };

const int foldedWidth = 45, leastWidth = 300, mostWidth = 600;

} // namespace

KWNaviPanel::KWNaviPanel(IKWDocViewScene *scene, QWidget *parent, const QVector<NaviView> &views)
    : KWPanel(QStringLiteral("导航"), parent)
    , m_scene(scene)
    , m_rows(views)
    , m_toolBar(new KWPanelToolBar)
    , m_stack(new QStackedWidget)
{
    setContextMenuPolicy(Qt::PreventContextMenu);
    setTitleBarWidget(new QWidget(this));
    auto *content = new QWidget(this);
    content->setObjectName(QStringLiteral("naviContent"));
    content->setStyleSheet(QStringLiteral("#naviContent{background:white;}"));
    auto *row = new QHBoxLayout(content);
    row->setContentsMargins(0, 0, 0, 0);
    row->setSpacing(0);
    m_toolBar->setFixedWidth(dpiScaled(foldedWidth));
    row->addWidget(m_toolBar);
    row->addWidget(m_stack, 1);
    setWidget(content);

    for (const NaviView &view : views) {
        m_indexes.append(view.index);
        auto *button = new KWButton;
        button->setButtonSize(28, 28);
        button->setBackgroundColor(Qt::transparent);
        button->setStateIcon(
            themeFile(QStringLiteral("panel/%1.svg").arg(QLatin1String(view.icon))), 20, 20, 0);
        button->setHighlightEnabled(true);
        button->setToolTip(QString::fromUtf8(view.tip));
        m_toolBar->addButton(button);
    }
    connect(m_toolBar, &KWPanelToolBar::toolBarClicked, this, &KWNaviPanel::on_toolbar_clicked);
    // Starts folded, so no view is made yet.
    setPanelVisible(false);
}

// isHidden tells the stack's own state, so the answer also holds while the window is not on
// screen; isVisible would be false then.
bool KWNaviPanel::isOpen() const { return !m_stack->isHidden(); }

void KWNaviPanel::showCurrentView()
{
    // A reference into the map: the first access inserts null, and the assignment below fills that
    // place.
    KWPanelView *&view = m_views[m_current];
    if (!view) {
        view = m_rows[m_indexes.indexOf(m_current)].make(m_scene);
        m_stack->addWidget(view);
        connect(view, &KWPanelView::closeBtnClicked, this, &KWNaviPanel::closePanel);
        // The rights may have been set before the view of custom tags existed, so a new view gets
        // them now.
        showTagRights();
    }
    m_stack->setCurrentWidget(view);
    m_toolBar->setCurrentIndex(m_indexes.indexOf(m_current));
    view->refreshView();
}

void KWNaviPanel::on_toolbar_clicked(int button)
{
    m_current = m_indexes.value(button);
    if (isOpen())
        showCurrentView();
    else
        emit openPanel(); // the window answers with setPanelVisible, which shows the view
    // If nothing opened the panel in answer to the signal, no button stays marked.
    if (!isOpen())
        m_toolBar->setCurrentIndex(-1);
}

void KWNaviPanel::setCurrentIndex(int index)
{
    if (index == -1)
        hide();
    if (!m_indexes.contains(index))
        return;
    // While the panel is folded the choice is only noted, and shown at the next opening.
    m_current = index;
    if (isOpen())
        showCurrentView();
}

void KWNaviPanel::setPanelVisible(bool visible)
{
    // Taken before setVisible changes what isOpen tells. A panel that was open already is not
    // shown and refreshed a second time.
    const bool opens = visible && !isOpen();
    m_stack->setVisible(visible);
    setMinimumWidth(dpiScaled(visible ? leastWidth : foldedWidth));
    setMaximumWidth(dpiScaled(visible ? mostWidth : foldedWidth));
    if (opens)
        showCurrentView();
    else if (!visible)
        m_toolBar->setCurrentIndex(-1);
}

void KWNaviPanel::refreshPanel()
{
    KWPanelView *view = m_views.value(m_current);
    if (view && isOpen())
        view->refreshView();
}

void KWNaviPanel::refreshThumbnails()
{
    auto *view = qobject_cast<KWThumbNailView *>(m_views.value(Thumbnails));
    if (view && view->isVisible())
        view->redraw();
}

void KWNaviPanel::setCurrentPage(int page)
{
    // A view that is not made yet or not visible misses this, but showCurrentView refreshes it
    // when it comes up again.
    auto *view = qobject_cast<KWThumbNailView *>(m_views.value(Thumbnails));
    if (view && view->isVisible())
        view->setCurrentPage(page);
}

KWBookMarkView *KWNaviPanel::bookmarkView() const
{
    return qobject_cast<KWBookMarkView *>(m_views.value(Bookmarks));
}

void KWNaviPanel::setCustomTagExportEnabled(bool on)
{
    m_tagExport = on;
    showTagRights();
}

void KWNaviPanel::setCustomTagImportEnabled(bool on)
{
    m_tagImport = on;
    showTagRights();
}

void KWNaviPanel::showTagRights()
{
    if (auto *view = qobject_cast<KWCustomTagView *>(m_views.value(CustomTags))) {
        view->setExportButtonEnabled(m_tagExport);
        view->setImportButtonEnabled(m_tagImport);
    }
}

void KWNaviPanel::releaseDocument()
{
    // The views ask the scene for the document, so they let go only if the scene has none by the
    // time of this call.
    for (KWPanelView *view : qAsConst(m_views))
        view->refreshView();
}

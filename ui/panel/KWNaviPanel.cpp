#include "ui/panel/KWNaviPanel.h"

#include <QHBoxLayout>
#include <QStackedWidget>

#include "ui/annot/KWAnnotView.h"
#include "ui/panel/KWAttachedView.h"
#include "ui/panel/KWBookMarkView.h"
#include "ui/panel/KWCustomTagView.h"
#include "ui/panel/KWMapLayerView.h"
#include "ui/panel/KWMultiDocView.h"
#include "ui/panel/KWOutLineView.h"
#include "ui/panel/KWThumbNailView.h"
#include "ui/signing/KWSignatureView.h"
#include "ui/widgets/KWButton.h"
#include "ui/widgets/KWPanelToolBar.h"
#include "ui/widgets/KWTools.h"

namespace {

template <class View> KWPanelView *make(IKWDocViewScene *scene) { return new View(scene, nullptr); }

struct ViewRow {
    const char *tip, *icon;
    KWPanelView *(*make)(IKWDocViewScene *);
};

const ViewRow rows[] = {
    { "大纲", "outline", make<KWOutLineView> },
    { "缩略图", "thumbnail", make<KWThumbNailView> },
    { "书签", "bookmark", make<KWBookMarkView> },
    { "语义", "customtag", make<KWCustomTagView> },
    { "批注", "annot", make<KWAnnotView> },
    { "图层", "maplayer", make<KWMapLayerView> },
    { "数字签名", "signature", make<KWSignatureView> },
    { "多文档", "multiDoc", make<KWMultiDocView> },
    { "修订", "modify", make<KWModifyView> },
    { "附件", "attached", make<KWAttachedView> },
};
const int rowCount = sizeof rows / sizeof *rows;
enum { Thumbnails = 1, Bookmarks = 2, CustomTags = 3 };

const int foldedWidth = 45, leastWidth = 300, mostWidth = 600;

} // namespace

KWNaviPanel::KWNaviPanel(IKWDocViewScene *scene, const QString &title, QWidget *parent, Qt::WindowFlags flags,
    const QList<int> &views)
    : KWPanel(title, parent, flags)
    , m_scene(scene)
    , m_indexes(views)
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

    for (int index : m_indexes) {
        const ViewRow &view = rows[index];
        auto *button = new KWButton;
        button->setButtonSize(28, 28);
        button->setBackgroundColor(Qt::transparent);
        button->setStateIcon(
            themeFile(QStringLiteral("panel/%1.svg").arg(QLatin1String(view.icon))), 20, 20, 0);
        button->setHighlightEnabled(true);
        const QString tip = QString::fromUtf8(view.tip);
        button->setToolTip(view.make ? tip : QStringLiteral("%1（此版本暂不支持）").arg(tip));
        button->setEnabled(view.make);
        m_toolBar->addButton(button);
    }
    connect(m_toolBar, &KWPanelToolBar::toolBarClicked, this, &KWNaviPanel::on_toolbar_clicked);
    setPanelVisible(false);
}

bool KWNaviPanel::isOpen() const { return !m_stack->isHidden(); }

void KWNaviPanel::showCurrentView()
{
    KWPanelView *&view = m_views[m_current];
    if (!view) {
        view = rows[m_current].make(m_scene);
        m_stack->addWidget(view);
        connect(view, &KWPanelView::closeBtnClicked, this, &KWNaviPanel::closePanel);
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
    if (!isOpen())
        m_toolBar->setCurrentIndex(-1);
}

void KWNaviPanel::setCurrentIndex(int index)
{
    if (index == -1)
        hide();
    if (index < 0 || index >= rowCount || !m_indexes.contains(index) || !rows[index].make)
        return;
    m_current = index;
    if (isOpen())
        showCurrentView();
}

void KWNaviPanel::setPanelVisible(bool visible)
{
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
    for (KWPanelView *view : qAsConst(m_views))
        view->refreshView();
}

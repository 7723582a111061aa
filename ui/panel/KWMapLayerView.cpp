/*
 * Shows the templates of the document and the body of the current page as check boxes. A box
 * changed by the user goes through onItemChanged() to the document and the pages; a change of page
 * goes the other way and updates the body's box. Signals of the tree are blocked whenever the code
 * itself sets a box, so that it is not taken for a click.
 */
#include "ui/panel/KWMapLayerView.h"

#include "document/IKWDocument.h"
#include "ui/view/IKWDocViewScene.h"
#include "ui/widgets/KWTreeWidget.h"

// Starts at UserType because Qt keeps the lower values for itself. The type tells onItemChanged()
// what an item switches.
enum Layer { Background = QTreeWidgetItem::UserType, Foreground, Body };

KWMapLayerView::KWMapLayerView(IKWDocViewScene *scene, QWidget *parent)
    : KWPanelView(QStringLiteral("图层"), scene, parent)
    , m_tree(new KWTreeWidget(this))
{
    m_tree->setHeaderHidden(true);
    setContent(m_tree);
    connect(m_tree, &QTreeWidget::itemChanged, this, &KWMapLayerView::onItemChanged);
    connect(scene, &IKWDocViewScene::currentPageChanged, this, &KWMapLayerView::onCurrentPageChanged);
}

// The document does not tell which templates it shows: the tree remembers, and is built once.
void KWMapLayerView::refreshView()
{
    const QSignalBlocker quiet(m_tree);
    if (!document()) {
        m_tree->clear();
        // clear() has deleted this item. Null also marks the tree as not built, so the next
        // document gets a new one.
        m_page = nullptr;
    } else if (!m_page) {
        addTemplates(QStringLiteral("背景模板"), document()->getBackgroundTemplateCount(), Background);
        addTemplates(QStringLiteral("前景模板"), document()->getForegroundTemplateCount(), Foreground);
        m_page = new QTreeWidgetItem(m_tree);
        addLayer(m_page, QStringLiteral("正文"), Body);
        m_tree->expandAll();
    }
    onCurrentPageChanged();
}

void KWMapLayerView::addTemplates(const QString &name, int count, int type)
{
    if (count < 1)
        return;
    auto *group = new QTreeWidgetItem(m_tree, { name });
    // Labels count from 1, but onItemChanged() passes the position in the group, so "背景模板1" is
    // template 0. The items must stay in this order.
    for (int i = 1; i <= count; ++i)
        addLayer(group, name + QString::number(i), type);
}

void KWMapLayerView::addLayer(QTreeWidgetItem *group, const QString &text, int type)
{
    auto *item = new QTreeWidgetItem(group, { text }, type);
    item->setCheckState(0, Qt::Checked);
}

void KWMapLayerView::onCurrentPageChanged()
{
    if (!document() || !m_page)
        return;
    const QSignalBlocker quiet(m_tree);
    const int page = scene()->currentPage();
    m_page->setText(0, QStringLiteral("第%1页").arg(page));
    // The body is the only child of the page's item, and its box follows the page shown.
    m_page->child(0)->setCheckState(0, document()->getBodyVisible(page) ? Qt::Checked : Qt::Unchecked);
}

void KWMapLayerView::onItemChanged(QTreeWidgetItem *item)
{
    // Groups and the page's item have no parent and switch nothing themselves.
    if (!document() || !item->parent())
        return;
    const bool visible = item->checkState(0) == Qt::Checked;
    // The body is switched for the current page alone. A template is not switched by page, so -1
    // stands in for a page number.
    const int page = item->type() == Body ? scene()->currentPage() : -1;
    if (item->type() == Body)
        document()->setBodyVisible(page, visible);
    else
        document()->setTemplateVisible(
            item->parent()->indexOfChild(item), visible, item->type() == Background);
    scene()->selectText({}, 0); // part of it may be gone, and nobody copies what he does not see
    scene()->reloadPages(page);
}

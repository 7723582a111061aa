/*
 * Fills a tree with the annotations of some pages, grouped by page, and changes the document when
 * the user ticks or deletes an entry. refreshView() builds the tree anew; signals of the
 * annotation manager and the document lead either to new texts in the lines that stand or to a
 * rebuild a little later. The line of an annotation carries its handle, by which clicks and
 * changes find it again, so a line must go when its annotation does. The two lists at the end
 * differ in the pages they name and, by two flags, in the kinds they keep.
 */
#include "ui/annot/KWAnnotView.h"

#include <numeric>

#include <QHash>
#include <QMenu>
#include <QPointer>
#include <QScrollBar>

#include "document/IKWDocAnnotManager.h"
#include "ui/annot/AnnotGate.h"
#include "ui/annot/KWDocViewModAnnot.h"
#include "ui/annot/ReviseCards.h"
#include "ui/view/PageByPage.h"
#include "ui/view/PageTransform.h"
#include "ui/widgets/KWTools.h"
#include "ui/widgets/KWTreeWidget.h"

// Null for page lines and detail lines, which carry no handle; callers tell annotations from them
// by this.
static kwpw_annot *handleOf(const QTreeWidgetItem *item)
{
    return item ? item->data(0, Qt::UserRole).value<kwpw_annot *>() : nullptr;
}

AnnotTreeView::AnnotTreeView(const QString &title, IKWDocViewScene *scene, QWidget *parent)
    : KWPanelView(title, scene, parent)
    , m_tree(new KWTreeWidget(this))
{
    m_tree->setHeaderHidden(true);
    m_tree->setTextElideMode(Qt::ElideRight);
    setContent(m_tree);
    // The interval stays 0, so the timer fires once control is back in the event loop, and several
    // calls of refreshSoon() before that end in one rebuild.
    m_waiting.setSingleShot(true);
    connect(&m_waiting, &QTimer::timeout, this, &AnnotTreeView::refreshView);
    // describe() sets ticks too. As this listens to clicks and not to changes of items, those
    // ticks do not come back as if the user had made them.
    connect(m_tree, &QTreeWidget::itemClicked, this, &AnnotTreeView::onItemClicked);
    connect(m_tree, &QTreeWidget::customContextMenuRequested, this, &AnnotTreeView::onAnnotPopMenu);
}

IKWDocAnnotManager *AnnotTreeView::annots() const
{
    return document() ? document()->annotManager() : nullptr;
}

// Many changes may come at once; handles are good until then.
void AnnotTreeView::refreshSoon()
{
    if (isVisible())
        m_waiting.start();
}

void AnnotTreeView::connectTo(IKWDocument *document)
{
    // A second round of connections would run each handler twice.
    if (m_listened == document)
        return;
    m_listened = document;
    if (!document || !annots())
        return;
    // An annotation that is gone must not be asked for: the list goes at once.
    const auto startAnew = [this] {
        clear();
        refreshSoon();
    };
    connect(annots(), &IKWDocAnnotManager::deleteAnnotSuccess, this, startAnew);
    connect(annots(), &IKWDocAnnotManager::addAnnotSuccess, this, &AnnotTreeView::refreshSoon);
    connect(annots(), &IKWDocAnnotManager::annotChanged, this, &AnnotTreeView::showChanges);
    // The page numbers in the lines no longer hold after this.
    connect(document, &IKWDocument::insertPageFinished, this, startAnew);
    connect(document, &IKWDocument::removePageFinished, this, startAnew);
    connect(document, &IKWDocument::movePageFinished, this, startAnew);
}

void AnnotTreeView::clear()
{
    // An empty tree would overwrite the place with 0. After a deletion this runs twice, at once
    // and again in refreshView(), and the second call must keep what the first one noted.
    if (m_tree->topLevelItemCount() > 0)
        m_scrolled = m_tree->verticalScrollBar()->value();
    m_tree->clear();
    m_tree->setEmptyText(QString()); // nobody knows yet
}

static void describe(QTreeWidgetItem *item, const stAnnotProp &annot)
{
    item->setText(0, annot.creator.isEmpty() ? annot.typeName : annot.creator);
    item->setCheckState(0, annot.visible ? Qt::Checked : Qt::Unchecked);
    item->setToolTip(0, annot.remark);
    item->child(0)->setText(0, annot.modified);
    item->child(1)->setText(0, annot.typeName);
}

static void addAnnot(QTreeWidgetItem *page, const stAnnotProp &annot)
{
    auto *item = new QTreeWidgetItem(page);
    item->setData(0, Qt::UserRole, QVariant::fromValue<kwpw_annot *>(annot.handle));
    // describe() writes into these two children, so they have to be there before it.
    item->addChildren({ new QTreeWidgetItem, new QTreeWidgetItem });
    describe(item, annot);
}

// Each open line takes time; of thousands nobody reads the details.
void AnnotTreeView::expand(int count)
{
    // Up to 2000 annotations everything is open, up to 15000 only the pages are, and beyond that
    // the pages stay closed.
    const int many = 2000, pagesAlone = 15000;
    if (count <= many)
        m_tree->expandAll();
    else if (count <= pagesAlone)
        m_tree->expandToDepth(0);
    // Laid out now and not with the next paint, so that the scroll bar has its range when
    // refreshView() puts it back.
    m_tree->doItemsLayout();
}

void AnnotTreeView::refreshView()
{
    connectTo(document());
    clear();
    if (!annots())
        return;
    PageByPage *reader = PageByPage::of(scene());
    if (reader->isReading()) { // for somebody else
        const int later = 100;
        QTimer::singleShot(later, this, &AnnotTreeView::refreshSoon);
        return;
    }
    // Other events may run while pages are read, and this view may be deleted in one of them.
    const QPointer<AnnotTreeView> alive(this);
    QList<QTreeWidgetItem *> groups; // made beside the window; the tree takes them at once
    int count = 0;
    const auto read = [&groups, &count, manager = annots(), follows = m_followsPage, revisions = m_revisions,
                          parted = document()->can(KWDocAbility::Revise)](int page) {
        QTreeWidgetItem *group = nullptr;
        const auto addGroup = [&] {
            groups.append(group = new QTreeWidgetItem({ QStringLiteral("第 %1 页").arg(page) }));
        };
        // A list that follows the page gets its group before anything is read, so groups.last()
        // exists below even for an empty page. Otherwise a group is made with the first match, and
        // pages without one are left out.
        if (follows)
            addGroup();
        for (const stAnnotProp &annot : manager->listAnnots(page)) {
            // If the document can revise, marks for changes go to one list and the rest to the
            // other. If it cannot, the left side is false for every kind: the list of annotations
            // shows all and the list of changes none.
            if ((parted && isRevision(annot.annotType)) != revisions)
                continue;
            if (!group)
                addGroup();
            addAnnot(group, annot);
            ++count;
        }
        return true;
    };
    if (reader->read(pages(), QStringLiteral("正在读取批注"), read) == PageByPage::Gone || !alive) {
        // The tree does not own the groups yet.
        qDeleteAll(groups);
        return;
    }
    const QString nothing = emptyText(m_followsPage ? "本页没有修订" : "没有批注",
        m_followsPage ? "可在“修订”选项卡中添加" : "可在“批注”选项卡中添加",
        document()->grants(KWRight::Annotates));
    if (m_followsPage && count == 0) {
        for (const QString &line : nothing.split(QLatin1Char('\n')))
            (new QTreeWidgetItem(groups.last(), { line }))->setFlags(Qt::NoItemFlags);
    }
    m_tree->setEmptyText(nothing);
    // Not the method clear(), which would also take away the text just set for an empty tree.
    m_tree->clear(); // it may have been filled meanwhile
    m_tree->addTopLevelItems(groups);
    expand(count);
    m_tree->verticalScrollBar()->setValue(m_scrolled); // where the user was reading
}

void AnnotTreeView::showChanges(int page)
{
    if (!isVisible())
        return;
    QHash<kwpw_annot *, stAnnotProp> now;
    for (const stAnnotProp &annot : annots()->listAnnots(page))
        now[annot.handle] = annot;
    for (QTreeWidgetItemIterator item(m_tree); *item; ++item)
        if (now.contains(handleOf(*item)))
            describe(*item, now[handleOf(*item)]);
}

void AnnotTreeView::onItemClicked(QTreeWidgetItem *item)
{
    // The tick already has its new state here. A click on the text sets the same state again and
    // just leads to the place.
    kwpw_annot *handle = handleOf(item);
    if (!handle || !annots())
        return;
    if (!annots()->setAnnotVisable(handle, item->checkState(0) != Qt::Unchecked))
        item->setCheckState(0, Qt::Checked); // masks stay
    const int page = annots()->getAnnotProperty(handle, AnnotProperty::Page).toInt();
    const QRectF rect = annots()->getAnnotProperty(handle, AnnotProperty::Rect).toRectF();
    goToRect(scene(), page, rect, 10);
    scene()->layer<KWDocViewModAnnot>()->selectAnnot(handle);
    scene()->reloadPages(page);
}

void AnnotTreeView::onAnnotPopMenu(const QPoint &place)
{
    QTreeWidgetItem *item = m_tree->itemAt(place);
    kwpw_annot *handle = handleOf(item);
    if (!handle || !document())
        return;
    m_tree->setCurrentItem(item);
    QMenu *menu = newMenu(this);
    menu->addAction(QStringLiteral("删除批注"), this, [this, handle] { onDeleteAnnot(handle); })
        ->setEnabled(document()->grants(KWRight::Annotates));
    menu->popup(m_tree->viewport()->mapToGlobal(place));
}

void AnnotTreeView::onDeleteAnnot(kwpw_annot *handle)
{
    const QPointer<AnnotTreeView> alive(this);
    // What the menu was opened for may have gone since.
    const auto isThere = [&] { return alive && annots() && handleOf(m_tree->currentItem()) == handle; };
    if (!isThere() || !mayAnnotate(scene()) || !isThere())
        return;
    // Read before the deletion, after which the handle must not be used.
    const int page = annots()->getAnnotProperty(handle, AnnotProperty::Page).toInt();
    if (annots()->deleteAnnot(handle))
        scene()->layer<KWDocViewModAnnot>()->clearSelection();
    scene()->reloadPages(page);
}

KWAnnotView::KWAnnotView(IKWDocViewScene *scene, QWidget *parent)
    : AnnotTreeView(QStringLiteral("批注"), scene, parent)
{
}

QVector<int> KWAnnotView::pages()
{
    // Pages count from 1: three pages give 1, 2, 3.
    QVector<int> all(document()->pageCount());
    std::iota(all.begin(), all.end(), 1);
    return all;
}

KWModifyView::KWModifyView(IKWDocViewScene *scene, QWidget *parent)
    : AnnotTreeView(QStringLiteral("修订"), scene, parent)
{
    m_followsPage = m_revisions = true;
    connect(scene, &IKWDocViewScene::currentPageChanged, this, &KWModifyView::refreshSoon);
}

QVector<int> KWModifyView::pages() { return { scene()->currentPage() }; }

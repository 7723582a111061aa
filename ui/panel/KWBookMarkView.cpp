/*
 * Lists the document's bookmarks, jumps to one on a click and lets the user add, rename, move and
 * delete them. Each row holds a guarded pointer to its bookmark, so a row whose bookmark has been
 * deleted simply yields null. Adding and renaming both end in the tree's own editor, whose result
 * reaches onNameEdited(); code that changes rows itself blocks the tree's signals so as not to end
 * up there. Changes first pass mayChange(), which may let events through, and the bookmark is
 * checked again after it.
 */
#include "ui/panel/KWBookMarkView.h"

#include <QMenu>
#include <QPointer>
#include <QTimer>

#include "document/IKWDocBookmark.h"
#include "document/IKWDocBookmarkManager.h"
#include "document/IKWDocument.h"
#include "ui/view/IKWDocViewScene.h"
#include "ui/widgets/KWPushButton.h"
#include "ui/widgets/KWTools.h"
#include "ui/widgets/KWTreeWidget.h"

// Used both to build new names and to recognise earlier ones in freeName().
static const QString untitled = QStringLiteral("无标题");

// Null for no item, for a row without a bookmark and for a bookmark that has been deleted since
// the row was made.
static IKWDocBookmark *bookmarkOf(const QTreeWidgetItem *item)
{
    return item ? item->data(0, Qt::UserRole).value<QPointer<IKWDocBookmark>>().data() : nullptr;
}

KWBookMarkView::KWBookMarkView(IKWDocViewScene *scene, QWidget *parent)
    : KWPanelView(QStringLiteral("书签"), scene, parent)
    , m_tree(new KWTreeWidget(this))
{
    KWPushButton *add = addButton("panel/nav_add.svg", QStringLiteral("添加书签"));
    connect(add, &QPushButton::clicked, this, &KWBookMarkView::onAddBookmark);
    KWPushButton *remove = addButton("panel/nav_delete.svg", QStringLiteral("删除书签"));
    connect(remove, &QPushButton::clicked, this, &KWBookMarkView::onDeleteBookmark);
    m_add = add;
    m_delete = remove;

    m_tree->setHeaderHidden(true);
    m_tree->setRootIsDecorated(false);
    m_tree->setTextElideMode(Qt::ElideRight);
    // Editing starts only through editItem(), so a double click cannot open the editor past the
    // mayChange() check.
    m_tree->setEditTriggers(QAbstractItemView::NoEditTriggers);
    setContent(m_tree);
    connect(m_tree, &QTreeWidget::itemClicked, this, &KWBookMarkView::onBookmarkItemClicked);
    connect(m_tree, &QTreeWidget::itemChanged, this, &KWBookMarkView::onNameEdited);
    connect(m_tree, &QTreeWidget::customContextMenuRequested, this, &KWBookMarkView::onBookmarkPopMenu);
}

IKWDocBookmarkManager *KWBookMarkView::manager() const
{
    return document() ? document()->bookmarkManager() : nullptr;
}

QString KWBookMarkView::currentBookmarkName() const
{
    IKWDocBookmark *bookmark = bookmarkOf(m_tree->currentItem());
    return bookmark ? bookmark->name() : QString();
}

void KWBookMarkView::refreshView()
{
    // Must be read before clear(), which removes the current item. The selection is then found
    // again by name.
    const QString current = currentBookmarkName();
    m_tree->clear();
    m_tree->setEmptyText(emptyText("没有书签", "点击“+”，为当前位置添加书签", isEditable()));
    m_add->setEnabled(isEditable());
    m_delete->setEnabled(isEditable());
    // Removing pages can take bookmarks with it or shift them. The connection is renewed at each
    // refresh because the document may have changed; being unique, it is not doubled.
    if (document())
        connect(document(), &IKWDocument::removePageFinished, this, &KWBookMarkView::refreshView,
            Qt::UniqueConnection);
    for (int i = 0; manager() && i < manager()->bookmarkCount(); ++i) {
        if (IKWDocBookmark *bookmark = manager()->bookmark(i)) {
            QTreeWidgetItem *item = addItem(bookmark);
            if (!current.isEmpty() && bookmark->name() == current)
                m_tree->setCurrentItem(item);
        }
    }
}

QTreeWidgetItem *KWBookMarkView::addItem(IKWDocBookmark *bookmark)
{
    const QSignalBlocker quiet(m_tree); // this is no edit of the user's
    // Creating and filling an item emits itemChanged, which would otherwise run onNameEdited() for
    // each step.
    auto *item = new QTreeWidgetItem(m_tree, { bookmark->name() });
    item->setToolTip(0, bookmark->name());
    item->setIcon(0, QIcon(themeFile(QStringLiteral("panel/bookmark_ico.png"))));
    // editItem() works only on items that carry this flag, even though no edit trigger is set.
    item->setFlags(item->flags() | Qt::ItemIsEditable);
    item->setData(0, Qt::UserRole, QVariant::fromValue(QPointer<IKWDocBookmark>(bookmark)));
    return item;
}

// Takes one more than the highest number in use and does not fill gaps: with 无标题3 and 无标题7 it
// gives 无标题8. A rest that is no number counts as 0, so such a name alone, like an empty list,
// gives 1.
QString KWBookMarkView::freeName() const
{
    int number = 1;
    for (int i = 0; i < m_tree->topLevelItemCount(); ++i) {
        const QString name = m_tree->topLevelItem(i)->text(0);
        if (name.startsWith(untitled))
            number = qMax(number, name.mid(untitled.size()).toInt() + 1);
    }
    return untitled + QString::number(number);
}

void KWBookMarkView::onAddBookmark()
{
    if (!manager() || !mayChange())
        return;
    const Place place = readingPlace();
    IKWDocBookmark *bookmark = manager()->addBookmark(-1, place.page, freeName(), place.point.toPoint());
    if (!bookmark) {
        tell(QStringLiteral("添加书签失败"));
        return;
    }
    QTreeWidgetItem *item = addItem(bookmark);
    m_tree->setCurrentItem(item);
    m_tree->editItem(item); // the user may type a better name at once
}

void KWBookMarkView::onRenameBookmark()
{
    const QPointer<IKWDocBookmark> bookmark = bookmarkOf(m_tree->currentItem());
    // The bookmark must survive the question and still be the current one; otherwise the editor
    // would open on a row the user did not mean.
    if (bookmark && mayChange() && bookmark && bookmark == bookmarkOf(m_tree->currentItem()))
        m_tree->editItem(m_tree->currentItem());
}

void KWBookMarkView::onNameEdited(QTreeWidgetItem *item)
{
    IKWDocBookmark *bookmark = bookmarkOf(item);
    const QString name = item->text(0);
    // itemChanged comes for more than typed names, and an unchanged name needs no rename.
    if (!bookmark || name == bookmark->name())
        return;
    const bool renamed = bookmark->rename(name);
    const QSignalBlocker quiet(m_tree);
    // Shows the name the bookmark really has, so a refused name gives way to the old one. The
    // signals are blocked because setText() would call this slot again.
    item->setText(0, bookmark->name());
    item->setToolTip(0, bookmark->name());
    // An empty name is put back without a word; other refusals bring the message, but only on the
    // next turn of the event loop.
    if (!renamed && !name.isEmpty()) // the editor is still closing
        QTimer::singleShot(0, this, [this] { tell(QStringLiteral("书签名重复，请重新命名")); });
}

void KWBookMarkView::onDeleteBookmark()
{
    const QPointer<IKWDocBookmark> bookmark = bookmarkOf(m_tree->currentItem());
    if (!bookmark || !mayChange() || !bookmark
        || !agreed(QStringLiteral("是否要删除书签 - %1?").arg(bookmark->name())))
        return;
    // The manager deletes by index, and rows keep none, so the bookmark is looked up by its
    // pointer. Doing so after the question means that no change made meanwhile can lead to the
    // wrong one.
    for (int i = 0; bookmark && i < manager()->bookmarkCount(); ++i) {
        if (manager()->bookmark(i) != bookmark)
            continue;
        if (!manager()->deleteBookmark(i))
            tell(QStringLiteral("删除书签失败"));
        break;
    }
    refreshView();
}

void KWBookMarkView::onResetBookmark()
{
    const QPointer<IKWDocBookmark> bookmark = bookmarkOf(m_tree->currentItem());
    if (!bookmark || !mayChange() || !bookmark)
        return;
    const Place place = readingPlace();
    const QPoint point = place.point.toPoint();
    // Only the place moves; name and row stay as they are, so the list needs no refresh.
    const QString result = bookmark->relocate(place.page, point.x(), point.y())
        ? QStringLiteral("书签 %1 重设位置成功!")
        : QStringLiteral("书签 %1 重设位置失败!");
    tell(result.arg(bookmark->name()));
}

void KWBookMarkView::onBookmarkItemClicked(QTreeWidgetItem *item)
{
    IKWDocBookmark *bookmark = bookmarkOf(item);
    if (!bookmark)
        return;
    stActionInfo place;
    // Starts with a jump by name, which stays in force if the destination type is none of those
    // below.
    place.type = BookmarkAction;
    place.name = bookmark->name();
    for (const char *fit : { "XYZ", "Fit", "FitH", "FitV", "FitR" }) {
        if (bookmark->destType().compare(QLatin1String(fit), Qt::CaseInsensitive) != 0)
            continue;
        place.type = PlaceAction; // others may have the same name
        // Stores the spelling of the list, whatever case the bookmark uses: fith becomes FitH. No
        // two entries are equal, so at most one can match.
        place.destType = QLatin1String(fit);
        place.page = bookmark->page();
        // The two points are the top left and bottom right corners of the rectangle.
        place.rect = QRectF(bookmark->position(), bookmark->destCorner());
        place.zoom = bookmark->zoom();
    }
    scene()->performAction(place);
}

void KWBookMarkView::onBookmarkPopMenu(const QPoint &pos)
{
    if (!document())
        return;
    QTreeWidgetItem *item = m_tree->itemAt(pos);
    QMenu *menu = newMenu(this);
    menu->addAction(QStringLiteral("添加书签"), this, &KWBookMarkView::onAddBookmark);
    if (item) {
        // The actions work on the current item, not on the one under the mouse, so a right click
        // must make them the same. They find it again when triggered, which matters because
        // popup() returns at once.
        m_tree->setCurrentItem(item);
        menu->addAction(QStringLiteral("删除书签"), this, &KWBookMarkView::onDeleteBookmark);
        menu->addAction(QStringLiteral("重命名"), this, &KWBookMarkView::onRenameBookmark);
        menu->addAction(QStringLiteral("重设位置"), this, &KWBookMarkView::onResetBookmark);
    }
    // Without the right to edit the menu still opens, with all its entries greyed out.
    for (QAction *action : menu->actions())
        action->setEnabled(isEditable());
    menu->popup(m_tree->viewport()->mapToGlobal(pos));
}

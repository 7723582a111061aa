/*
 * Lists the documents of a package as rows, with a row for each version below a document that has
 * two or more, and opens the activated one through the main window. The choice travels in the file
 * name as a query of docIndex and docVersion: refreshView reads it to find the row to select, and
 * onItemDoubleClicked writes it into the name to open. Both start from packageName, the name
 * without that choice.
 */
#include "ui/panel/KWMultiDocView.h"

#include <QTimer>
#include <QUrlQuery>

#include "base/KWText.h"
#include "document/IKWDocument.h"
#include "ui/frame/IKWChildFrame.h"
#include "ui/frame/IKWMainWindow.h"
#include "ui/view/IKWDocViewScene.h"
#include "ui/widgets/KWTools.h"
#include "ui/widgets/KWTreeWidget.h"

static const QString docIndex = QStringLiteral("docIndex"), docVersion = QStringLiteral("docVersion");
enum Role { Index = Qt::UserRole, Version }; // of what a row opens; a row without them only holds others

KWMultiDocView::KWMultiDocView(IKWDocViewScene *scene, QWidget *parent)
    : KWPanelView(QStringLiteral("多文档"), scene, parent)
    , m_tree(new KWTreeWidget(this))
{
    m_tree->setHeaderHidden(true);
    m_tree->setTextElideMode(Qt::ElideRight);
    m_tree->setExpandsOnDoubleClick(false);
    setContent(m_tree);
    connect(m_tree, &QTreeWidget::itemActivated, this, &KWMultiDocView::onItemDoubleClicked);
}

QString KWMultiDocView::packageName() const
{
    IKWMainWindow *window = scene()->mainWindow();
    const QString name = document()->filePath();
    IKWChildFrame *frame = window ? window->findChildFrame(name) : nullptr;
    return frame ? frame->infoText(PlainFilePath) : name;
}

void KWMultiDocView::refreshView()
{
    m_tree->clear();
    m_tree->setEmptyText(QStringLiteral("没有其他文档"));
    if (!document() || !document()->can(KWDocAbility::SwitchDocuments))
        return;
    const QString name = document()->filePath();
    // A name equal to the package's holds no choice, and a '?' in it is its own. The empty query
    // then reads as document 0 at its default version.
    const QUrlQuery query(
        name == packageName() ? QString() : name.mid(name.lastIndexOf(QLatin1Char('?')) + 1));
    const int shown = query.queryItemValue(docIndex).toInt();
    const int version = query.hasQueryItem(docVersion) ? query.queryItemValue(docVersion).toInt()
                                                       : document()->defaultVersion(shown);
    const int count = document()->documentCount();
    for (int i = 0; i < count; ++i) {
        // A lone document with fewer than two versions gets no row, as there is nothing to switch
        // to.
        const QStringList versions = document()->versionList(i);
        if (count > 1 || versions.size() > 1)
            addDocument(i, versions, i == shown, version);
    }
    m_tree->expandAll();
}

void KWMultiDocView::addDocument(int index, const QStringList &versions, bool isShown, int shownVersion)
{
    const QString title = document()->getDocProperty(QStringLiteral("Title"), index).toString();
    const QString text = QStringLiteral("文档%1").arg(index + 1);
    auto *item = new QTreeWidgetItem(m_tree, { title.isEmpty() ? text : text + '(' + title + ')' });
    item->setToolTip(0, item->text(0));
    const auto offer = [=](QTreeWidgetItem *row, int version) {
        row->setData(0, Index, index);
        row->setData(0, Version, version);
        if (isShown && (versions.size() < 2 || version == shownVersion))
            m_tree->setCurrentItem(row);
    };
    // The row itself opens the document here. Without versions it carries -1, which
    // onItemDoubleClicked leaves out of the name.
    if (versions.size() < 2) {
        offer(item, versions.isEmpty() ? -1 : versions.first().toInt());
        return;
    }
    for (const QString &version : versions)
        offer(new QTreeWidgetItem(item, { QStringLiteral("版本:%1").arg(version) }), version.toInt());
}

void KWMultiDocView::onItemDoubleClicked(QTreeWidgetItem *item)
{
    if (!document() || !item->data(0, Index).isValid())
        return;
    const int index = item->data(0, Index).toInt(), version = item->data(0, Version).toInt();
    QUrlQuery query;
    // Document 0 at its default version is opened by the bare package name. Document 2 at version
    // 1 gives docIndex=2&docVersion=1.
    if (index != 0 || (version >= 0 && version != document()->defaultVersion(0)))
        query.addQueryItem(docIndex, QString::number(index));
    if (!query.isEmpty() && version >= 0)
        query.addQueryItem(docVersion, QString::number(version));
    // Waits until this slot has returned, since refreshView deletes the rows, this item among
    // them, and the tree is still emitting its signal.
    QTimer::singleShot(0, this, &KWMultiDocView::refreshView); // marks what this window shows again
    const QString name = packageName();
    // A web address that has a query already is continued with '&'; other names start one with
    // '?'.
    const bool goesOn = isWebUrl(name) && name.contains(QLatin1Char('?'));
    scene()->mainWindow()->openFiles(
        { query.isEmpty() ? name : name + QLatin1Char(goesOn ? '&' : '?') + query.toString() });
}

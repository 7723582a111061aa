#include "programs/yPlatformTools/yMarkStartChildFrame.h"

#include <QDragEnterEvent>
#include <QFileInfo>
#include <QHeaderView>
#include <QLabel>
#include <QMimeData>
#include <QProcess>
#include <QPushButton>
#include <QStackedLayout>
#include <QToolButton>
#include <QTreeWidget>
#include <QVBoxLayout>

#include "base/KWPaths.h"
#include "programs/yPlatformTools/MessageBox.h"
#include "programs/yPlatformTools/PageParts.h"
#include "ui/widgets/KWTools.h"

enum Column { Name, Time, Remove, ColumnCount };

yMarkStartChildFrame::yMarkStartChildFrame(const QString &label, const QString &name, QWidget *parent)
    : ChildFrame(label, name, parent)
    , m_documents(getUserDataPath() + QStringLiteral("/cfgs/yPlatform.hist"))
    , m_list(new QTreeWidget)
    , m_views(new QStackedLayout(this))
{
    setAcceptDrops(true);
    m_views->addWidget(newFirstView());
    m_views->addWidget(newListView());
    showDocuments();
}

QWidget *yMarkStartChildFrame::newFirstView()
{
    auto *open = new QToolButton;
    open->setObjectName(QStringLiteral("FirstOpenButton1"));
    open->setText(QStringLiteral("打开文档"));
    open->setIcon(QIcon(themeFile(QStringLiteral("programs/open.svg"))));
    open->setIconSize(QSize(dpiScaled(56), dpiScaled(56)));
    open->setToolButtonStyle(Qt::ToolButtonTextUnderIcon);
    open->setCursor(Qt::PointingHandCursor);
    connect(open, &QToolButton::clicked, this, &yMarkStartChildFrame::chooseDocument);
    auto *view = new QWidget;
    auto *rows = new QVBoxLayout(view);
    rows->setSpacing(dpiScaled(10));
    rows->addStretch(1);
    rows->addWidget(open, 0, Qt::AlignCenter);
    rows->addWidget(new QLabel(QStringLiteral("添加本地文档进行签章")), 0, Qt::AlignCenter);
    rows->addStretch(1);
    return view;
}

QWidget *yMarkStartChildFrame::newListView()
{
    auto *sign = new QPushButton(QStringLiteral("快速签章"));
    sign->setObjectName(QStringLiteral("dlgOK"));
    auto *clear = newLink(QStringLiteral("清空列表"));
    connect(sign, &QPushButton::clicked, this, &yMarkStartChildFrame::chooseDocument);
    connect(clear, &QPushButton::clicked, this, [this] {
        m_documents.clear();
        showDocuments();
    });

    m_list->setColumnCount(ColumnCount);
    m_list->setHeaderHidden(true);
    m_list->setRootIsDecorated(false);
    m_list->setIndentation(0);
    m_list->setIconSize(QSize(dpiScaled(32), dpiScaled(32)));
    m_list->setTextElideMode(Qt::ElideMiddle);
    m_list->header()->setStretchLastSection(false);
    m_list->header()->setSectionResizeMode(Name, QHeaderView::Stretch);
    m_list->setColumnWidth(Time, dpiScaled(150));
    m_list->setColumnWidth(Remove, dpiScaled(36));
    connect(m_list, &QTreeWidget::itemActivated, this,
        [this](const QTreeWidgetItem *item) { openAgain(item->toolTip(Name)); });

    auto *view = new QWidget;
    auto *rows = new QVBoxLayout(view);
    auto *caption = new QHBoxLayout;
    caption->addWidget(newHeading(QStringLiteral("最近打开文档")), 1);
    caption->addWidget(clear);
    rows->setContentsMargins(dpiScaled(20), dpiScaled(10), dpiScaled(20), dpiScaled(10));
    rows->setSpacing(dpiScaled(12));
    rows->addWidget(sign, 0, Qt::AlignLeft);
    rows->addLayout(caption);
    rows->addWidget(m_list, 1);
    return view;
}

void yMarkStartChildFrame::showDocuments()
{
    m_list->clear();
    for (const RecentDocument &document : m_documents.entries())
        addRow(document);
    m_views->setCurrentIndex(m_documents.entries().isEmpty() ? 0 : 1);
}

void yMarkStartChildFrame::addRow(const RecentDocument &document)
{
    const QFileInfo file(document.path);
    auto *item = new QTreeWidgetItem(m_list, { file.fileName(), document.time });
    item->setIcon(Name, QIcon(suffixPicture(file.suffix())));
    item->setToolTip(Name, document.path);
    item->setSizeHint(Name, QSize(0, dpiScaled(44)));
    auto *remove = new QToolButton;
    remove->setObjectName(QStringLiteral("plstFileDel"));
    remove->setIcon(QIcon(themeFile(QStringLiteral("panel/nav_delete.svg"))));
    remove->setToolTip(QStringLiteral("从列表中移除"));
    remove->setAutoRaise(true);
    remove->setCursor(Qt::PointingHandCursor);
    connect(
        remove, &QToolButton::clicked, this,
        [this, path = document.path] {
            m_documents.remove(path);
            showDocuments();
        },
        Qt::QueuedConnection); // the button goes with its row
    m_list->setItemWidget(item, Remove, remove);
}

void yMarkStartChildFrame::chooseDocument()
{
    const QString path = getOpenFileName(
        this, QStringLiteral("打开待签名文档"), QString(), QStringLiteral("Files(*.pdf *.ofd)"));
    if (!path.isEmpty())
        openDocumentToSign(path);
}

void yMarkStartChildFrame::openAgain(const QString &path)
{
    if (QFileInfo(path).isFile())
        openDocumentToSign(path);
    else
        MessageBox::ShowErrorBox(this, QStringLiteral("提示"), QStringLiteral("打开失败，文件不存在"));
}

void yMarkStartChildFrame::openDocumentToSign(const QString &path)
{
    const QString reader = getProgramPath(QStringLiteral("QuorelReader"));
    if (reader.isEmpty() || !QProcess::startDetached(reader, { QFileInfo(path).absoluteFilePath() })) {
        MessageBox::ShowErrorBox(this, QStringLiteral("提示"), QStringLiteral("阅读器没有安装或无法启动。"));
        return;
    }
    m_documents.add(path);
    showDocuments();
}

void yMarkStartChildFrame::dragEnterEvent(QDragEnterEvent *event)
{
    if (event->mimeData()->hasUrls())
        event->acceptProposedAction();
}

void yMarkStartChildFrame::dropEvent(QDropEvent *event)
{
    const QString path = event->mimeData()->urls().value(0).toLocalFile();
    if (!path.isEmpty())
        openAgain(path);
}

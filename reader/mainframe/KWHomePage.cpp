#include "reader/mainframe/KWHomePage.h"

#include <QHBoxLayout>
#include <QLabel>
#include <QListWidget>
#include <QPushButton>
#include <QShortcut>
#include <QVBoxLayout>

#include "base/IKWConfigManager.h"
#include "base/IKWGlobalManager.h"
#include "base/IKWRecentFileManager.h"
#include "base/IKWSetting.h"
#include "document/DocumentRecords.h"
#include "reader/mainframe/RecentFileDelegate.h"
#include "ui/frame/IKWAbstractFrame.h"
#include "ui/frame/IKWFramesManager.h"
#include "ui/frame/IKWMainWindow.h"
#include "ui/jobs/NewDocument.h"
#include "ui/widgets/KWTools.h"
#include "ui/widgets/TextColours.h"

static QLabel *newLabel(const QString &text, int pixels, const QColor &color, int weight = QFont::Normal)
{
    auto *label = new QLabel(text);
    label->setFont(themeFont(pixels, weight));
    QPalette palette = label->palette();
    palette.setColor(QPalette::WindowText, color);
    label->setPalette(palette);
    return label;
}

static void fill(QWidget *widget, const QColor &color)
{
    QPalette palette = widget->palette();
    palette.setColor(QPalette::Window, color);
    widget->setPalette(palette);
    widget->setAutoFillBackground(true);
}

KWHomePage::KWHomePage(IKWMainWindow *window)
    : KWChildFrame(window, false)
{
    auto *page = new QWidget;
    setCentralWidget(page);
    if (window->isEmbedded()) {
        IKWSetting *setting = window->setting();
        const QString name = QStringLiteral("PageBG");
        fill(page, QColor(setting->value(name).toString()));
        connect(setting, &IKWSetting::valueChanged, page, [page, setting, name](const QString &changed) {
            if (changed == name)
                fill(page, QColor(setting->value(name).toString()));
        });
        return;
    }
    auto *next = new QShortcut(QKeySequence(QStringLiteral("Ctrl+Tab")), this, nullptr, nullptr,
        Qt::WidgetWithChildrenShortcut); // document windows have their own
    connect(next, &QShortcut::activated, this, [this] { mainWindow()->nextTab(); });
    auto *row = new QHBoxLayout(page);
    row->setContentsMargins(0, 0, 0, 0);
    row->setSpacing(0);
    row->addWidget(buildColumn());
    row->addWidget(buildRecentFiles(), 1);
    refreshRecentFiles();
    IKWRecentFileManager *recent = window->globalManager()->recentFileManager();
    connect(recent, &IKWRecentFileManager::recentFileAdd, this, &KWHomePage::refreshRecentFiles);
    connect(recent, &IKWRecentFileManager::recentFileRemove, this, &KWHomePage::refreshRecentFiles);
}

QWidget *KWHomePage::buildColumn()
{
    auto *column = new QWidget;
    column->setFixedWidth(dpiScaled(220));
    fill(column, QColor(0xF5, 0xF6, 0xF8));
    m_entries = new QVBoxLayout(column);
    m_entries->setContentsMargins(dpiScaled(20), dpiScaled(28), dpiScaled(20), dpiScaled(20));
    m_entries->setSpacing(dpiScaled(8));

    const QString name = mainWindow()->globalManager()->configManager()->value(
        QStringLiteral("Product"), QStringLiteral("Name"), QStringLiteral("岫云办公套件"));
    auto *product = new QHBoxLayout;
    auto *picture = new QLabel;
    picture->setPixmap(
        svgPixmap(themeFile(QStringLiteral("home/product.svg")), dpiScaled(28), dpiScaled(28)));
    product->addWidget(picture);
    product->addSpacing(dpiScaled(4));
    product->addWidget(newLabel(name, 16, QColor(0x33, 0x33, 0x33), QFont::DemiBold), 1);
    m_entries->addLayout(product);
    m_entries->addSpacing(dpiScaled(20));
    m_entries->addStretch(1);

    QPushButton *open = addEntry(QStringLiteral("打开文档"), QString());
    open->setObjectName(QStringLiteral("first"));
    open->setShortcut(QKeySequence::Open); // document windows have their own
    connect(open, &QPushButton::clicked, this, [this] { mainWindow()->openFiles({ QString() }); });
    connect(addEntry(QStringLiteral("打开网络文档"), QStringLiteral("appmenu/popup_open_network.svg")),
        &QPushButton::clicked, this, [this] { mainWindow()->invoke(QStringLiteral("openCloud")); });
    connect(addEntry(QStringLiteral("新建文档"), QStringLiteral("appmenu/popup_new_blankfile.svg")),
        &QPushButton::clicked, this, [this] { newBlankDocument(mainWindow(), OfdDocument); });
    connect(addEntry(QStringLiteral("设置"), QStringLiteral("appmenu/setting.svg")), &QPushButton::clicked,
        this, [this] { mainWindow()->invoke(QStringLiteral("showAppSet")); });
    connect(addEntry(QStringLiteral("用户手册"), QStringLiteral("appmenu/popup_help_manual.svg")),
        &QPushButton::clicked, this, [this] { mainWindow()->invoke(QStringLiteral("Help")); });
    return column;
}

QPushButton *KWHomePage::addEntry(const QString &text, const QString &icon)
{
    auto *entry = new QPushButton(text);
    entry->setFixedSize(dpiScaled(180), dpiScaled(40));
    entry->setFont(themeFont(14));
    entry->setCursor(Qt::PointingHandCursor);
    if (!icon.isEmpty()) {
        const int side = dpiScaled(16);
        entry->setIcon(svgPixmap(themeFile(icon), side, side));
        entry->setIconSize({ side, side });
        entry->setText(QLatin1Char(' ') + text); // the style leaves too little room behind the picture
    }
    entry->setStyleSheet(QStringLiteral(
        "QPushButton { color: #333333; background: transparent; border: 1px solid transparent; "
        "border-radius: %1px;"
        " text-align: left; padding-left: %2px; }"
        "QPushButton:hover { background: #E4EAF4; } QPushButton:pressed { background: #D3E3FD; }"
        "QPushButton:focus { border-color: #9DBEF6; }"
        "QPushButton#first { color: #FFFFFF; background: #568FFF; text-align: center; padding-left: 0; }"
        "QPushButton#first:hover { background: #6E9FFF; } QPushButton#first:pressed { background: #3F79EC; }")
                             .arg(dpiScaled(4))
                             .arg(dpiScaled(12)));
    m_entries->insertWidget(m_entries->count() - 1, entry); // the last item is the free room below
    return entry;
}

QWidget *KWHomePage::buildRecentFiles()
{
    auto *area = new QWidget;
    fill(area, Qt::white);
    auto *column = new QVBoxLayout(area);
    column->setContentsMargins(dpiScaled(28), dpiScaled(28), dpiScaled(16), dpiScaled(12));
    column->setSpacing(dpiScaled(12));
    QLabel *title = newLabel(QStringLiteral("最近使用"), 16, QColor(0x33, 0x33, 0x33), QFont::DemiBold);
    title->setContentsMargins(dpiScaled(12), 0, 0, 0);
    column->addWidget(title);

    m_recent = new QListWidget;
    m_recent->setFrameShape(QFrame::NoFrame);
    m_recent->setMouseTracking(true);
    m_recent->setSelectionMode(QAbstractItemView::NoSelection);
    m_recent->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    m_recent->setVerticalScrollMode(QAbstractItemView::ScrollPerPixel);
    loadStyleSheet(m_recent, QStringLiteral("qss/qscrollbar_common.qss"));
    auto *delegate = new RecentFileDelegate(m_recent);
    delegate->onOpen = [this](const QString &path) {
        QMetaObject::invokeMethod(
            this, [this, path] { mainWindow()->openFiles({ path }); }, Qt::QueuedConnection);
    };
    delegate->onRemove = [this](const QString &path) {
        const auto remove = [this, path] {
            mainWindow()->globalManager()->recentFileManager()->removeRecentFile(path);
        };
        QMetaObject::invokeMethod(this, remove, Qt::QueuedConnection);
    };
    m_recent->setItemDelegate(delegate);
    auto *enter = new QShortcut(QKeySequence(Qt::Key_Return), m_recent, nullptr, nullptr, Qt::WidgetShortcut);
    connect(enter, &QShortcut::activated, this, [this] {
        if (QListWidgetItem *item = m_recent->currentItem())
            mainWindow()->openFiles({ item->data(RecentFileDelegate::Path).toString() });
    });
    column->addWidget(m_recent, 1);

    m_noRecent = newLabel(
        QStringLiteral("最近打开的文档会显示在这里，也可以把文件拖到窗口中打开"), 14, QColor(quietText));
    m_noRecent->setAlignment(Qt::AlignCenter);
    column->addWidget(m_noRecent, 1);
    return area;
}

void KWHomePage::refreshRecentFiles()
{
    const QList<stRecentFile> files = mainWindow()->globalManager()->recentFileManager()->recentFiles();
    m_recent->clear();
    const QStringList names = recentNames(files);
    for (int i = 0; i < files.size(); ++i) {
        const stRecentFile &file = files[i];
        auto *item = new QListWidgetItem(names[i], m_recent);
        item->setData(RecentFileDelegate::Path, file.path.isEmpty() ? file.name : file.path);
        item->setData(RecentFileDelegate::Suffix, file.suffix.toLower());
        item->setData(RecentFileDelegate::Time, file.time.left(16)); // without seconds
    }
    m_recent->setVisible(!files.isEmpty());
    m_noRecent->setVisible(files.isEmpty());
}

void KWHomePage::addHomeEntry(const QString &text, const QString &icon, IKWAbstractFrame *frame)
{
    if (m_entries)
        connect(addEntry(text, icon), &QPushButton::clicked, frame, &IKWAbstractFrame::funcBtnClicked);
}

void KWHomePage::loadFramePlugins()
{
    IKWFramesManager *manager = mainWindow()->framesManager();
    manager->loadFrames(mainWindow());
    for (const stFrameInfo &info : manager->frames(mainWindow()))
        info.frame->initFrame();
}

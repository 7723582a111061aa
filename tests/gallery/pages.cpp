/*
 * Builds the sample windows of the gallery, filled with fixed texts and values so that they look
 * the same on each run. Every page has a function that makes its widget, sets it up and returns it
 * without showing it. galleryPages() pairs these functions with names, and nothing is built before
 * the caller runs one of them. The functions share no state, so a page can be made alone and in
 * any order. What has to wait for the window to be shown is left to a timer.
 */
#include "tests/gallery/pages.h"

#include <cmath>

#include <QApplication>
#include <QCheckBox>
#include <QComboBox>
#include <QDateEdit>
#include <QFormLayout>
#include <QGroupBox>
#include <QHeaderView>
#include <QLabel>
#include <QLineEdit>
#include <QMainWindow>
#include <QMouseEvent>
#include <QPushButton>
#include <QRadioButton>
#include <QSlider>
#include <QSpinBox>
#include <QTabWidget>
#include <QTableWidget>
#include <QTextEdit>
#include <QTimer>
#include <QVBoxLayout>

#include "ui/ribbon/KWMenuItem.h"
#include "ui/ribbon/KWRibbonBar.h"
#include "ui/ribbon/KWRibbonControl.h"
#include "ui/ribbon/KWRibbonGeneratorUI.h"
#include "ui/widgets/KWBusyMark.h"
#include "ui/widgets/KWButton.h"
#include "ui/widgets/KWDrawPicCtrl.h"
#include "ui/widgets/KWInfoLabel.h"
#include "ui/widgets/KWListView.h"
#include "ui/widgets/KWListWidget.h"
#include "ui/widgets/KWMessageBox.h"
#include "ui/widgets/KWNavigationBar.h"
#include "ui/widgets/KWPanelToolBar.h"
#include "ui/widgets/KWProgressDialog.h"
#include "ui/widgets/KWPushButton.h"
#include "ui/widgets/KWScrollCentralArea.h"
#include "ui/widgets/KWTinyTabWidget.h"
#include "ui/widgets/KWTitleBar.h"
#include "ui/widgets/KWTitleBarTabItem.h"
#include "ui/widgets/KWTools.h"
#include "ui/widgets/KWTreeWidget.h"
#include "ui/widgets/QYMarkLabel.h"

namespace {

// Four tabs in different states: one that cannot be closed, one modified and current, one with an
// added flag and one plain.
QWidget *titleBar()
{
    // Without the system's frame the bar below is the only title bar to be seen.
    auto *window = new QWidget(nullptr, Qt::FramelessWindowHint);
    window->resize(dpiScaled(1000), dpiScaled(120));
    auto *bar = new KWTitleBar(window);
    auto *box = new QVBoxLayout(window);
    box->setContentsMargins(0, 0, 0, 0);
    box->addWidget(bar);
    // The stretch takes the height that is left, which keeps the bar at the top of the window.
    box->addStretch();
    KWNavigationBar *tabs = bar->navigationBar();
    tabs->addItem(window, "首页", "首页")->setClosable(false);
    KWTitleBarTabItem *contract = tabs->addItem(
        bar, "采购合同（2024年第三季度）终稿.ofd", "/home/u/采购合同.ofd");
    contract->setModified(true);
    tabs->addItem(nullptr, "通知.pdf", "")->addFlags(2);
    tabs->addItem(nullptr, "扫描件.png", "");
    tabs->setCurrentItem(contract);
    return window;
}

// A short dialog with one input widget of each common kind, in rows with a label.
QWidget *form()
{
    auto *dialog = new KWDialog;
    dialog->setWindowTitle("新建空白文档");
    auto *content = new QWidget;
    auto *rows = new QFormLayout(content);
    auto *kind = new QComboBox;
    kind->addItems({ "OFD 文档", "PDF 文档" });
    rows->addRow("文档类型：", kind);
    rows->addRow("名称：", new QLineEdit("未命名"));
    auto *pages = new QSpinBox;
    // A spin box goes from 0 to 99 unless told otherwise, so a larger sample value would be cut to
    // 99.
    pages->setValue(3);
    rows->addRow("页数：", pages);
    auto *check = new QCheckBox("嵌入字体");
    check->setChecked(true);
    rows->addRow("", check);
    // Both radio buttons get the same parent from the layout and so exclude each other: checking
    // this one leaves the next one off.
    auto *radio = new QRadioButton("横向");
    radio->setChecked(true);
    rows->addRow("", radio);
    rows->addRow("", new QRadioButton("纵向"));
    auto *buttons = new QWidget;
    auto *row = new QHBoxLayout(buttons);
    row->addStretch();
    auto *cancel = new QPushButton("取消");
    cancel->setObjectName("dlgClose");
    auto *ok = new QPushButton("确定");
    ok->setObjectName("dlgOK");
    // The place in the row comes from the order of these calls, not from the order in which the
    // buttons were made.
    row->addWidget(ok);
    row->addWidget(cancel);
    rows->addRow(buttons);
    dialog->setContentWidget(content);
    dialog->resize(dpiScaled(420), dpiScaled(340));
    return dialog;
}

// What longer dialogs are made of.
QWidget *table()
{
    auto *dialog = new KWDialog;
    dialog->setWindowTitle("格式转换");
    dialog->setTitleFontSize(16);
    auto *content = new QWidget;
    auto *column = new QVBoxLayout(content);
    auto *files = new QTableWidget(3, 4);
    files->setHorizontalHeaderLabels({ "文件", "页数", "输出范围", "状态" });
    for (int row = 0; row < 3; ++row) {
        files->setItem(row, 0, new QTableWidgetItem("采购合同.ofd"));
        files->setItem(row, 1, new QTableWidgetItem("12"));
        auto *check = new QTableWidgetItem("全部");
        // Only row 0 is unchecked, rows 1 and 2 are checked, so both states show in one column.
        check->setCheckState(row ? Qt::Checked : Qt::Unchecked);
        files->setItem(row, 2, check);
    }
    // The middle row is selected, with a row in its normal look above and below it.
    files->selectRow(1);
    files->verticalHeader()->hide();
    // The first column takes the width that the other three leave over.
    files->horizontalHeader()->setSectionResizeMode(0, QHeaderView::Stretch);
    column->addWidget(files);
    auto *group = new QGroupBox("选项");
    auto *row = new QHBoxLayout(group);
    auto *slider = new QSlider(Qt::Horizontal);
    slider->setValue(40);
    row->addWidget(slider);
    row->addWidget(new QDateEdit(QDate(2024, 6, 14)));
    auto *pages = new QDoubleSpinBox;
    pages->setSuffix(" 毫米");
    row->addWidget(pages);
    column->addWidget(group);
    auto *tabs = new QTabWidget;
    tabs->addTab(new QTextEdit("备注"), "说明");
    tabs->addTab(new QWidget, "高级");
    column->addWidget(tabs);
    auto *buttons = new QHBoxLayout;
    buttons->addStretch();
    // The text depends only on dlgOK, so dlgClose and other both read as cancel. The last one is
    // disabled, to show that look beside the enabled ones.
    for (const char *name : { "dlgOK", "dlgClose", "other" }) {
        auto *button = new QPushButton(QString(name) == "dlgOK" ? "开始转换" : "取消");
        button->setObjectName(name);
        button->setEnabled(QString(name) != "other");
        buttons->addWidget(button);
    }
    column->addLayout(buttons);
    dialog->setContentWidget(content);
    dialog->resize(dpiScaled(640), dpiScaled(560));
    return dialog;
}

// The pages with a message differ only in these arguments, the title is the same for all. With a
// null parent the box is a window of its own.
QWidget *message(int buttons, int icon, const QString &text, bool remember = false)
{
    return new KWMessageBox(nullptr, "提示", text, buttons, icon, {}, remember);
}

// One bar for each tab of a definition, under each other.
QWidget *ribbon(const QString &file, const QStringList &tabFiles = {})
{
    auto *window = new QWidget;
    auto *column = new QVBoxLayout(window);
    // The number of tabs is known only after a bar is loaded. Starting at 1 lets the loop run
    // once, and that round sets the real number: with 3 tabs it goes on for i = 1 and 2 and leaves
    // three bars.
    int tabs = 1;
    for (int i = 0; i < tabs; ++i) {
        // A bar has one current tab at a time, so each tab shown needs a bar, and a generator, of
        // its own.
        auto *generator = new KWRibbonGeneratorUI(window);
        generator->loadRibbon(":/resources/ribbon/" + file);
        // This has to come before the tabs are counted, or the appended ones would get no bar.
        for (const QString &tab : tabFiles)
            generator->appendTab(":/resources/ribbon/" + tab);
        KWRibbonBar *bar = generator->ribbonBar();
        tabs = bar->tabCount();
        // Tabs are chosen by object name, so the index is turned into a name first.
        bar->setCurrentTab(bar->tabAt(i)->objectName());
        column->addWidget(bar);
    }
    // Here tabs holds the final number: 3 bars make the window 3 * 140 = 420 high before scaling.
    window->resize(dpiScaled(1280), tabs * dpiScaled(140));
    return window;
}

// A document window as narrow as it gets, with a notice over it.
QWidget *narrow()
{
    auto *window = new QMainWindow;
    auto *generator = new KWRibbonGeneratorUI(window);
    generator->loadRibbon(":/resources/ribbon/ribbon_ofd_all.xml");
    window->addToolBar(generator->ribbonBar());
    generator->ribbonBar()->setCurrentTab("ribbon_tab_annot");
    const auto controls = generator->ribbonBar()->findChildren<KWRibbonControl *>();
    // The index picks one of three states in turn: 0 sets checked to true, 1 sets enabled to
    // false, 2 sets enabled to true, and 3 begins again.
    for (int i = 0; i < controls.size(); ++i) // every state
        controls[i]->setControlProperty(i % 3 ? "enabled" : "checked", i % 3 != 1);
    // Items whose name has a length divisible by 3 are disabled: 9 letters give 0, which is false,
    // 10 give 1. The mix looks random but is the same on each run.
    for (QWidget *item : generator->ribbonBar()->applicationMenu()->findChildren<KWMenuItem *>())
        item->setEnabled(item->objectName().size() % 3);
    window->setCentralWidget(new QWidget);
    window->resize(dpiScaled(800), dpiScaled(400));
    // The timer fires only when the event loop runs, and by then main has shown the window the
    // notice lies over. With the window as context, the call is dropped if the window is gone.
    QTimer::singleShot(0, window, [window] { showStatusTip("已复制文件路径", window); });
    return window;
}

// Only the menu is returned and shown. The widget made here serves as the parent of the generator
// and stays hidden.
QWidget *applicationMenu()
{
    auto *owner = new QWidget;
    auto *generator = new KWRibbonGeneratorUI(owner);
    generator->loadRibbon(":/resources/ribbon/ribbon_ofd_all.xml");
    return generator->ribbonBar()->applicationMenu();
}

QWidget *buttons()
{
    auto *window = new QWidget;
    // A rule without a selector holds for the child widgets too, so they all start from a white
    // background.
    window->setStyleSheet("background: white");
    auto *column = new QVBoxLayout(window);
    auto *first = new QHBoxLayout;
    auto *plain = new KWButton("普通");
    auto *blue = new KWButton("确定");
    blue->setBackgroundColor("#568FFF");
    auto *disabled = new KWButton("不可用");
    disabled->setEnabled(false);
    auto *checked = new KWButton;
    checked->setStateIcon("panel/outline.svg", 20, 20, 0);
    checked->setHighlightEnabled(true);
    checked->setChecked(true);
    auto *add = new KWPushButton;
    add->setThemeSize(12, 12);
    add->setThemePadding(4, 4, 4, 4);
    add->setThemeBackground("#f5f5f5");
    add->setThemeHoverBackground("#c8c8c8");
    // KWButton above takes the name of its icon, while this class gets a finished QIcon, so the
    // path must go through themeFile() here.
    add->setIcon(QIcon(themeFile("panel/nav_add.svg")));
    // The list names its type because the pointers are of two classes, and bare braces could not
    // settle on one.
    for (QWidget *widget : QList<QWidget *>{ plain, blue, disabled, checked, add })
        first->addWidget(widget);
    first->addStretch();
    column->addLayout(first);

    auto *bar = new KWPanelToolBar;
    // Each name is also the name of an icon file: outline becomes panel/outline.svg.
    for (const char *name : { "outline", "thumbnail", "bookmark", "customtag", "annot", "maplayer",
             "signature", "multiDoc", "modify", "attached" }) {
        auto *button = new KWButton;
        button->setButtonSize(32, 32);
        button->setHighlightEnabled(true);
        button->setStateIcon(QString("panel/%1.svg").arg(name), 20, 20, 0);
        bar->addButton(button);
    }
    // Set after the loop, when the button exists: index 1 is thumbnail, the second name in the
    // list.
    bar->setCurrentIndex(1);
    auto *row = new QHBoxLayout;
    row->addWidget(bar);
    auto *marked = new QYMarkLabel;
    marked->setText("带水印的标签");
    marked->setAlignment(Qt::AlignCenter);
    marked->setLabelText("张三 2024-06-14");
    marked->setMinimumSize(dpiScaled(360), dpiScaled(200));
    auto *right = new QVBoxLayout;
    right->addWidget(new KWInfoLabel("签章信息"));
    right->addWidget(marked);
    // These are file names as well, so the spelling must match the icon: waring loads waring.svg.
    for (const char *name : { "effective", "waring", "invalid", "notverified" }) {
        auto *label = new QLabel;
        label->setPixmap(svgPixmap(themeFile(QString(name) + ".svg"), dpiScaled(16), dpiScaled(16)));
        right->addWidget(label);
    }
    row->addLayout(right);
    column->addLayout(row);
    return window;
}

QWidget *trees()
{
    auto *window = new QWidget;
    auto *row = new QHBoxLayout(window);
    auto *tree = new KWTreeWidget;
    tree->setHeaderHidden(true);
    for (int page = 1; page <= 3; ++page) {
        // Giving the tree as parent already adds the item at the top level, and giving top adds
        // the children under it, so no further call is needed.
        auto *top = new QTreeWidgetItem(tree, { QString("第 %1 页").arg(page) });
        for (const char *text : { "张三", "李四" }) {
            auto *child = new QTreeWidgetItem(top, { text });
            child->setCheckState(0, Qt::Checked);
        }
        top->setExpanded(page == 1);
    }
    // The second name under page 1, the one branch that is expanded, so the selection can be seen.
    tree->setCurrentItem(tree->topLevelItem(0)->child(1));
    row->addWidget(tree);

    auto *list = new KWListWidget;
    for (int page = 0; page < 3; ++page) {
        // The list as parent appends the item, so page is also its row in the calls below.
        auto *item = new QListWidgetItem(QString::number(page + 1), list);
        item->setSizeHint(QSize(dpiScaled(160), dpiScaled(195)));
        list->setThumbSize(page, QSize(119, 169));
        // Only the first item has a frame. It ends at 10 + 90 = 100 and 20 + 60 = 80, within the
        // thumb of 119 by 169.
        if (page == 0)
            item->setData(KWListWidget::FrameRole, QRect(10, 20, 90, 60));
    }
    list->setCurrentRow(1);
    row->addWidget(list);

    auto *view = new KWListView;
    // The two outer nodes carry collapse 0 and 1, one sample for each value.
    view->readDataString(
        "<root><layout><Node label=\"宋体\" collapse=\"0\"><Node label=\"编码：Identity-H\"/>"
        "<Node label=\"状态：已加载\"/></Node><Node label=\"楷体\" collapse=\"1\"><Node label=\"x\"/>"
        "</Node></layout></root>");
    row->addWidget(view);
    window->resize(dpiScaled(760), dpiScaled(460));
    return window;
}

QWidget *tabs()
{
    auto *window = new QWidget;
    auto *row = new QHBoxLayout(window);
    // The same three tabs are built for both positions, but only position 2 gets icons, position 0
    // an empty pixmap.
    for (int position : { 0, 2 }) {
        auto *tabs = new KWTinyTabWidget(nullptr, position);
        for (const char *name : { "docprop", "safe", "font" }) {
            auto *area = new KWScrollCentralArea;
            auto *label = new QLabel("页面");
            // Higher than the window, which is 260 before scaling, so that the area has something
            // to scroll.
            label->setMinimumHeight(dpiScaled(600));
            area->setWidget(label);
            const QPixmap icon = svgPixmap(themeFile(QString("dialog/docprop/%1.svg").arg(name)), 16, 16);
            tabs->addTab(area, position ? icon : QPixmap(), QString(name) == "font" ? "字体" : "文档信息");
        }
        row->addWidget(tabs);
    }
    window->resize(dpiScaled(760), dpiScaled(260));
    return window;
}

QWidget *busy()
{
    auto *window = new QLabel("正在处理的窗口");
    window->resize(dpiScaled(420), dpiScaled(260));
    auto *mark = new KWBusyMark("正在导出中，请耐心等待", window);
    // The mark is in no layout and takes the window's rectangle as it is now, so the resize must
    // come before this.
    mark->setGeometry(window->rect());
    return window;
}

QWidget *progress()
{
    auto *dialog = new KWProgressDialog(nullptr);
    dialog->setTotal(12);
    dialog->setProgress(5);
    return dialog;
}

// A pad with a written stroke.
QWidget *pad()
{
    auto *pad = new KWDrawPicCtrl;
    pad->resize(dpiScaled(360), dpiScaled(180));
    // The events go straight to the pad and are handled before sendEvent() returns, so the pad
    // need not be visible. sendEvent() does not take the event over, which is why it can live on
    // the stack.
    const auto send = [pad](QEvent::Type type, QPointF at, Qt::MouseButtons buttons) {
        QMouseEvent event(type, at, Qt::LeftButton, buttons, Qt::NoModifier);
        QApplication::sendEvent(pad, &event);
    };
    for (int stroke = 0; stroke < 3; ++stroke) {
        // A point on a wave that flattens to the right. Stroke 0 runs from x = 40 to 40 + 60 * 1.4
        // = 124, and stroke 1 starts at 130, so they do not touch. The height of the wave falls
        // from 50 to 50 * (1 - 60 / 80) = 12.5.
        const auto at = [stroke](int i) {
            return QPointF(40 + stroke * 90 + i * 1.4, 90 + 50 * std::sin(i / 9.0 + stroke) * (1 - i / 80.0));
        };
        // A stroke is one press, 59 moves with the button held and a release at point 60, when no
        // button is down any more.
        send(QEvent::MouseButtonPress, at(0), Qt::LeftButton);
        for (int i = 1; i < 60; ++i)
            send(QEvent::MouseMove, at(i), Qt::LeftButton);
        send(QEvent::MouseButtonRelease, at(60), Qt::NoButton);
    }
    return pad;
}

} // namespace

// Windows open in this order. A name picks a page on the command line and also names its picture,
// so two pages must not share one. Functions that take arguments are wrapped in a lambda.
QList<GalleryPage> galleryPages()
{
    return {
        { "titlebar", titleBar },
        { "dialog", form },
        { "table", table },
        { "ribbon-ofd",
            [] {
                return ribbon("ribbon_ofd.xml", { "ribbon_txtedit.xml", "ribbon_imageedit.xml" });
            } },
        { "ribbon-ofd-all", [] { return ribbon("ribbon_ofd_all.xml"); } },
        { "ribbon-pdf", [] { return ribbon("ribbon_pdf.xml"); } },
        { "ribbon-img", [] { return ribbon("ribbon_img.xml"); } },
        { "narrow", narrow },
        { "menu", applicationMenu },
        { "buttons", buttons },
        { "trees", trees },
        { "tabs", tabs },
        { "busy", busy },
        { "progress", progress },
        { "pad", pad },
        { "message-ok", [] { return message(0x400, 1, "文档已保存。"); } },
        { "message-yesno",
            [] {
                return message(
                    0x414000, 4, "文档“采购合同（2024年第三季度）终稿.ofd”已修改，是否保存？", true);
            } },
        { "message-error", [] { return message(0x480000, 3, "文件下载失败"); } },
        { "message-warning", [] { return message(0x14000, 2, "是否清除所有水印"); } },
    };
}

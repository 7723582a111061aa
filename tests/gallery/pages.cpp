#include "tests/gallery/pages.h"

#include <QCheckBox>
#include <QComboBox>
#include <QDialogButtonBox>
#include <QFormLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QRadioButton>
#include <QSpinBox>
#include <QVBoxLayout>

#include "ui/ribbon/KWRibbonBar.h"
#include "ui/ribbon/KWRibbonGeneratorUI.h"
#include "ui/widgets/KWMessageBox.h"
#include "ui/widgets/KWNavigationBar.h"
#include "ui/widgets/KWTitleBar.h"
#include "ui/widgets/KWTitleBarTabItem.h"
#include "ui/widgets/KWTools.h"

namespace {

QWidget *titleBar()
{
    auto *window = new QWidget(nullptr, Qt::FramelessWindowHint);
    window->resize(dpiScaled(1000), dpiScaled(120));
    auto *bar = new KWTitleBar(window);
    auto *box = new QVBoxLayout(window);
    box->setContentsMargins(0, 0, 0, 0);
    box->addWidget(bar);
    box->addStretch();
    KWNavigationBar *tabs = bar->navigationBar();
    tabs->addItem(window, "首页", "首页")->setClosable(false);
    KWTitleBarTabItem *contract
        = tabs->addItem(bar, "采购合同（2024年第三季度）终稿.ofd", "/home/u/采购合同.ofd");
    contract->setModified(true);
    tabs->addItem(nullptr, "通知.pdf", "")->addFlags(2);
    tabs->addItem(nullptr, "扫描件.png", "");
    tabs->setCurrentItem(contract);
    return window;
}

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
    pages->setValue(3);
    rows->addRow("页数：", pages);
    auto *check = new QCheckBox("嵌入字体");
    check->setChecked(true);
    rows->addRow("", check);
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
    row->addWidget(ok);
    row->addWidget(cancel);
    rows->addRow(buttons);
    dialog->setContentWidget(content);
    dialog->resize(dpiScaled(420), dpiScaled(340));
    return dialog;
}

QWidget *message(int buttons, int icon, const QString &text, bool remember = false)
{
    return new KWMessageBox(nullptr, "提示", text, buttons, icon, {}, remember);
}

// One bar for each tab of a definition, under each other.
QWidget *ribbon(const QString &file, const QStringList &tabFiles = {})
{
    auto *window = new QWidget;
    auto *column = new QVBoxLayout(window);
    int tabs = 1;
    for (int i = 0; i < tabs; ++i) {
        auto *generator = new KWRibbonGeneratorUI(window);
        generator->loadRibbon(":/resources/ribbon/" + file);
        for (const QString &tab : tabFiles)
            generator->appendTab(":/resources/ribbon/" + tab);
        KWRibbonBar *bar = generator->ribbonBar();
        tabs = bar->tabCount();
        bar->setCurrentTab(bar->tabAt(i)->objectName());
        column->addWidget(bar);
    }
    window->resize(dpiScaled(1280), tabs * dpiScaled(140));
    return window;
}

QWidget *applicationMenu()
{
    auto *owner = new QWidget;
    auto *generator = new KWRibbonGeneratorUI(owner);
    generator->loadRibbon(":/resources/ribbon/ribbon_ofd_all.xml");
    return generator->ribbonBar()->applicationMenu();
}

} // namespace

QList<GalleryPage> galleryPages()
{
    return {
        { "titlebar", titleBar },
        { "dialog", form },
        { "ribbon-ofd",
            [] {
                return ribbon("ribbon_ofd.xml", { "ribbon_txtedit.xml", "ribbon_imageedit.xml" });
            } },
        { "ribbon-ofd-all", [] { return ribbon("ribbon_ofd_all.xml"); } },
        { "ribbon-pdf", [] { return ribbon("ribbon_pdf.xml"); } },
        { "ribbon-img", [] { return ribbon("ribbon_img.xml"); } },
        { "menu", applicationMenu },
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

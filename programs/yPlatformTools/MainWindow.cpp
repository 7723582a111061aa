#include "programs/yPlatformTools/MainWindow.h"

#include <QButtonGroup>
#include <QDir>
#include <QKeyEvent>
#include <QPushButton>
#include <QVBoxLayout>

#include "programs/yPlatformTools/ChildFrameExt.h"
#include "programs/yPlatformTools/Pages.h"
#include "ui/widgets/KWTools.h"

MainWindow::MainWindow()
    : m_area(new QWidget)
    , m_bar(new QVBoxLayout)
    , m_buttons(new QButtonGroup(this))
{
    setWindowFlag(Qt::WindowStaysOnTopHint, false);
    setWindowTitle(QStringLiteral("签章管理中心"));
    setTitleFontSize(16);
    setTitleFontWeight(QFont::Bold);
    setFixedSize(dpiScaled(820), dpiScaled(510));
    addStyleSheet(this, QStringLiteral("programs/tools.qss"));
    connect(m_buttons, &QButtonGroup::idClicked, this, &MainWindow::activate);

    auto *bar = new QFrame;
    bar->setObjectName(QStringLiteral("leftNavAream"));
    bar->setFixedWidth(dpiScaled(150));
    bar->setLayout(m_bar);
    m_bar->setContentsMargins(0, dpiScaled(10), 0, 0);
    m_bar->setSpacing(dpiScaled(4));
    m_bar->addStretch(1);
    m_area->setFixedSize(dpiScaled(640), dpiScaled(440));
    auto *content = new QWidget;
    auto *columns = new QHBoxLayout(content);
    columns->setContentsMargins(0, 0, 0, 0);
    columns->setSpacing(dpiScaled(10));
    columns->addWidget(bar);
    columns->addWidget(m_area);
    setContentWidget(content);

    for (const ToolPage &page : chosenPages())
        addPage(page.make(QString::fromUtf8(page.label), QString::fromLatin1(page.name), m_area));
    showPage(firstPage());
    if (m_pages.size() == 1)
        m_buttons->button(0)->setEnabled(false);
}

void MainWindow::addPage(ChildFrame *page)
{
    auto *button = new QPushButton(page->GetLabel());
    button->setCheckable(true);
    button->setAutoDefault(false);
    button->setCursor(Qt::PointingHandCursor);
    for (QPushButton *inPage : page->findChildren<QPushButton *>())
        inPage->setAutoDefault(false); // the Enter key belongs to the page
    m_buttons->addButton(button, m_pages.size());
    m_bar->insertWidget(m_pages.size(), button);
    m_pages.append(page);
    page->Active(false);
}

void MainWindow::LoadExtPages(const QString &folder)
{
    for (const QFileInfo &file : QDir(folder).entryInfoList({ QStringLiteral("*.so") }, QDir::Files)) {
        auto *page = new ChildFrameExt(m_area);
        if (page->Load(file.filePath()))
            addPage(page);
        else
            delete page;
    }
}

void MainWindow::showPage(const QString &name)
{
    int index = 0;
    for (int i = 0; i < m_pages.size(); ++i) {
        if (m_pages[i]->GetName() == name)
            index = i;
    }
    if (QAbstractButton *button = m_buttons->button(index)) {
        button->setChecked(true);
        button->setFocus();
        activate(index);
    }
}

void MainWindow::activate(int index)
{
    for (int i = 0; i < m_pages.size(); ++i) {
        if (i != index)
            m_pages[i]->Active(false);
    }
    m_pages[index]->Active(true);
}

// This is no dialog that Escape leaves.
void MainWindow::keyPressEvent(QKeyEvent *event) { event->ignore(); }

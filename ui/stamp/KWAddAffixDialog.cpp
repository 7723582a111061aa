#include "ui/stamp/KWAddAffixDialog.h"

#include <QPushButton>
#include <QVBoxLayout>

#include "ui/stamp/AffixPage.h"
#include "ui/stamp/StampShelf.h"
#include "ui/widgets/DialogButtons.h"
#include "ui/widgets/KWMessageBox.h"
#include "ui/widgets/KWTinyTabWidget.h"
#include "ui/widgets/KWTools.h"

KWAddAffixDialog::KWAddAffixDialog(QWidget *parent)
    : KWDialog(parent)
    , m_tabs(new KWTinyTabWidget)
{
    setWindowTitle(QStringLiteral("创建署名章"));
    m_tabs->setTabSpacing(dpiScaled(18));
    const auto addPage = [this](AffixPage *page, const QString &name) {
        m_pages.append(page);
        m_tabs->addTab(page, name);
    };
    addPage(new AffixTextPage, QStringLiteral("输入签名"));
    addPage(new AffixPicturePage, QStringLiteral("导入签名"));
    addPage(new AffixDrawingPage, QStringLiteral("绘制签名"));
    auto *content = new QWidget;
    QVBoxLayout *column = newStampColumn(content);
    column->addWidget(m_tabs, 1);
    column->addLayout(newDialogButtons(this, true));
    setContentWidget(content);
    findChild<QPushButton *>(QStringLiteral("dlgOK"))->setText(QStringLiteral("添加"));
    setFixedSize(dpiScaled(730), dpiScaled(630));
    m_pages.first()->setFocus(); // who types at once writes his name
}

AffixEntry KWAddAffixDialog::currentAffix() const { return m_pages[m_tabs->currentIndex()]->entry(); }

void KWAddAffixDialog::accept()
{
    const QString objection = m_pages[m_tabs->currentIndex()]->objection();
    if (objection.isEmpty())
        KWDialog::accept();
    else
        KWMessageBox::tell(this, objection);
}

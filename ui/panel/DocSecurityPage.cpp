#include "ui/panel/DocSecurityPage.h"

#include <QComboBox>
#include <QDate>
#include <QFormLayout>
#include <QLabel>
#include <QPointer>

#include "ui/frame/IKWFixedChildFrame.h"
#include "ui/frame/IKWMainWindow.h"
#include "ui/panel/KWDocPropDecrypt.h"
#include "ui/panel/KWDocPropEncrypt.h"
#include "ui/widgets/KWInfoLabel.h"
#include "ui/widgets/KWNavigationBar.h"
#include "ui/widgets/KWPushButton.h"
#include "ui/widgets/KWTitleBar.h"
#include "ui/widgets/KWTitleBarTabItem.h"
#include "ui/widgets/KWTools.h"

using Rights = QVector<QPair<const char *, const char *>>; // what they are called, and their properties

static const Rights rightsOfPackages = {
    { "签章操作：", "PermsSignature" },
    { "水印操作：", "PermsWatermark" },
    { "打印操作：", "PermsPrint" },
    { "导出操作：", "PermsExport" },
    { "批注操作：", "PermsAnnot" },
    { "文档信息：", "PermsEdit" },
    { "元 数 据：", "PermsEdit" },
    { "公文元数据：", "PermsEdit" },
};
static const Rights rightsOfPdf = {
    { "打印操作：", "PermsPrint" },
    { "修改文档：", "PermsEdit" },
    { "内容复制：", "PermsExport" },
    { "批注操作：", "PermsAnnot" },
    { "表单操作：", "PermsSignature" },
    { "页面提取：", "PermsExport" },
    { "文档组合：", "PermsAssemble" },
    { "签章操作：", "PermsSignature" },
};

static QLabel *newTitle(const QString &text)
{
    auto *title = new QLabel(text);
    title->setFont(themeFont(14, QFont::DemiBold));
    title->setMinimumHeight(dpiScaled(32));
    return title;
}

DocSecurityPage::DocSecurityPage(IKWFixedChildFrame *frame)
    : DocPropPage(frame)
{
    auto *content = new QWidget;
    auto *column = new QVBoxLayout(content);
    column->setContentsMargins(dpiScaled(25), dpiScaled(12), dpiScaled(25), dpiScaled(12));
    const bool isPackage = document() && isOfdKind(document()->docType());
    if (isPackage) {
        m_kind = new QComboBox;
        m_kind->addItems({ QStringLiteral("无安全设置"), QStringLiteral("口令安全设置") });
        connect(m_kind, QOverload<int>::of(&QComboBox::activated), this,
            &DocSecurityPage::slotEncryptTypeChanged);
        m_change = new KWPushButton;
        m_change->setText(QStringLiteral("更改设置"));
        m_change->setAutoDefault(false);
        m_change->setThemeBorderWidth(1);
        m_change->setThemeBorderRadius(2);
        m_change->setThemeSize(90, 26);
        m_change->setThemeDisabledBackground(QColor(0xE3, 0xE3, 0xE3));
        connect(m_change, &QPushButton::clicked, this, &DocSecurityPage::slotEncryClicked);
        auto *row = new QHBoxLayout;
        row->setContentsMargins(dpiScaled(14), 0, 0, dpiScaled(16));
        row->setSpacing(dpiScaled(10));
        row->addWidget(new KWInfoLabel(QStringLiteral("安全方式：")));
        row->addWidget(m_kind);
        row->addWidget(m_change);
        row->addStretch();
        column->addWidget(newTitle(QStringLiteral("文档安全性")));
        column->addLayout(row);
    }
    auto *form = new QFormLayout;
    form->setContentsMargins(dpiScaled(14), 0, 0, 0);
    form->setHorizontalSpacing(dpiScaled(20));
    const auto add = [form](const char *caption) {
        auto *value = new QLabel;
        value->setMinimumHeight(dpiScaled(24));
        form->addRow(new KWInfoLabel(QString::fromUtf8(caption)), value);
        return value;
    };
    for (const auto &right : isPackage ? rightsOfPackages : rightsOfPdf)
        m_rights.append({ QLatin1String(right.second), add(right.first) });
    if (isPackage)
        m_period = add("有 效 期：");
    column->addWidget(newTitle(QStringLiteral("文档限制小结")));
    column->addLayout(form);
    column->addStretch();
    setWidget(content);
}

bool DocSecurityPage::hasPassword() const { return document()->checkDocPassword(QString()) != 2; }

void DocSecurityPage::load()
{
    for (const auto &right : qAsConst(m_rights))
        right.second->setText(document()->getDocProperty(right.first).toBool() ? QStringLiteral("允许")
                                                                               : QStringLiteral("不允许"));
    if (!m_kind)
        return;
    const auto date = [this](const char *key) {
        return document()->getDocProperty(QLatin1String(key)).toDate();
    };
    const QDate end = date("PermsValidPriodEnd");
    m_period->setText(end.isValid() ? date("PermsValidPriodStart").toString(Qt::ISODate)
                + QStringLiteral(" 到 ") + end.toString(Qt::ISODate)
                                    : QStringLiteral("永久有效"));
    m_kind->setCurrentIndex(hasPassword());
    m_change->setEnabled(hasPassword());
}

bool DocSecurityPage::mayChangeRights()
{
    const QPointer<DocSecurityPage> alive(this);
    if (hasPassword() && !document()->getDocProperty(QStringLiteral("docPremsDecrypt")).toBool()) {
        KWDocPropDecrypt dialog(this, document());
        if (dialog.exec() != QDialog::Accepted || !alive || !document())
            return false;
        load();
    }
    return mayWrite();
}

void DocSecurityPage::slotEncryClicked()
{
    const QPointer<DocSecurityPage> alive(this);
    if (document() && mayChangeRights()) {
        KWDocPropEncrypt dialog(this, document());
        dialog.exec();
    }
    if (!alive || !document())
        return;
    showLock();
    load();
}

void DocSecurityPage::slotEncryptTypeChanged(int index)
{
    const QPointer<DocSecurityPage> alive(this);
    if (!document() || bool(index) == hasPassword())
        return;
    if (index == 1)
        return slotEncryClicked();
    if (mayChangeRights())
        KWDocPropEncrypt::removeProtection(this, document());
    if (!alive || !document())
        return;
    showLock();
    load();
}

void DocSecurityPage::showLock()
{
    const int lock = 1;
    KWTitleBarTabItem *tab = frame()->mainWindow()->titleBar()->navigationBar()->findItem(frame());
    if (!tab)
        return;
    if (hasPassword())
        tab->addFlags(lock);
    else
        tab->removeFlags(lock);
}

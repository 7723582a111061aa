/*
 * Builds a page from what the document allows at construction time: a control row for changing the
 * protection, a row for entering a password, or neither, followed by a summary of rights. load()
 * then fills in the widgets that were built, so their null pointers tell later code which form the
 * page took. The slots first make sure that the rights may be changed, then run the encryption
 * dialog or remove the protection, and at the end bring the tab's lock and the page back in line
 * with the document. Each dialog can outlive the page or the document, so both are checked again
 * afterwards.
 */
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

using Rights = QVector<QPair<const char *, KWRight>>;

// One row per entry, in this order. Several captions may share one right: the last three all show
// the answer for Edits, so they always agree.
static const Rights rightsThatAreSet = {
    { "签章操作：", KWRight::Signs },
    { "水印操作：", KWRight::Marks },
    { "打印操作：", KWRight::Prints },
    { "导出操作：", KWRight::Exports },
    { "批注操作：", KWRight::Annotates },
    { "文档信息：", KWRight::Edits },
    { "元 数 据：", KWRight::Edits },
    { "公文元数据：", KWRight::Edits },
};
static const Rights rightsThatAreShown = {
    { "打印操作：", KWRight::Prints },
    { "修改文档：", KWRight::Edits },
    { "内容复制：", KWRight::Exports },
    { "批注操作：", KWRight::Annotates },
    { "表单操作：", KWRight::Signs },
    { "页面提取：", KWRight::Exports },
    { "文档组合：", KWRight::Assembles },
    { "签章操作：", KWRight::Signs },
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
    // Decided once, here. It selects the table of rights and whether m_kind and m_period exist; a
    // page already built does not change its form.
    const bool setsRights = document() && document()->can(KWDocAbility::SetRights);
    // Leaves the button in m_change as well as returning it, so that load() can enable it. The two
    // callers stand in exclusive branches, so at most one button is made.
    const auto newChange = [this](const QString &text) {
        m_change = new KWPushButton;
        m_change->setObjectName(QStringLiteral("changeRights"));
        m_change->setText(text);
        m_change->setAutoDefault(false);
        m_change->setThemeBorderWidth(1);
        m_change->setThemeBorderRadius(2);
        m_change->setThemeSize(90, 26);
        m_change->setThemeDisabledBackground(QColor(0xE3, 0xE3, 0xE3));
        return m_change;
    };
    const auto newRow = [column](const std::initializer_list<QWidget *> &widgets) {
        auto *row = new QHBoxLayout;
        row->setContentsMargins(dpiScaled(14), 0, 0, dpiScaled(16));
        row->setSpacing(dpiScaled(10));
        for (QWidget *widget : widgets)
            row->addWidget(widget);
        row->addStretch();
        column->addWidget(newTitle(QStringLiteral("文档安全性")));
        column->addLayout(row);
    };
    if (setsRights) {
        m_kind = new QComboBox;
        m_kind->addItems({ QStringLiteral("无安全设置"), QStringLiteral("口令安全设置") });
        connect(m_kind, QOverload<int>::of(&QComboBox::activated), this,
            &DocSecurityPage::slotEncryptTypeChanged);
        connect(newChange(QStringLiteral("更改设置")), &QPushButton::clicked, this,
            &DocSecurityPage::slotEncryClicked);
        newRow({ new KWInfoLabel(QStringLiteral("安全方式：")), m_kind, m_change });
    } else if (document() && hasPassword()) { // its owner may do everything
        connect(
            newChange(QStringLiteral("输入口令")), &QPushButton::clicked, this, &DocSecurityPage::openRights);
        newRow({ new KWInfoLabel(QStringLiteral("限制由所有者口令解除：")), m_change });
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
    for (const auto &right : setsRights ? rightsThatAreSet : rightsThatAreShown)
        m_rights.append({ right.second, add(right.first) });
    if (setsRights)
        m_period = add("有 效 期：");
    column->addWidget(newTitle(QStringLiteral("文档限制小结")));
    column->addLayout(form);
    column->addStretch();
    setWidget(content);
}

// Tries the empty password and takes every answer but 2 to mean that a password is set. It uses
// document() unchecked, so callers test for null first.
bool DocSecurityPage::hasPassword() const { return document()->checkDocPassword(QString()) != 2; }

void DocSecurityPage::load()
{
    for (const auto &right : qAsConst(m_rights))
        right.second->setText(document()->grants(right.first, KWRightAsked::Alone)
                ? QStringLiteral("允许")
                : QStringLiteral("不允许"));
    if (m_change)
        m_change->setEnabled(hasPassword());
    // m_kind and m_period are made under the same condition, so this one test covers both.
    if (!m_kind)
        return;
    const auto [start, end] = document()->validPeriod();
    // Only the end date decides: without a valid one the period reads as permanent, whatever the
    // start says.
    m_period->setText(end.isValid()
            ? start.toString(Qt::ISODate) + QStringLiteral(" 到 ") + end.toString(Qt::ISODate)
            : QStringLiteral("永久有效"));
    // The bool serves as the index: false picks entry 0, no protection, and true picks entry 1,
    // password. Setting it from code does not emit activated(), so the slot is not called back.
    m_kind->setCurrentIndex(hasPassword());
}

bool DocSecurityPage::openRights()
{
    // exec() runs its own event loop, in which the page can be deleted. Then not even document()
    // may be called, so alive is tested before it.
    const QPointer<DocSecurityPage> alive(this);
    KWDocPropDecrypt dialog(this, document());
    if (dialog.exec() != QDialog::Accepted || !alive || !document())
        return false;
    load();
    return true;
}

// Asks for the password only if one is set and the document does not yet report itself as
// decrypted. A cancelled password dialog ends the matter before mayWrite() is asked.
bool DocSecurityPage::mayChangeRights()
{
    const bool closed = hasPassword()
        && !document()->getDocProperty(QStringLiteral("docPremsDecrypt")).toBool();
    return (!closed || openRights()) && mayWrite(KWRight::None); // the password governs rights, no right does
}

void DocSecurityPage::slotEncryClicked()
{
    const QPointer<DocSecurityPage> alive(this);
    if (document() && mayChangeRights()) {
        KWDocPropEncrypt dialog(this, document());
        dialog.exec();
    }
    // A refusal or a cancelled dialog comes through here too. Reloading then puts the kind box
    // back to what the document really has.
    if (!alive || !document())
        return;
    showLock();
    load();
}

void DocSecurityPage::slotEncryptTypeChanged(int index)
{
    const QPointer<DocSecurityPage> alive(this);
    // activated() also fires when the user picks the entry that was already chosen; there is
    // nothing to do then. Index 0 with no password, or 1 with one, stops here.
    if (!document() || bool(index) == hasPassword())
        return;
    if (index == 1)
        return slotEncryClicked();
    if (mayChangeRights())
        KWDocPropEncrypt::removeProtection(this, document());
    if (!alive || !document())
        return;
    // Reached after a refusal as well, so that the box does not go on showing "no protection" for
    // a document that kept its password.
    showLock();
    load();
}

// Sets or clears the flag on the tab of this page's window, according to the password. The window
// may have no tab in the bar, in which case nothing is marked.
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

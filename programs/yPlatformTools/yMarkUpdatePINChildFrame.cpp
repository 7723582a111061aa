#include "programs/yPlatformTools/yMarkUpdatePINChildFrame.h"

#include <QButtonGroup>
#include <QGridLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QTimer>
#include <QToolButton>

#include "base/PinCache.h"
#include "programs/yPlatformTools/MessageBox.h"
#include "programs/yPlatformTools/PageParts.h"
#include "programs/yPlatformTools/PlatformClient.h"
#include "ui/widgets/DialogButtons.h"
#include "ui/widgets/KWLongWork.h"
#include "ui/widgets/KWTools.h"

static const QString title = QStringLiteral("提示信息");

static QLineEdit *newEdit(const char *name, QLineEdit::EchoMode echo)
{
    auto *edit = new QLineEdit;
    edit->setObjectName(QString::fromLatin1(name));
    edit->setEchoMode(echo);
    return edit;
}

yMarkUpdatePINChildFrame::yMarkUpdatePINChildFrame(const QString &label, const QString &name, QWidget *parent)
    : ChildFrame(label, name, parent)
    , m_models(new QButtonGroup(this))
    , m_accountLabel(new QLabel)
    , m_tips(newErrorLine())
    , m_account(newEdit("LineEditAccount", QLineEdit::Normal))
    , m_current(newEdit("LineEditCurrentPIN", QLineEdit::Password))
    , m_new(newEdit("LineEditNewPIN", QLineEdit::Password))
    , m_confirmation(newEdit("LineEditConfirmPIN", QLineEdit::Password))
    , m_refresh(newRefreshButton(QStringLiteral("读取UKey")))
{
    auto *columns = new QHBoxLayout(this);
    columns->setContentsMargins(dpiScaled(20), dpiScaled(10), dpiScaled(16), dpiScaled(10));
    columns->setSpacing(dpiScaled(20));
    columns->addWidget(newModels());
    columns->addWidget(newColumnLine());
    columns->addWidget(newForm(), 1);
    showModel();
}

QWidget *yMarkUpdatePINChildFrame::newModels()
{
    auto *models = new QWidget;
    auto *rows = new QVBoxLayout(models);
    rows->setContentsMargins(0, 0, 0, 0);
    rows->setSpacing(dpiScaled(14));
    rows->addWidget(newHeading(QStringLiteral("修改密码")));
    for (const auto &model :
        { std::make_pair(Key, "修改UKey密码"), std::make_pair(Account, "修改账户密码") }) {
        auto *button = new QPushButton(QString::fromUtf8(model.second));
        button->setObjectName(QStringLiteral("UpdatePINChoseButton"));
        button->setCheckable(true);
        button->setFixedWidth(dpiScaled(143));
        m_models->addButton(button, model.first);
        rows->addWidget(button);
    }
    rows->addStretch(1);
    m_models->button(Key)->setChecked(true);
    connect(m_models, &QButtonGroup::idClicked, this, &yMarkUpdatePINChildFrame::showModel);
    return models;
}

QWidget *yMarkUpdatePINChildFrame::newForm()
{
    auto *confirm = new QPushButton(QStringLiteral("确认修改"));
    confirm->setObjectName(QStringLiteral("dlgOK"));
    connect(confirm, &QPushButton::clicked, this, &yMarkUpdatePINChildFrame::change);
    connect(m_refresh, &QToolButton::clicked, this, &yMarkUpdatePINChildFrame::refresh);
    for (QLineEdit *edit : { m_account, m_current, m_new, m_confirmation }) {
        connect(edit, &QLineEdit::returnPressed, this, &yMarkUpdatePINChildFrame::change);
        connect(edit, &QLineEdit::textEdited, m_tips, &QLabel::clear);
    }

    auto *form = new QWidget;
    auto *grid = new QGridLayout(form);
    grid->setContentsMargins(0, 0, 0, 0);
    grid->setHorizontalSpacing(dpiScaled(10));
    grid->setVerticalSpacing(dpiScaled(16));
    grid->setColumnMinimumWidth(0, dpiScaled(80)); // the fields stay where they are for keys and accounts
    grid->setColumnMinimumWidth(2, dpiScaled(24));
    const struct {
        QLabel *label;
        QLineEdit *edit;
    } rows[] = {
        { m_accountLabel, m_account },
        { new QLabel(QStringLiteral("当前密码：")), m_current },
        { new QLabel(QStringLiteral("新密码：")), m_new },
        { new QLabel(QStringLiteral("确认密码：")), m_confirmation },
    };
    int row = 0;
    for (const auto &each : rows) {
        grid->addWidget(each.label, row, 0, Qt::AlignRight | Qt::AlignVCenter);
        grid->addWidget(each.edit, row++, 1);
    }
    grid->addWidget(m_refresh, 0, 2);
    grid->addWidget(m_tips, row++, 1, 1, 2);
    grid->addWidget(confirm, row++, 1, Qt::AlignLeft);
    grid->setRowStretch(row, 1);
    return form;
}

bool yMarkUpdatePINChildFrame::isFor(Model model) const { return m_models->checkedId() == model; }

bool yMarkUpdatePINChildFrame::Active(bool on)
{
    if (on)
        QTimer::singleShot(100, this, &yMarkUpdatePINChildFrame::readKey); // the page shows first
    return ChildFrame::Active(on);
}

void yMarkUpdatePINChildFrame::showModel()
{
    m_accountLabel->setText(isFor(Key) ? QStringLiteral("UKey账号：") : QStringLiteral("账号："));
    m_refresh->setVisible(isFor(Key));
    for (QLineEdit *edit : { m_account, m_current, m_new, m_confirmation })
        edit->clear();
    m_tips->clear();
    readKey();
}

void yMarkUpdatePINChildFrame::readKey()
{
    PlatformRecords keys;
    if (isFor(Key) && GetSubjectList(&keys) == 0 && !keys.isEmpty())
        m_account->setText(keys.first().value(QStringLiteral("subjectId")));
}

void yMarkUpdatePINChildFrame::refresh()
{
    PlatformRecords keys;
    const int code = GetSubjectList(&keys);
    if (!keys.isEmpty()) {
        m_account->setText(keys.first().value(QStringLiteral("subjectId")));
        MessageBox::ShowSuccessBox(this, title, QStringLiteral("读取成功"));
        return;
    }
    const QString reason = code == 0 ? QString() : QStringLiteral(",原因：") + GetErrorString(code);
    MessageBox::ShowErrorBox(this, title, QStringLiteral("未找到UKey") + reason);
}

bool yMarkUpdatePINChildFrame::check()
{
    const int shortest = 6;
    const struct {
        bool isWrong;
        const char *tip;
        QLineEdit *edit;
    } checks[] = {
        { m_account->text().trimmed().isEmpty(), "账户不能为空，请重新输入。", m_account },
        { m_current->text().isEmpty(), "当前密码不能为空，请重新输入。", m_current },
        { m_new->text().isEmpty(), "新密码不能为空，请重新输入。", m_new },
        { m_new->text().size() < shortest, "密码长度应大于6位(含6位),请重新输入。", m_new },
        { m_confirmation->text().isEmpty(), "确认密码不能为空，请重新输入。", m_confirmation },
        { m_confirmation->text() != m_new->text(), "新密码与确认密码不一致，请重新输入。", m_new },
    };
    m_tips->clear();
    for (const auto &check : checks) {
        if (check.isWrong) {
            m_tips->setText(QString::fromUtf8(check.tip));
            check.edit->setFocus();
            return false;
        }
    }
    return true;
}

void yMarkUpdatePINChildFrame::change()
{
    if (!check())
        return;
    const QString id = m_account->text().trimmed(), current = m_current->text(), wanted = m_new->text();
    const int model = m_models->checkedId();
    int code = 0;
    doLongWork(this, QStringLiteral("正在修改密码……"), [&] { code = UpdatePin(id, current, wanted, model); });
    if (code != 0) {
        MessageBox::ShowErrorBox(this, title, QStringLiteral("密码修改失败,原因：") + GetErrorString(code));
        m_current->clear();
        m_current->setFocus();
        return;
    }
    changeRememberedPin(id, current, wanted, model - 1);
    MessageBox::ShowSuccessBox(this, title, QStringLiteral("密码修改成功。"));
}

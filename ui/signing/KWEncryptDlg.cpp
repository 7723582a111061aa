/*
 * Collects which pages to protect and by what, a password or this computer, and leaves the work to
 * the caller, who reads encryptMode(), pageRange() and passwordOrMachineCode() afterwards.
 * showPresent() first sets the fields to the protection the document has now. OK closes the dialog
 * only when objection() finds nothing wrong, while the button for removal goes past these checks.
 */
#include "ui/signing/KWEncryptDlg.h"

#include <QButtonGroup>
#include <QFormLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QRadioButton>

#include "document/IKWDocEncryptManager.h"
#include "document/IKWDocument.h"
#include "ui/signing/KWComputerInfo.h"
#include "ui/widgets/DialogButtons.h"
#include "ui/widgets/KWTools.h"

// KWDecryptDlg passes the same name to openEncryptDoc(), so change both together.
static const QString user = QStringLiteral("admin");

// Pages 1, 2, 3 and 5 as "1-3,5".
static QString asRange(const QStringList &pages)
{
    QStringList parts;
    for (int i = 0, first = 0; i < pages.size(); ++i) {
        // Waits for the end of a run. For 1, 2, 3 and 5 the first two are skipped, the 3 writes
        // "1-3" and moves first to the 5, which then stands alone. The pages must be in ascending
        // order to be joined; an empty list gives an empty text.
        if (i + 1 < pages.size() && pages[i + 1].toInt() == pages[i].toInt() + 1)
            continue;
        parts << (first == i ? pages[i] : pages[first] + QLatin1Char('-') + pages[i]);
        first = i + 1;
    }
    return parts.join(QLatin1Char(','));
}

KWEncryptDlg::KWEncryptDlg(QWidget *parent, IKWDocument *document)
    : KWDialog(parent)
    , m_document(document)
    , m_whole(new QRadioButton(QStringLiteral("文档")))
    , m_pages(new QRadioButton(QStringLiteral("页面范围")))
    , m_byPassword(new QRadioButton(QStringLiteral("口令")))
    , m_byMachine(new QRadioButton(QStringLiteral("只能在本机打开")))
    , m_range(new QLineEdit)
    , m_password(new QLineEdit)
    , m_again(new QLineEdit)
    , m_errorTips(newErrorLine())
{
    setWindowTitle(QStringLiteral("文档加密"));
    m_range->setPlaceholderText(QStringLiteral("如：1,3,5-8"));
    for (QLineEdit *edit : { m_password, m_again }) {
        edit->setEchoMode(QLineEdit::Password);
        connect(m_byPassword, &QRadioButton::toggled, edit, &QWidget::setEnabled);
    }
    m_password->setObjectName(QStringLiteral("passwordEdit"));
    m_again->setObjectName(QStringLiteral("repasswordEdit"));
    m_password->setPlaceholderText(QStringLiteral("请输入口令"));
    m_again->setPlaceholderText(QStringLiteral("请再次输入"));
    const QString machine = KWComputerInfo::instance()->rawMachineId();
    // A computer without an id cannot be told from others, so nothing can be bound to it.
    m_byMachine->setEnabled(!machine.isEmpty());
    openFieldBy(m_pages, m_range);

    auto *content = new QWidget;
    const auto heading = [](const char *text) {
        auto *label = new QLabel(QString::fromUtf8(text));
        label->setFont(themeFont(14, QFont::Bold));
        return label;
    };
    // Radio buttons with the same parent exclude each other. Without a group for each question,
    // choosing a password would take away the choice of pages.
    const auto group = [content](const std::initializer_list<QRadioButton *> &buttons) {
        auto *together = new QButtonGroup(content);
        for (QRadioButton *button : buttons)
            together->addButton(button);
    };
    group({ m_whole, m_pages });
    group({ m_byPassword, m_byMachine });
    auto *grid = new QGridLayout(content);
    grid->setContentsMargins(dpiScaled(24), dpiScaled(6), dpiScaled(24), dpiScaled(12));
    grid->setHorizontalSpacing(dpiScaled(14));
    grid->setVerticalSpacing(dpiScaled(10));
    grid->setColumnStretch(1, 1);
    grid->addWidget(heading("保护内容"), 0, 0, 1, 2);
    grid->addWidget(m_whole, 1, 0);
    grid->addWidget(m_pages, 2, 0);
    grid->addWidget(m_range, 2, 1);
    grid->addWidget(heading("保护方式"), 3, 0, 1, 2);
    grid->addWidget(m_byPassword, 4, 0);
    grid->addWidget(m_password, 4, 1);
    grid->addWidget(m_again, 5, 1);
    grid->addWidget(m_byMachine, 6, 0);
    grid->addWidget(new QLabel(QStringLiteral("机器码：%1").arg(machine)), 6, 1);
    auto *warning = new QLabel;
    warning->setWordWrap(true);
    const auto warn = [=] {
        warning->setText(m_byMachine->isChecked()
                ? QStringLiteral("换了电脑或硬盘后，谁也打不开这个文档。请另外保存一份未加密的副本。")
                : QStringLiteral("请记住口令：忘记后，谁也打不开这个文档。"));
    };
    connect(m_byMachine, &QRadioButton::toggled, warning, warn);
    // toggled() reports only changes, so the first text has to be set by hand.
    warn();
    grid->addWidget(warning, 7, 0, 1, 2);
    grid->addWidget(m_errorTips, 8, 0, 1, 2);
    grid->setRowStretch(9, 1);

    QHBoxLayout *buttons = newDialogButtons(this, true);
    if (document && document->encryptManager() && document->encryptManager()->docEncryptArea() != 0) {
        auto *remove = new QPushButton(QStringLiteral("解除加密"));
        remove->setObjectName(QStringLiteral("UnEncrypt"));
        // Otherwise Enter could press this button and remove the protection.
        remove->setAutoDefault(false);
        connect(remove, &QPushButton::clicked, this, [this] {
            m_removes = true;
            // The base class is called directly, because objection() would refuse an empty
            // password that does not matter for removal.
            KWDialog::accept();
        });
        buttons->insertWidget(0, remove);
    }
    grid->addLayout(buttons, 10, 0, 1, 2);
    setContentWidget(content);
    // Comes after the connections, so that checking a button here also updates the warning.
    showPresent();
    resize(dpiScaled(460), dpiScaled(420));
    m_password->setFocus();
}

void KWEncryptDlg::showPresent()
{
    // The order matters: these are the values 0, 1 and 2 that are compared with docEncryptArea().
    enum { NotProtected, Whole, SomePages };
    IKWDocEncryptManager *protection = m_document ? m_document->encryptManager() : nullptr;
    const int area = protection ? protection->docEncryptArea() : NotProtected;
    if (area == SomePages)
        m_range->setText(asRange(protection->getEncryptPages(user)));
    (area == SomePages ? m_pages : m_whole)->setChecked(true);
    // Without a manager the area is NotProtected, and this test then keeps the null pointer from
    // being used.
    const bool bound = area != NotProtected && protection->isbindMachine(user);
    (bound ? m_byMachine : m_byPassword)->setChecked(true);
    // Needed beside the connection: for a bound document m_byPassword was never checked, so it
    // sends no toggled() and the fields would stay enabled.
    for (QLineEdit *edit : { m_password, m_again })
        edit->setEnabled(!bound);
}

int KWEncryptDlg::encryptMode()
{
    // Removal goes first, whatever the radio buttons say.
    return m_removes ? Remove : m_byMachine->isChecked() ? ThisMachine : Password;
}
QString KWEncryptDlg::pageRange() { return m_pages->isChecked() ? m_range->text() : QString(); }

QString KWEncryptDlg::passwordOrMachineCode()
{
    // Not the id that the dialog shows: that one is rawMachineId(), while this is the secret and
    // should not be displayed.
    return m_byMachine->isChecked() ? KWComputerInfo::instance()->machineCode() : m_password->text();
}

// Returns the first thing that is wrong, or an empty text. It also moves the focus to the password
// field to be filled in: the first while that is empty, otherwise the repetition.
QString KWEncryptDlg::objection()
{
    if (m_pages->isChecked() && m_range->text().isEmpty())
        return QStringLiteral("请输入需要保护的页面范围！");
    // Without a document the range cannot be checked, so it is refused.
    if (m_pages->isChecked() && (!m_document || m_document->parsePageDesc(m_range->text()).isEmpty()))
        return QStringLiteral("请输入正确的页面范围！");
    // The password fields are disabled in this case, and what they hold does not count.
    if (m_byMachine->isChecked())
        return QString();
    (m_password->text().isEmpty() ? m_password : m_again)->setFocus();
    return m_password->text().isEmpty()         ? QStringLiteral("请输入口令")
        : m_password->text() != m_again->text() ? QStringLiteral("两次密码不一致，请重新输入")
                                                : QString();
}

void KWEncryptDlg::accept()
{
    const QString wrong = objection();
    // Set even when nothing is wrong, which removes the message of an earlier try.
    m_errorTips->setText(wrong);
    if (wrong.isEmpty())
        KWDialog::accept();
}

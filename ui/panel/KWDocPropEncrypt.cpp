/*
 * Edits the password, the forbidden functions and the validity period of a document. load() fills
 * the fields from the document, and nothing is written back before accept(). That goes either
 * through protect(), which checks the input, sets the password and then calls write(), or through
 * removeProtection(). The boxes for printing and exporting say what is forbidden, so they are the
 * reverse of the rights in the document.
 */
#include "ui/panel/KWDocPropEncrypt.h"

#include <QCheckBox>
#include <QDateEdit>
#include <QFormLayout>
#include <QLabel>
#include <QLineEdit>

#include "document/IKWDocument.h"
#include "ui/widgets/DialogButtons.h"
#include "ui/widgets/KWMessageBox.h"
#include "ui/widgets/KWTools.h"
#include "ui/widgets/TextColours.h"

static QLineEdit *newPasswordEdit(const QString &hint)
{
    auto *edit = new QLineEdit;
    edit->setEchoMode(QLineEdit::Password);
    edit->setPlaceholderText(hint);
    return edit;
}

static QDateEdit *newDateEdit()
{
    auto *edit = new QDateEdit;
    edit->setCalendarPopup(true);
    edit->setDisplayFormat(QStringLiteral("yyyy-MM-dd"));
    return edit;
}

KWDocPropEncrypt::KWDocPropEncrypt(QWidget *parent, IKWDocument *document)
    : KWDialog(parent)
    , m_document(document)
    , m_protect(new QCheckBox(QStringLiteral("权限口令")))
    , m_all(new QCheckBox(QStringLiteral("全选")))
    , m_print(new QCheckBox(QStringLiteral("打印")))
    , m_export(new QCheckBox(QStringLiteral("导出")))
    , m_period(new QCheckBox(QStringLiteral("有效期")))
    , m_password(newPasswordEdit(QStringLiteral("请输入密码")))
    , m_again(newPasswordEdit(QStringLiteral("再次输入密码")))
    , m_way(new QLabel(QStringLiteral("不禁止导出，仍可先导出为PDF，再打印")))
    , m_start(newDateEdit())
    , m_end(newDateEdit())
{
    setWindowTitle(QStringLiteral("加密"));
    auto *content = new QWidget;
    auto *column = new QVBoxLayout(content);
    column->setContentsMargins(dpiScaled(30), 0, dpiScaled(30), dpiScaled(20));
    column->setSpacing(dpiScaled(12));
    column->addWidget(m_protect);

    auto *protection = new QWidget;
    auto *form = new QFormLayout(protection);
    form->setContentsMargins(dpiScaled(20), 0, 0, 0);
    form->setHorizontalSpacing(dpiScaled(16));
    form->setVerticalSpacing(dpiScaled(12));
    form->addRow(QStringLiteral("密　　码："), m_password);
    form->addRow(QStringLiteral("确认密码："), m_again);
    const auto row = [](const QList<QWidget *> &widgets) {
        auto *made = new QHBoxLayout;
        made->setSpacing(dpiScaled(16));
        for (QWidget *widget : widgets)
            made->addWidget(widget);
        made->addStretch();
        return made;
    };
    form->addRow(row({ new QLabel(QStringLiteral("同时对以下功能进行加密")), m_all }));
    form->addRow(row({ m_print, m_export }));
    setTextColour(m_way, doubtText);
    // The hidden note keeps its space, so the row below does not jump when it appears.
    QSizePolicy kept = m_way->sizePolicy();
    kept.setRetainSizeWhenHidden(true);
    m_way->setSizePolicy(kept);
    form->addRow(m_way);
    m_way->hide();
    form->addRow(row({ m_period, m_start, new QLabel(QStringLiteral("到")), m_end }));
    column->addWidget(protection);
    column->addStretch();
    column->addLayout(newDialogButtons(this, true));
    setContentWidget(content);
    setFixedSize(dpiScaled(480), dpiScaled(420));

    m_protect->setChecked(true); // that is what the dialog was opened for
    connect(m_protect, &QCheckBox::toggled, protection, &QWidget::setEnabled);
    const QList<QCheckBox *> options = { m_print,
        m_export }; // a period is nothing that one protects by the way
    // Uses clicked, which only the user causes, not toggled. With both options ticked, unticking
    // print makes the handler below untick m_all; through toggled that would untick export too.
    connect(m_all, &QCheckBox::clicked, this, [options](bool on) {
        for (QCheckBox *option : options)
            option->setChecked(on);
    });
    for (QCheckBox *option : options)
        connect(option, &QCheckBox::toggled, this, [this] {
            m_all->setChecked(m_print->isChecked() && m_export->isChecked());
            // The note matters only while printing is forbidden and exporting is not.
            m_way->setVisible(m_print->isChecked() && !m_export->isChecked());
        });
    // Comes after the connections, so that the boxes it ticks also bring m_all and the note up to
    // date.
    load();
}

// Needs a document, which is used here without a test.
void KWDocPropEncrypt::load()
{
    const auto read = [this](const char *key) { return m_document->getDocProperty(QLatin1String(key)); };
    const auto [start, end] = m_document->validPeriod();
    // A valid end date is what counts as having a period. Without any dates the fields offer today
    // and seven days later, such as 1 March to 8 March, but the box stays unticked.
    m_period->setChecked(end.isValid());
    m_start->setDate(start.isValid() ? start : QDate::currentDate());
    m_end->setDate(end.isValid() ? end : QDate::currentDate().addDays(7));
    // Asks for the rights as the file states them, and turns them round: a right that is not
    // granted is a ticked box.
    m_print->setChecked(!m_document->grants(KWRight::Prints, KWRightAsked::InFile));
    m_export->setChecked(!m_document->grants(KWRight::Exports, KWRightAsked::InFile));
    // Both fields get the known password, so fault() finds them equal and the options can be
    // changed without typing it again.
    if (read("docPremsDecrypt").toBool())
        for (QLineEdit *edit : { m_password, m_again })
            edit->setText(read("docPremsPassWord").toString());
}

// Reports the first fault only. The dates count only when the period is ticked, and the same day
// for start and end is allowed.
QString KWDocPropEncrypt::fault() const
{
    if (m_password->text().isEmpty())
        return QStringLiteral("请输入密码");
    if (m_password->text() != m_again->text())
        return QStringLiteral("两次密码不一致");
    if (m_period->isChecked() && m_end->date() < m_start->date())
        return QStringLiteral("有效期结束时间不应该早于开始时间");
    return QString();
}

void KWDocPropEncrypt::accept()
{
    if (!m_document)
        return reject();
    const int none = 2;
    const QPointer<KWDocPropEncrypt> alive(this);
    const bool hadNone = m_document->checkDocPassword(QString()) == none;
    // Ticked, the input is checked and written. Unticked, a document without a password has
    // nothing to remove and is accepted at once, while one with a password leads to the question
    // in removeProtection(). Messages let events run, so the dialog is tested before it is closed.
    if ((m_protect->isChecked() ? protect() : hadNone || removeProtection(this, m_document)) && alive)
        KWDialog::accept();
}

bool KWDocPropEncrypt::protect()
{
    QString why = fault();
    // The password is set only when the input has no fault, and the rights are written only when
    // the document has taken it. A refused password thus leaves rights and period as they were.
    if (why.isEmpty() && !m_document->setDocPassword(m_password->text()))
        why = QStringLiteral("加密失败");
    if (why.isEmpty())
        write();
    else
        KWMessageBox::tell(this, why);
    return why.isEmpty();
}

bool KWDocPropEncrypt::removeProtection(QWidget *asker, IKWDocument *document)
{
    const QPointer<QWidget> alive(asker);
    const QPointer<IKWDocument> asked(document);
    if (!KWMessageBox::ask(asker, QStringLiteral("确定清除权限密码吗？")) || !alive || !asked)
        return false;
    // The password goes first: if that fails, the restrictions stay untouched. Once it is gone,
    // all six rights are granted and the period is emptied.
    if (!document->setDocPassword(QString())) {
        KWMessageBox::tell(asker, QStringLiteral("清除权限口令失败"));
        return false;
    }
    for (KWRight right : { KWRight::Edits, KWRight::Signs, KWRight::Marks, KWRight::Annotates,
             KWRight::Exports, KWRight::Prints })
        document->setRight(right, true);
    document->setValidPeriod({});
    return true;
}

void KWDocPropEncrypt::write()
{
    // These four are withdrawn whatever is ticked; the user chooses only about printing and
    // exporting.
    for (KWRight right : { KWRight::Edits, KWRight::Signs, KWRight::Marks, KWRight::Annotates })
        m_document->setRight(right, false);
    m_document->setRight(KWRight::Prints, !m_print->isChecked());
    m_document->setRight(KWRight::Exports, !m_export->isChecked());
    // An unticked period writes an empty one, which replaces a period set earlier.
    m_document->setValidPeriod(
        m_period->isChecked() ? KWValidPeriod{ m_start->date(), m_end->date() } : KWValidPeriod());
}

/*
 * Asks for a password and lets the document check it when the dialog is accepted. Empty or wrong
 * input goes to refuse(), which keeps the dialog open and shows the reason until the text is
 * edited.
 */
#include "ui/panel/KWDocPropDecrypt.h"

#include <QHBoxLayout>
#include <QLabel>
#include <QLineEdit>

#include "document/IKWDocument.h"
#include "ui/widgets/DialogButtons.h"
#include "ui/widgets/KWTools.h"

KWDocPropDecrypt::KWDocPropDecrypt(QWidget *parent, IKWDocument *document)
    : KWDialog(parent)
    , m_document(document)
    , m_password(new QLineEdit)
    , m_error(newErrorLine())
{
    setWindowTitle(QStringLiteral("权限已加密"));
    m_password->setEchoMode(QLineEdit::Password);
    m_password->setPlaceholderText(QStringLiteral("请输入口令"));
    connect(m_password, &QLineEdit::textChanged, m_error, &QLabel::clear);

    auto *content = new QWidget;
    auto *column = new QVBoxLayout(content);
    column->setContentsMargins(dpiScaled(30), 0, dpiScaled(30), dpiScaled(20));
    column->setSpacing(dpiScaled(10));
    column->addWidget(new QLabel(QStringLiteral("请输入权限口令")));
    column->addWidget(m_password);
    column->addWidget(m_error);
    column->addStretch();
    column->addLayout(newDialogButtons(this, true));
    setContentWidget(content);
    setFixedSize(dpiScaled(400), dpiScaled(230));
    m_password->setFocus();
}

void KWDocPropDecrypt::refuse(const QString &why)
{
    m_error->setText(why);
    m_password->setFocus();
    // The next key typed replaces the refused password. Selecting leaves the text unchanged, so
    // textChanged is not sent and the message stays.
    m_password->selectAll();
}

void KWDocPropDecrypt::accept()
{
    // Only this result keeps the dialog open; any other closes it as accepted, including 2, which
    // KWDocPropEncrypt takes for a document without a password.
    const int wrong = 1;
    if (m_password->text().isEmpty())
        refuse(QStringLiteral("请输入口令"));
    else if (m_document && m_document->checkDocPassword(m_password->text()) == wrong)
        refuse(QStringLiteral("口令错误"));
    else
        KWDialog::accept();
}

/*
 * Takes a name in a line edit and lets OK close the dialog only if the trimmed name is not empty,
 * not too long and not among the names given to the constructor. A refused name stays in the field
 * with the reason below it, until the user edits it.
 */
#include "programs/yHandwriting/MyInputDialog.h"

#include <QLabel>
#include <QLineEdit>
#include <QVBoxLayout>

#include "ui/widgets/DialogButtons.h"
#include "ui/widgets/KWTools.h"

MyInputDialog::MyInputDialog(const QStringList &taken, QWidget *parent)
    : KWDialog(parent)
    , m_taken(taken)
    , m_name(new QLineEdit)
    , m_error(newErrorLine())
{
    setWindowTitle(QStringLiteral("设为签名模板"));
    m_name->setPlaceholderText(QStringLiteral("模板名称"));
    auto *content = new QWidget;
    auto *column = new QVBoxLayout(content);
    column->setContentsMargins(dpiScaled(20), dpiScaled(12), dpiScaled(20), dpiScaled(12));
    column->addWidget(m_name);
    column->addWidget(m_error);
    column->addStretch(1);
    column->addLayout(newDialogButtons(this, true));
    setContentWidget(content);
    resize(dpiScaled(330), dpiScaled(180));
    connect(m_name, &QLineEdit::textEdited, m_error, &QLabel::clear);
    m_name->setFocus();
}

QString MyInputDialog::getText() const { return m_name->text().trimmed(); }

void MyInputDialog::accept()
{
    const int longest = 10;
    const QString name = getText();
    // The first failing test gives the message. contains() heeds upper and lower case, so "Abc"
    // passes beside "abc".
    const char *wrong = name.isEmpty() ? "模板名称为空"
        : name.size() > longest        ? "模板名称长度不能超过10个字符"
        : m_taken.contains(name)       ? "模板名称重复"
                                       : nullptr;
    if (!wrong)
        return KWDialog::accept();
    m_error->setText(QString::fromUtf8(wrong));
    m_name->setFocus();
}

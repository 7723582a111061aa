/*
 * Asks for one line of text and, when built with validate, stays open while that text is unfit to
 * name an element. The caller reads name() after exec().
 */
#include "ui/panel/KWCustomTagInputDialog.h"

#include <QHBoxLayout>
#include <QLabel>
#include <QLineEdit>

#include "ui/widgets/DialogButtons.h"
#include "ui/widgets/KWMessageBox.h"
#include "ui/widgets/KWTools.h"

KWCustomTagInputDialog::KWCustomTagInputDialog(bool validate, QWidget *parent)
    : KWDialog(parent)
    , m_validate(validate)
    , m_name(new QLineEdit)
{
    setWindowTitle(QStringLiteral("节点名"));
    auto *content = new QWidget;
    auto *column = new QVBoxLayout(content);
    column->setContentsMargins(dpiScaled(30), 0, dpiScaled(30), dpiScaled(10));
    auto *row = new QHBoxLayout;
    row->addWidget(new QLabel(QStringLiteral("请输入节点名:")));
    m_name->setPlaceholderText(QStringLiteral("新节点"));
    row->addWidget(m_name, 1);
    column->addStretch();
    column->addLayout(row);
    column->addStretch();
    column->addLayout(newDialogButtons(this, true));
    setContentWidget(content);
    setFixedSize(dpiScaled(376), dpiScaled(183));
    m_name->setFocus();
}

QString KWCustomTagInputDialog::name() const { return m_name->text(); }

void KWCustomTagInputDialog::accept()
{
    const QString text = name();
    // With validate, "1a" and "a b" are refused and "a1" passes. Empty text is not bad: it is
    // accepted, and KWCustomTagView::add drops it. The isEmpty() test must come first, as text[0]
    // needs a character.
    const bool bad = text.contains(QLatin1Char(' ')) || (!text.isEmpty() && text[0] >= '0' && text[0] <= '9');
    if (m_validate && bad)
        KWMessageBox::showMessage(this, QStringLiteral("内容不符合要求"),
            QStringLiteral("内容首字母为数字或者包含空格"), KWMessageBox::Ok, KWMessageBox::Information);
    else
        KWDialog::accept();
}

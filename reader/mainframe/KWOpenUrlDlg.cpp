/*
 * Lets the user type a web address and allows OK only for one that can be opened. Each change of
 * the text goes through address(), which adds a missing scheme, and the result sets both the
 * button and the line that says what is wrong. The caller reads the same address() after the
 * dialog is accepted.
 */
#include "reader/mainframe/KWOpenUrlDlg.h"

#include <QHBoxLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QUrl>
#include <QVBoxLayout>

#include "base/KWText.h"
#include "ui/widgets/DialogButtons.h"
#include "ui/widgets/KWTools.h"

KWOpenUrlDlg::KWOpenUrlDlg(QWidget *parent)
    : KWDialog(parent)
    , m_address(new QLineEdit)
    , m_hint(newErrorLine())
{
    setWindowTitle(QStringLiteral("打开网络文档"));
    auto *content = new QWidget;
    auto *column = new QVBoxLayout(content);
    column->setContentsMargins(dpiScaled(24), dpiScaled(4), dpiScaled(24), dpiScaled(12));
    column->setSpacing(dpiScaled(10));
    column->addWidget(new QLabel(QStringLiteral("请输入文档地址：")));
    m_address->setPlaceholderText(QStringLiteral("http://"));
    column->addWidget(m_address);
    column->addWidget(m_hint);
    column->addStretch(1);
    QHBoxLayout *buttons = newDialogButtons(this, true);
    column->addLayout(buttons);
    setContentWidget(content);

    // Found by its object name, so the buttons must have been built before this.
    auto *ok = findChild<QPushButton *>(QStringLiteral("dlgOK"));
    // Needed because textChanged does not fire for the empty field at the start.
    ok->setEnabled(false);
    connect(m_address, &QLineEdit::textChanged, ok, [this, ok] {
        const QUrl url(address());
        const bool web = isWebUrl(address());
        ok->setEnabled(web && url.isValid() && !url.host().isEmpty());
        // Reads the button's state, so it must follow setEnabled. An empty field gets no
        // complaint.
        m_hint->setText(m_address->text().trimmed().isEmpty() || ok->isEnabled() ? QString()
                : web ? QStringLiteral("地址不完整")
                      : QStringLiteral("只能打开以 http:// 或 https:// 开头的地址"));
    });
    resize(dpiScaled(480), dpiScaled(210));
}

// "www.example.org/a.ofd" is how people write an address.
QString KWOpenUrlDlg::address() const
{
    const QString text = m_address->text().trimmed();
    return text.isEmpty() || text.contains(QLatin1String("://")) ? text : QStringLiteral("http://") + text;
}

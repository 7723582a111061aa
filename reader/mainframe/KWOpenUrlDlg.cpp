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
{
    setWindowTitle(QStringLiteral("打开网络文档"));
    auto *content = new QWidget;
    auto *column = new QVBoxLayout(content);
    column->setContentsMargins(dpiScaled(24), dpiScaled(4), dpiScaled(24), dpiScaled(12));
    column->setSpacing(dpiScaled(10));
    column->addWidget(new QLabel(QStringLiteral("请输入文档地址：")));
    m_address->setPlaceholderText(QStringLiteral("http://"));
    column->addWidget(m_address);
    column->addStretch(1);
    QHBoxLayout *buttons = newDialogButtons(this, true);
    column->addLayout(buttons);
    setContentWidget(content);

    auto *ok = findChild<QPushButton *>(QStringLiteral("dlgOK"));
    ok->setEnabled(false);
    connect(m_address, &QLineEdit::textChanged, ok, [this, ok] {
        const QUrl url(address());
        ok->setEnabled(isWebUrl(address()) && url.isValid() && !url.host().isEmpty());
    });
    resize(dpiScaled(480), dpiScaled(190));
}

QString KWOpenUrlDlg::address() const { return m_address->text().trimmed(); }

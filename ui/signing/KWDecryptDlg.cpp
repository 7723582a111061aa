/*
 * Tries the password on the spot: accept() hands it to the document's encryption manager, and the
 * dialog closes when the manager takes it. A refused or empty password leaves the dialog open with
 * a message, which goes away as soon as the user types again.
 */
#include "ui/signing/KWDecryptDlg.h"

#include <QFileInfo>
#include <QLabel>
#include <QLineEdit>
#include <QVBoxLayout>

#include "document/IKWDocEncryptManager.h"
#include "document/IKWDocument.h"
#include "ui/frame/DocumentAddress.h"
#include "ui/widgets/DialogButtons.h"
#include "ui/widgets/KWTools.h"

static QString fileName(IKWDocument *document)
{
    return document->isCloudFile() ? document->cloudFileName()
                                   : QFileInfo(withoutDocQuery(document->filePath())).fileName();
}

KWDecryptDlg::KWDecryptDlg(QWidget *parent, IKWDocument *document)
    : KWDialog(parent)
    , m_document(document)
    , m_password(new QLineEdit)
    , m_errorTips(newErrorLine())
{
    setWindowTitle(QStringLiteral("打开加密文档"));
    m_password->setEchoMode(QLineEdit::Password);
    m_password->setPlaceholderText(QStringLiteral("请输入口令"));

    auto *content = new QWidget;
    auto *column = new QVBoxLayout(content);
    column->setContentsMargins(dpiScaled(24), dpiScaled(4), dpiScaled(24), dpiScaled(12));
    column->setSpacing(dpiScaled(10));
    auto *what = new QLabel;
    // A file name may hold characters that look like markup; as plain text they are shown as they
    // are.
    what->setTextFormat(Qt::PlainText);
    const QString name = document ? fileName(document) : QString();
    what->setToolTip(name);
    what->setText(name.isEmpty()
            ? QStringLiteral("请输入文档加密口令")
            : QStringLiteral("请输入“%1”的加密口令")
                  .arg(what->fontMetrics().elidedText(name, Qt::ElideMiddle, dpiScaled(230))));
    column->addWidget(what);
    column->addWidget(m_password);
    column->addWidget(m_errorTips);
    column->addStretch(1);
    column->addLayout(newDialogButtons(this, true));
    setContentWidget(content);
    connect(m_password, &QLineEdit::textChanged, m_errorTips, &QLabel::clear);
    resize(dpiScaled(420), dpiScaled(210));
    m_password->setFocus();
}

void KWDecryptDlg::accept()
{
    IKWDocEncryptManager *protection = m_document ? m_document->encryptManager() : nullptr;
    const bool empty = m_password->text().isEmpty();
    // The test for an empty field comes first, so openEncryptDoc() is not called without a
    // password.
    if (!empty && (!protection || protection->openEncryptDoc(QStringLiteral("admin"), m_password->text())))
        return KWDialog::accept();
    // Has to come before setText(): clearing a filled field emits textChanged, which empties the
    // message line and would wipe out the new message.
    m_password->clear();
    m_errorTips->setText(empty ? QStringLiteral("请输入口令") : QStringLiteral("口令输入错误"));
    m_password->setFocus();
}

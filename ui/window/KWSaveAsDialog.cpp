/*
 * Lets the user type a path or pick one with a file chooser, and keeps it in a line edit from
 * which fileName reads it. The folder of a picked file is remembered globally as the start for the
 * next choice.
 */
#include "ui/window/KWSaveAsDialog.h"

#include <QFileInfo>
#include <QHBoxLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>

#include "base/IKWGlobalManager.h"
#include "ui/widgets/DialogButtons.h"
#include "ui/widgets/KWMessageBox.h"
#include "ui/widgets/KWTools.h"

KWSaveAsDialog::KWSaveAsDialog(QWidget *parent)
    : KWDialog(parent)
    , m_path(new QLineEdit)
{
    setObjectName(QStringLiteral("KWSaveAsDialog"));
    setWindowTitle(QStringLiteral("另存为"));
    auto *content = new QWidget;
    auto *column = new QVBoxLayout(content);
    column->setContentsMargins(dpiScaled(40), 0, dpiScaled(40), dpiScaled(10));
    column->setSpacing(dpiScaled(10));
    column->addStretch();
    column->addWidget(new QLabel(QStringLiteral("请选择文件保存路径")));
    auto *row = new QHBoxLayout;
    m_path->setObjectName(QStringLiteral("saveFilename"));
    row->addWidget(m_path, 1);
    auto *browse = new QPushButton(QStringLiteral("浏览"));
    // No connect is written for this button; the slot on_saveFile_clicked follows Qt's naming
    // scheme for connecting by object name, so rename both together.
    browse->setObjectName(QStringLiteral("saveFile"));
    row->addWidget(browse);
    column->addLayout(row);
    column->addStretch();
    column->addLayout(newDialogButtons(this, true));
    setContentWidget(content);
    setFixedSize(dpiScaled(450), dpiScaled(220));
}

QString KWSaveAsDialog::fileName() const { return m_path->text(); }

void KWSaveAsDialog::on_saveFile_clicked()
{
    const QString path = getSaveFileNameWithSuffix(this, QStringLiteral("保存文件"),
        kwGlobal()->lastSaveFilePath() + QLatin1Char('/'), QStringLiteral("版式文档(*.ofd)"));
    // Cancelling the chooser leaves the path and the remembered folder as they were.
    if (path.isEmpty())
        return;
    // Only the folder is kept: /home/a/x.ofd gives /home/a.
    kwGlobal()->setLastSaveFilePath(QFileInfo(path).path());
    m_path->setText(path);
}

// An empty path brings a message and leaves the dialog open.
void KWSaveAsDialog::accept()
{
    if (fileName().isEmpty())
        KWMessageBox::showMessage(this, QStringLiteral("错误"), QStringLiteral("请选择保存地址！"),
            KWMessageBox::Ok, KWMessageBox::Information);
    else
        KWDialog::accept();
}

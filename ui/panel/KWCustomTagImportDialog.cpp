/*
 * Lists the fixed templates, each row showing a title and carrying its file name under
 * Qt::UserRole, and hands the chosen row's file name to the caller once the dialog is accepted.
 */
#include "ui/panel/KWCustomTagImportDialog.h"

#include <QHBoxLayout>
#include <QListWidget>

#include "ui/widgets/DialogButtons.h"
#include "ui/widgets/KWTools.h"

KWCustomTagImportDialog::KWCustomTagImportDialog(QWidget *parent)
    : KWDialog(parent)
    , m_list(new QListWidget)
{
    setWindowTitle(QStringLiteral("导入语义模板"));
    static const struct {
        const char *text, *file;
    } templates[] = { { "电子公文", "Normal.xml" }, { "最简公文", "Simple.xml" } };
    for (const auto &entry : templates) {
        auto *item = new QListWidgetItem(QString::fromUtf8(entry.text), m_list);
        item->setData(Qt::UserRole, QLatin1String(entry.file));
        item->setSizeHint(QSize(0, dpiScaled(28)));
    }
    // A row is current from the start, so accepting without a click gives Normal.xml.
    m_list->setCurrentRow(0);
    connect(m_list, &QListWidget::itemDoubleClicked, this, &QDialog::accept);

    auto *content = new QWidget;
    auto *column = new QVBoxLayout(content);
    column->setContentsMargins(dpiScaled(30), 0, dpiScaled(30), dpiScaled(20));
    column->addWidget(m_list);
    column->addLayout(newDialogButtons(this, true));
    setContentWidget(content);
    setFixedSize(dpiScaled(576), dpiScaled(283));
}

QString KWCustomTagImportDialog::fileName() const
{
    // Empty when no row is current. KWCustomTagView::onImport puts the folder in front.
    return m_list->currentItem() ? m_list->currentItem()->data(Qt::UserRole).toString() : QString();
}

/*
 * Lets the user choose, make and delete stamps that are kept in a stored list together with their
 * pictures. m_records is the dialog's copy of that list, and the shelf shows one row per record,
 * so a row number is also an index into m_records. Choosing a row fills m_current, from which both
 * the preview and affixData() compose the picture. After a change to the list, m_records has to be
 * current before updateAffixTree() sets the rows again.
 */
#include "ui/stamp/KWAffixDialog.h"

#include <QCheckBox>
#include <QLabel>
#include <QVBoxLayout>

#include "ui/frame/IKWMainWindow.h"
#include "ui/stamp/KWAddAffixDialog.h"
#include "ui/stamp/StampShelf.h"
#include "ui/widgets/DialogButtons.h"
#include "ui/widgets/KWMessageBox.h"
#include "ui/widgets/KWTools.h"

KWAffixDialog::KWAffixDialog(IKWMainWindow *window)
    : KWDialog(window)
    , m_list(QStringLiteral("affix/affixlist.xml"), QStringLiteral("affix"))
    , m_shelf(new StampShelf({ QStringLiteral("选择署名章"), QStringLiteral("署名章列表"),
          QStringLiteral("创建署名章"), QStringLiteral("删除署名章") }))
    , m_size(new StampSize(documentOf(window)))
    , m_sign(new QCheckBox(QStringLiteral("应用签名")))
{
    setWindowTitle(QStringLiteral("署名章管理"));
    auto *content = new QWidget;
    QVBoxLayout *column = newStampColumn(content);
    column->addWidget(m_shelf, 1);
    auto *hint = new QLabel(QStringLiteral("选择印章(预览日期为显示样例，实际以盖章时间为准)"));
    hint->setEnabled(false);
    column->addWidget(hint);
    column->addWidget(m_size);
    column->addWidget(m_sign);
    column->addLayout(newDialogButtons(this, true));
    setContentWidget(content);
    setFixedSize(dpiScaled(540), dpiScaled(520));

    connect(m_shelf, &StampShelf::chosen, this, &KWAffixDialog::onChosen);
    connect(m_shelf, &StampShelf::addWanted, this, &KWAffixDialog::onAddAffix);
    connect(m_shelf, &StampShelf::removeWanted, this, &KWAffixDialog::onDeleteAffix);
    // Comes after the connections, so that a choice the shelf reports while its names are set
    // reaches onChosen().
    m_records = m_list.read();
    updateAffixTree(0);
}

void KWAffixDialog::updateAffixTree(int current)
{
    QStringList names;
    // The names are counted from the rows and not stored: once the second of three stamps is
    // deleted, the third is shown as number 2.
    for (int i = 1; i <= m_records.size(); ++i)
        names += QStringLiteral("署名章 %1").arg(i);
    m_shelf->setNames(names, current);
}

void KWAffixDialog::onChosen(int index)
{
    if (index < 0)
        return;
    m_current = affixOf(m_records[index]);
    m_current.picture = m_list.picture(m_current.imagename);
    const QPixmap picture = composeAffixPicture(m_current);
    m_shelf->showPicture(picture);
    m_size->setPicture(picture);
}

void KWAffixDialog::onAddAffix()
{
    KWAddAffixDialog designer(this);
    if (designer.exec() != Accepted)
        return;
    AffixEntry entry = designer.currentAffix();
    // A stamp without a picture is allowed and gets an empty name. An empty name for a stamp that
    // has a picture means that keeping it failed, and change() is then skipped.
    entry.imagename = entry.picture.isNull() ? QString() : m_list.keepPicture(entry.picture);
    const bool kept = (entry.picture.isNull() || !entry.imagename.isEmpty())
        && m_list.change([&](QList<StampRecord> *records) {
               // Works on the records that change() hands in and copies them back, so that the
               // rows match what is to be stored.
               records->append(recordOf(entry));
               m_records = *records;
           });
    // The lambda may already have put the new record into m_records, so the list is read again.
    if (!kept) {
        m_list.removePicture(entry.imagename);
        m_records = m_list.read();
        KWMessageBox::tell(this, QStringLiteral("署名章保存失败！"));
    }
    // New records are appended, so the last row is the new stamp; an empty list gives -1.
    updateAffixTree(m_records.size() - 1);
}

void KWAffixDialog::onDeleteAffix()
{
    const int index = m_shelf->current();
    if (index < 0)
        return KWMessageBox::tell(this, QStringLiteral("请选择要删除的署名章！"));
    if (!KWMessageBox::ask(this, QStringLiteral("是否要删除该署名章？")))
        return;
    // A copy, because the lambda replaces m_records and the picture's name is needed afterwards.
    const StampRecord record = m_records[index];
    if (m_list.change([&](QList<StampRecord> *records) {
            records->removeOne(record);
            m_records = *records;
        }))
        m_list.removePicture(record["imagename"]);
    else
        KWMessageBox::tell(this, QStringLiteral("署名章删除失败！"));
    updateAffixTree(0);
}

void KWAffixDialog::accept()
{
    if (!m_shelf->showsPicture())
        return KWMessageBox::tell(this, QStringLiteral("请选择动态章！"));
    if (!m_size->objection().isEmpty())
        return KWMessageBox::tell(this, m_size->objection());
    KWDialog::accept();
}

AffixPlacement KWAffixDialog::affixData() const
{
    AffixPlacement placement;
    // Composed again instead of taken from the shelf, whose preview dates from the moment of
    // choosing.
    placement.picture = composeAffixPicture(m_current);
    placement.customSize = m_size->isCustom();
    placement.widthMM = m_size->millimetres().width();
    placement.heightMM = m_size->millimetres().height();
    placement.sign = m_sign->isChecked();
    return placement;
}

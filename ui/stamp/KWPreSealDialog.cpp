#include "ui/stamp/KWPreSealDialog.h"

#include <algorithm>

#include <QLabel>
#include <QVBoxLayout>

#include "ui/frame/IKWMainWindow.h"
#include "ui/stamp/KWAddSealDialog.h"
#include "ui/stamp/StampShelf.h"
#include "ui/widgets/DialogButtons.h"
#include "ui/widgets/KWMessageBox.h"
#include "ui/widgets/KWTools.h"

KWPreSealDialog::KWPreSealDialog(IKWMainWindow *window)
    : KWDialog(window)
    , m_list(QStringLiteral("preseal/seallist.xml"), QStringLiteral("preseal"))
    , m_shelf(new StampShelf({ QStringLiteral("选择印模"), QStringLiteral("印模列表"),
          QStringLiteral("添加印模"), QStringLiteral("删除印模") }))
    , m_facts(new QLabel)
{
    setWindowTitle(QStringLiteral("预盖章"));
    auto *content = new QWidget;
    QVBoxLayout *column = newStampColumn(content);
    column->addWidget(m_shelf, 1);
    m_facts->setTextFormat(Qt::PlainText);
    m_facts->setWordWrap(true);
    column->addWidget(m_facts);
    column->addLayout(newDialogButtons(this, true));
    setContentWidget(content);
    setFixedSize(dpiScaled(540), dpiScaled(460));

    connect(m_shelf, &StampShelf::chosen, this, &KWPreSealDialog::onChosen);
    connect(m_shelf, &StampShelf::addWanted, this, &KWPreSealDialog::onAddSeal);
    connect(m_shelf, &StampShelf::removeWanted, this, &KWPreSealDialog::onDeleteSeal);
    m_records = m_list.read();
    leaveOutLost(&m_records);
    updateSealTree(0);
}

// A seal whose picture is gone can stand on no page.
void KWPreSealDialog::leaveOutLost(QList<StampRecord> *records) const
{
    const auto isLost = [this](const StampRecord &record) { return !m_list.hasPicture(record["image"]); };
    records->erase(std::remove_if(records->begin(), records->end(), isLost), records->end());
}

void KWPreSealDialog::updateSealTree(int current)
{
    QStringList names;
    for (const StampRecord &record : qAsConst(m_records))
        names += record["name"];
    m_shelf->setNames(names, current);
}

void KWPreSealDialog::onChosen(int index)
{
    const StampRecord record = m_records.value(index);
    m_shelf->showPicture(m_list.picture(record["image"]));
    m_facts->setText(index < 0 ? QString()
                               : QStringLiteral("ID：%1\n宽：%2 mm　　高：%3 mm")
                                     .arg(record["id"], record["widthMM"], record["heightMM"]));
}

void KWPreSealDialog::onAddSeal()
{
    KWAddSealDialog adder(this);
    const auto taken = [&](const StampRecord &record) { return record["id"] == adder.record()["id"]; };
    do {
        if (adder.exec() != Accepted)
            return;
    } while (std::any_of(m_records.begin(), m_records.end(), taken)
        && !KWMessageBox::ask(this, QStringLiteral("此印模ID已存在,是否覆盖？")));

    StampRecord added = adder.record();
    added["image"] = m_list.keepPicture(adder.picture());
    int place = 0;
    QStringList replaced;
    const bool kept = !added["image"].isEmpty() && m_list.change([&](QList<StampRecord> *records) {
        leaveOutLost(records);
        place = int(std::find_if(records->begin(), records->end(), taken) - records->begin());
        for (int i = records->size() - 1; i >= place; --i) {
            if (taken(records->at(i)))
                replaced += records->takeAt(i)["image"];
        }
        records->insert(place, added);
        m_records = *records;
    });
    if (!kept) {
        m_list.removePicture(added["image"]);
        KWMessageBox::tell(this, QStringLiteral("印模保存失败！"));
        return;
    }
    for (const QString &picture : qAsConst(replaced)) // nothing shows them any more
        m_list.removePicture(picture);
    updateSealTree(place);
}

void KWPreSealDialog::onDeleteSeal()
{
    const int index = m_shelf->current();
    if (index < 0)
        return KWMessageBox::tell(this, QStringLiteral("请选择要删除的印章！"));
    if (!KWMessageBox::ask(this, QStringLiteral("是否要删除该印模？")))
        return;
    const StampRecord record = m_records[index];
    if (m_list.change([&](QList<StampRecord> *records) {
            leaveOutLost(records);
            records->removeOne(record);
            m_records = *records;
        }))
        m_list.removePicture(record["image"]);
    else
        KWMessageBox::tell(this, QStringLiteral("印模删除失败！"));
    updateSealTree(0);
}

void KWPreSealDialog::accept()
{
    if (m_shelf->showsPicture())
        KWDialog::accept();
    else
        KWMessageBox::tell(this, QStringLiteral("请选择印章！"));
}

PreSealPlacement KWPreSealDialog::selectedSeal() const
{
    const StampRecord record = m_records.value(m_shelf->current());
    const auto length = [&](const char *name) { return qMax(1, qRound(record[name].toDouble())); };
    PreSealPlacement seal;
    seal.id = record["id"];
    seal.name = record["name"];
    seal.widthMM = length("widthMM"); // seals of providers may have decimals
    seal.heightMM = length("heightMM");
    seal.seal = m_list.picture(record["image"]);
    return seal;
}

/*
 * Adds to the seal panel the choice of where seals go: one click, click after click, or one click
 * for a range of pages. The constructor restores the last choice, and sealRecord turns the radio
 * buttons into the record's placement mode. SealPanel::confirm asks objection before it unlocks
 * the key and calls keepChoice after, so a refusal leaves the settings as they were.
 */
#include "ui/signing/OrdinarySign.h"

#include <QFormLayout>
#include <QLabel>
#include <QRadioButton>

#include "ui/signing/PageRangeEdit.h"
#include "ui/widgets/DialogButtons.h"
#include "ui/widgets/KWTools.h"

// Kept as numbers of their own, in the order in which they stand here.
static const QString kept = QStringLiteral("DefSysCfg/sign/MouseSignAct"),
                     keptRange = QStringLiteral("DefSysCfg/sign/MouseSignAct/param");
// These values are in the users' settings: 0, 1 and 2. A new one belongs at the end, and the first
// is also what a missing entry reads as.
enum { KeptOnce, KeptPages, KeptAgain };

OrdinarySign::OrdinarySign(bool chooseProvider, QWidget *parent)
    : SealPanel(chooseProvider, parent)
    , m_once(new QRadioButton(QStringLiteral("鼠标一次定位签章")))
    , m_pages(new QRadioButton(QStringLiteral("鼠标连续定位多页签章")))
    , m_again(new QRadioButton(QStringLiteral("鼠标连续定位签章")))
    , m_range(new PageRangeEdit)
{
    m_once->setToolTip(QStringLiteral("点击一次，盖一个章"));
    m_again->setToolTip(QStringLiteral("每点击一次盖一个章，点击右键结束"));
    m_pages->setToolTip(QStringLiteral("点击一次，在所选的每一页的同一位置盖章"));
    m_range->setObjectName(QStringLiteral("cobPageRangeLB"));

    auto *first = new QHBoxLayout, *second = new QHBoxLayout;
    first->setSpacing(dpiScaled(18));
    first->addWidget(m_once);
    first->addWidget(m_again);
    first->addStretch(1);
    second->setSpacing(dpiScaled(10));
    second->addWidget(m_pages);
    second->addWidget(m_range);
    second->addStretch(1);
    ownRows()->addRow(newCaption(QStringLiteral("签章定位:")), first);
    ownRows()->addRow(QString(), second);

    const SealSettings settings;
    const int chosen = settings.value(kept).toInt();
    (chosen == KeptPages ? m_pages : chosen == KeptAgain ? m_again : m_once)->setChecked(true);
    // The page count is still 0 here, so no range is valid yet; setPageCount decides whether the
    // kept one stays.
    m_range->setText(settings.value(keptRange).toString());
    openFieldBy(m_pages, m_range);
    ready();
}

void OrdinarySign::setPageCount(int count)
{
    SealPanel::setPageCount(count);
    m_range->setPageCount(count);
}

void OrdinarySign::leaveOutPlaces()
{
    // Keeps keepChoice from writing, so the choice forced in the next step doesn't replace the one
    // the user had kept.
    m_asksForPlaces = false;
    m_once->setChecked(true);
    // The caption has no member of its own and is found as the label of the first own row; a row
    // put before it would be hit instead.
    ownRows()->itemAt(0, QFormLayout::LabelRole)->widget()->hide();
    for (QWidget *choice : { static_cast<QWidget *>(m_once), static_cast<QWidget *>(m_again),
             static_cast<QWidget *>(m_pages), static_cast<QWidget *>(m_range) })
        choice->hide();
}

QString OrdinarySign::objection()
{
    // What stands in the range field matters only while the choice of pages is on.
    return m_pages->isChecked() && !m_range->isValid() ? QStringLiteral("请输入正确的页面范围") : QString();
}

void OrdinarySign::keepChoice(QSettings *settings)
{
    if (!m_asksForPlaces)
        return;
    // The range is written only along with its own choice, so an earlier one survives a session of
    // single clicks.
    settings->setValue(kept, m_pages->isChecked() ? KeptPages : m_again->isChecked() ? KeptAgain : KeptOnce);
    if (m_pages->isChecked())
        settings->setValue(keptRange, m_range->text());
}

stSealData OrdinarySign::sealRecord() const
{
    stSealData record = SealPanel::sealRecord();
    record.placementMode = m_pages->isChecked() ? PlacedOnPages
        : m_again->isChecked()                  ? PlacedAgain
                                                : PlacedOnce;
    if (m_pages->isChecked())
        record.pageRange = m_range->text();
    return record;
}

/*
 * Lets a user who signs in to a seal platform, by key or as a person, pick one of his seals and a
 * way of placing it. The caller gives the page count and calls prepare(), which loads the seals,
 * restores the last choice and emits InitDataFinish; the receiver decides whether to run the
 * dialog. accept() checks and keeps the choice, and selectedSeal() turns the widgets into a seal
 * record. The identity lives in custom fields of the provider manager, not here, so clearing or
 * restoring a field decides whose seals come next.
 */
#include "ui/signing/KWPlatformSignatureDlg.h"

#include <QCheckBox>
#include <QFormLayout>
#include <QLabel>
#include <QPointer>
#include <QRadioButton>
#include <QToolButton>

#include "ui/signing/CrossPageSettings.h"
#include "ui/signing/PageRangeEdit.h"
#include "ui/signing/SealPanel.h"
#include "ui/signing/SealProviders.h"
#include "ui/widgets/DialogButtons.h"
#include "ui/widgets/KWPictureStrip.h"
#include "ui/widgets/KWTools.h"

// The values index m_modes and the names in the constructor, and they are written to the settings
// as numbers. A new order would give a kept choice another meaning.
enum { Once, Again, OnPages, AcrossPages };

static const char settingsName[] = "scansignCfg.ini";
static const QString keptMode = QStringLiteral("DefSysCfg/scansign/SignModel"),
                     keptSeal = QStringLiteral("DefSysCfg/scansign/SealIndex");

KWPlatformSignatureDlg::KWPlatformSignatureDlg(QWidget *parent, bool closedSealOption, int byKey)
    : KWDialog(parent)
    , m_byKey(byKey)
    , m_user(new QLabel)
    , m_identifier(new QLabel)
    , m_error(newErrorLine())
    , m_seals(new KWPictureStrip({ 120, 124 }, 3, 2))
    , m_range(new PageRangeEdit)
    , m_closedSeal(new QCheckBox(QStringLiteral("封闭章（盖章后不能再加盖其他印章）")))
{
    setWindowTitle(QStringLiteral("电子签章"));
    auto *content = new QWidget;
    auto *form = new QFormLayout;
    auto *column = new QVBoxLayout(content);
    column->setContentsMargins(dpiScaled(20), dpiScaled(6), dpiScaled(20), dpiScaled(12));
    column->setSpacing(dpiScaled(10));

    auto *other = new QToolButton;
    other->setText(QStringLiteral("切换用户"));
    other->setStyleSheet(QStringLiteral("border:none;color:#3B86F5;"));
    other->setFocusPolicy(Qt::NoFocus);
    connect(other, &QToolButton::clicked, this, &KWPlatformSignatureDlg::switchUser);
    auto *user = new QHBoxLayout;
    user->addWidget(m_user, 1);
    user->addWidget(other);
    // What the platform sends as a name is shown as it is, even if it looks like markup.
    for (QLabel *label : { m_user, m_identifier })
        label->setTextFormat(Qt::PlainText);
    form->addRow(QStringLiteral("用户名称 :"), user);
    form->addRow(m_byKey ? QStringLiteral("ukey编码 :") : QStringLiteral("证件号码 :"), m_identifier);
    column->addLayout(form);
    column->addWidget(m_seals);

    // In the order of the enum above.
    const char *const names[] = { "单次签章", "连续签章", "连续多页签章", "骑缝章" };
    auto *modes = new QGridLayout;
    modes->setHorizontalSpacing(dpiScaled(18));
    for (int mode = Once; mode <= AcrossPages; ++mode) {
        m_modes[mode] = new QRadioButton(QString::fromUtf8(names[mode]));
        // Two modes to a row, in columns 0 and 2: mode 3 gives row 3 / 2 = 1 and column 3 % 2 * 2
        // = 2. Columns 1 and 3 of that row stay free for the page range and the settings link.
        modes->addWidget(m_modes[mode], mode / 2, mode % 2 * 2);
    }
    openFieldBy(m_modes[OnPages], m_range);
    modes->addWidget(m_range, 1, 1);
    auto *settings = new QLabel(QStringLiteral("<a href=\"#\" style=\"color:#3B86F5\">设置</a>"));
    // Whoever opens the settings means this mode, so it is selected even if he then changes
    // nothing.
    connect(settings, &QLabel::linkActivated, this, [this] {
        m_modes[AcrossPages]->setChecked(true);
        changeCrossPageSettings(this, m_pageCount);
    });
    modes->addWidget(settings, 1, 3);
    modes->setColumnStretch(4, 1);
    auto *ways = new QFormLayout;
    ways->addRow(QStringLiteral("签章方式 :"), modes);
    column->addLayout(ways);

    column->addWidget(m_closedSeal);
    m_closedSeal->setVisible(closedSealOption);
    column->addWidget(m_error);
    column->addLayout(newDialogButtons(this, true));
    setContentWidget(content);
    // Confirming a picture in the strip passes the same checks as the button.
    connect(m_seals, &KWPictureStrip::confirmed, this, &KWPlatformSignatureDlg::accept);
    // An empty answer also wipes the error of the seal that was selected before.
    connect(m_seals, &KWPictureStrip::currentChanged, this,
        [this] { m_error->setText(whyNotToday(selectedSeal())); });
}

void KWPlatformSignatureDlg::setPageCount(int count)
{
    m_pageCount = count;
    m_range->setPageCount(count);
}

int KWPlatformSignatureDlg::sealCount() { return m_seals->count(); }
bool KWPlatformSignatureDlg::isCrossPage() { return m_modes[AcrossPages]->isChecked(); }

void KWPlatformSignatureDlg::prepare()
{
    // Read anew at each call, because the dialog is kept and used again while the current provider
    // may have changed.
    m_provider = sealProviders() ? sealProviders()->currentProvider() : nullptr;
    const QPointer<KWPlatformSignatureDlg> alive(this); // the user logs in meanwhile, or closes the window
    loadSeals();
    if (!alive)
        return;
    restoreChoice();
    // Also emitted when no seal was loaded. The receiver then finds sealCount() at 0 and can end
    // the session.
    emit InitDataFinish();
}

// An emptied identity makes the platform ask who signs.
void KWPlatformSignatureDlg::loadSeals()
{
    IKWOESManager *manager = sealProviders();
    const QString identity = m_byKey ? QStringLiteral("UkeySN") : QStringLiteral("PersionId");
    // Emptied before the first return, so a failed sign-in leaves sealCount() at 0 and not the
    // seals of the last user.
    m_seals->clear();
    if (!m_provider)
        return;
    manager->setCustomField(
        QStringLiteral("ScanSignModel"), m_byKey ? QStringLiteral("1") : QStringLiteral("0"));
    // The identity of the other way is emptied, so that a person signed in earlier does not stand
    // beside a key, or the reverse.
    manager->setCustomField(m_byKey ? QStringLiteral("PersionId") : QStringLiteral("UkeySN"), QString());
    const QPointer<KWPlatformSignatureDlg> alive(this);
    // The dialog may be gone when this returns. The failure branch therefore uses just the local
    // manager and identity, not a member.
    if (!manager->authorizePlatform(m_provider)) {
        manager->setCustomField(identity, QString());
        return;
    }
    const int code = alive ? manager->loadPlatformSeals(m_provider) : 0;
    // Code 0 stands for success and also for a closed window, where m_provider can no longer be
    // read.
    if (alive && code)
        manager->reportError(code, m_provider->oesEntries);
    if (!alive)
        return;
    showSeals();
    // The platform let the user in but has no seal for him. Without his identity the next try asks
    // again and does not end here once more.
    if (sealCount() == 0)
        manager->setCustomField(identity, QString());
}

void KWPlatformSignatureDlg::showSeals()
{
    const auto field = [](const char *name) {
        return sealProviders()->getCustomField(QString::fromLatin1(name));
    };
    m_user->setText(field(m_byKey ? "UkeySignCertSN" : "PersionName"));
    m_identifier->setText(field(m_byKey ? "UkeySN" : "PersionCardNo"));
    ::showSeals(m_provider, m_seals);
}

// Tries another user and goes back to the former one if that yields no seal. With "A" signed in,
// the field is emptied and the platform asks; if nobody comes, "A" is set again and his seals are
// loaded a second time. If the field was empty before, there is nobody to go back to.
void KWPlatformSignatureDlg::switchUser()
{
    IKWOESManager *manager = sealProviders();
    const QString identity = m_byKey ? QStringLiteral("UkeySN") : QStringLiteral("PersionId");
    const QString before = manager->getCustomField(identity);
    manager->setCustomField(identity, QString());
    loadSeals();
    if (sealCount() == 0 && !before.isEmpty()) { // nobody else came
        manager->setCustomField(identity, before);
        loadSeals();
    }
}

void KWPlatformSignatureDlg::restoreChoice()
{
    const SealSettings settings(settingsName);
    // A number outside the enum is pulled to the nearest mode, as 7 to 3, and an absent one reads
    // as 0, which is Once. Without the bound it would index past m_modes.
    m_modes[qBound(int(Once), settings.value(keptMode).toInt(), int(AcrossPages))]->setChecked(true);
    m_seals->setCurrent(settings.seal(keptSeal, m_provider));
}

bool KWPlatformSignatureDlg::crossSignParams(QWidget *parent)
{
    // The other modes do not use these settings, so they pass unchecked.
    return !isCrossPage() || crossPageSettingsFit(parent, m_pageCount);
}

stSealData KWPlatformSignatureDlg::selectedSeal()
{
    stSealData record;
    takeSeal(m_seals->current(), &record, m_provider);
    record.closedSeal = m_closedSeal->isChecked();
    // A cross-page seal also counts as PlacedOnce here; its own settings are filled in below.
    record.placementMode = m_modes[Again]->isChecked() ? PlacedAgain
        : m_modes[OnPages]->isChecked()                ? PlacedOnPages
                                                       : PlacedOnce;
    if (m_modes[OnPages]->isChecked())
        record.pageRange = m_range->text();
    if (isCrossPage())
        CrossPageSettings::read().fill(&record);
    return record;
}

void KWPlatformSignatureDlg::accept()
{
    // The first objection wins. The order matters: whyNotToday() needs a seal to judge, so it
    // comes after the test that one is selected.
    const QString wrong = m_seals->current() < 0               ? QStringLiteral("请选择印章")
        : isCrossPage() && m_pageCount < 2                     ? QStringLiteral("页数不能少于2页！")
        : m_modes[OnPages]->isChecked() && !m_range->isValid() ? QStringLiteral("请输入正确的页面范围")
                                                               : whyNotToday(selectedSeal());
    m_error->setText(wrong);
    if (!wrong.isEmpty())
        return;
    SealSettings settings(settingsName);
    settings.keepSeal(keptSeal, m_provider, m_seals->current());
    // Kept as the enum number that restoreChoice() reads. A refused choice does not get here and
    // leaves the settings as they were.
    for (int mode = Once; mode <= AcrossPages; ++mode) {
        if (m_modes[mode]->isChecked())
            settings.setValue(keptMode, mode);
    }
    KWDialog::accept();
}

/*
 * Puts a panel for ordinary or cross-page seals into a dialog that passes its questions on to the
 * panel and is accepted only when the panel confirms the choice.
 */
#include "ui/signing/KWSignatureDlg.h"

#include <QVBoxLayout>

#include "ui/signing/CrossPageSettings.h"
#include "ui/signing/CrossSign.h"
#include "ui/signing/OrdinarySign.h"
#include "ui/widgets/DialogButtons.h"
#include "ui/widgets/KWTools.h"

KWSignatureDlg::KWSignatureDlg(bool crossPage, bool, bool chooseProvider, QWidget *parent)
    : KWDialog(parent)
    , m_crossPage(crossPage)
    , m_panel(crossPage ? static_cast<SealPanel *>(new CrossSign(chooseProvider, this))
                        : new OrdinarySign(chooseProvider, this))
{
    setWindowTitle(crossPage ? QStringLiteral("骑缝章") : QStringLiteral("电子印章"));
    auto *content = new QWidget;
    auto *column = new QVBoxLayout(content);
    column->setContentsMargins(0, 0, 0, dpiScaled(12));
    column->addWidget(m_panel);
    column->addStretch(1);
    QHBoxLayout *buttons = newDialogButtons(this, true);
    buttons->setContentsMargins(0, 0, dpiScaled(20), 0);
    column->addLayout(buttons);
    setContentWidget(content);
    m_panel->setFocus();
    // The panel can end the dialog by itself; this still runs accept(), so confirm() is asked on
    // that path too.
    connect(m_panel, &SealPanel::confirmed, this, &KWSignatureDlg::accept);
}

int KWSignatureDlg::isReady() { return m_panel->sealCount(); }

void KWSignatureDlg::setSignDocument(int pageCount)
{
    m_pageCount = pageCount;
    m_panel->setPageCount(pageCount);
}

void KWSignatureDlg::leaveOutPlaces() { m_panel->leaveOutPlaces(); }

void KWSignatureDlg::leaveOutSigning()
{
    leaveOutPlaces();
    m_panel->leaveOutClosing();
}

bool KWSignatureDlg::crossSignParams(QWidget *parent)
{
    // The page count is 0 until setSignDocument() is called, so a cross-page seal needs that call
    // first. An ordinary seal fits without a look at the settings.
    return !m_crossPage || crossPageSettingsFit(parent, m_pageCount);
}

stSealData KWSignatureDlg::selectedSeal() { return m_panel->sealRecord(); }

void KWSignatureDlg::accept()
{
    // A refusal leaves the dialog open for another try.
    if (m_panel->confirm())
        KWDialog::accept();
}

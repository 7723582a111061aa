/*
 * Makes itself modal at once but keeps off the screen, until a timer lifts that after PatienceMs.
 * Cancelling sets a flag and tells the document manager; the base class's reject is not called, so
 * the dialog does not close itself there.
 */
#include "reader/mainframe/DownloadDialog.h"

#include <QTimer>

#include "document/IKWDocManager.h"
#include "ui/widgets/KWBusyMark.h"
#include "ui/widgets/KWTools.h"

static const int PatienceMs = 500;

DownloadDialog::DownloadDialog(QWidget *parent, IKWDocManager *documents)
    : KWDialog(parent)
    , m_documents(documents)
{
    setWindowTitle(QStringLiteral("打开网络文档"));
    auto *mark = new KWBusyMark(QStringLiteral("正在下载文档，请稍候…"), this);
    connect(mark, &KWBusyMark::cancelBtnClicked, this, &DownloadDialog::reject);
    setContentWidget(mark);
    resize(dpiScaled(360), dpiScaled(210));
    setModal(true);
    setAttribute(Qt::WA_DontShowOnScreen);
    show();
    QTimer::singleShot(PatienceMs, this, &DownloadDialog::appear);
}

void DownloadDialog::appear()
{
    // Qt reads the attribute when a window is shown, hence the hiding first.
    hide();
    setAttribute(Qt::WA_DontShowOnScreen, false);
    show();
}

void DownloadDialog::reject()
{
    m_cancelled = true;
    m_documents->breakOffOpening();
}

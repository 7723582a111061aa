/*
 * Shows a busy mark in a tab and holds a share of the opening that runs meanwhile. The mark's
 * button, Esc and Ctrl+W all go through the mark's cancel signal to closeTab. The window's own
 * shortcuts for opening and switching tabs are offered here as well.
 */
#include "reader/mainframe/OpeningPage.h"

#include <QFileInfo>
#include <QShortcut>

#include "document/IKWDocManager.h"
#include "ui/frame/IKWMainWindow.h"
#include "ui/widgets/KWBusyMark.h"

OpeningPage::OpeningPage(
    IKWMainWindow *window, const QString &name, const std::shared_ptr<KWOpening> &opening, bool isAwaited)
    : KWChildFrame(window, false)
    , m_name(name)
    , m_isAwaited(isAwaited)
    , m_opening(opening)
{
    auto *mark = new KWBusyMark(QStringLiteral("正在打开文件，请稍候…"), this);
    setCentralWidget(mark);
    // Queued, so that closeTab runs after the mark has returned from emitting its signal.
    connect(mark, &KWBusyMark::cancelBtnClicked, this, &OpeningPage::closeTab, Qt::QueuedConnection);
    const auto has = [this](const char *keys, const auto &act) {
        connect(new QShortcut(QKeySequence(QLatin1String(keys)), this), &QShortcut::activated, this, act);
    };
    has("Esc", [mark] { emit mark->cancelBtnClicked(); });
    has("Ctrl+W", [mark] { emit mark->cancelBtnClicked(); });
    has("Ctrl+O", [window] { window->openFiles({ QString() }); });
    has("Ctrl+Tab", [window] { window->nextTab(); });
    has("Ctrl+Shift+Tab", [window] { window->nextTab(true); });
}

QVariant OpeningPage::invoke(const QString &name, const QVariantList &args)
{
    return name == QLatin1String("isOpen") ? QVariant(false) : KWChildFrame::invoke(name, args);
}

QString OpeningPage::infoText(int kind)
{
    // Captions get "a.ofd" where other kinds get the whole name, such as "/docs/a.ofd".
    return kind == TabCaption || kind == BareFileName ? QFileInfo(m_name).fileName() : m_name;
}

bool OpeningPage::close()
{
    // Gives up this page's share; after takeOpening it is null already and nothing happens.
    m_opening.reset();
    return true;
}

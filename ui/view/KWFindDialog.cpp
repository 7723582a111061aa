#include "ui/view/KWFindDialog.h"

#include <QApplication>
#include <QCheckBox>
#include <QGridLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPointer>
#include <QPushButton>
#include <QShortcut>

#include "document/IKWDocEncryptManager.h"
#include "document/IKWDocument.h"
#include "ui/frame/IKWFixedChildFrame.h"
#include "ui/frame/IKWMainWindow.h"
#include "ui/view/KWDocViewScene.h"
#include "ui/view/KWDocViewSearch.h"
#include "ui/widgets/DialogButtons.h"
#include "ui/widgets/KWNavigationBar.h"
#include "ui/widgets/KWTitleBar.h"
#include "ui/widgets/KWTools.h"
#include "ui/widgets/TypedAhead.h"

KWFindDialog::KWFindDialog(IKWMainWindow *window)
    : KWDialog(window)
    , m_window(window)
    , m_text(new QLineEdit)
    , m_wholeWord(new QCheckBox(QStringLiteral("全字匹配")))
    , m_caseSensitive(new QCheckBox(QStringLiteral("区分大小写")))
    , m_message(newErrorLine())
{
    setWindowTitle(QStringLiteral("查找"));
    auto *previous = new QPushButton(QStringLiteral("上一个"));
    previous->setObjectName(QStringLiteral("previousBtn"));
    previous->setAutoDefault(false);
    auto *next = new QPushButton(QStringLiteral("下一个"));
    next->setObjectName(QStringLiteral("nextBtn"));
    next->setDefault(true); // Enter

    auto *content = new QWidget;
    auto *grid = new QGridLayout(content);
    grid->setContentsMargins(dpiScaled(10), 0, dpiScaled(10), dpiScaled(4));
    grid->setHorizontalSpacing(dpiScaled(10));
    grid->setVerticalSpacing(dpiScaled(6));
    grid->addWidget(m_text, 0, 0, 1, 4);
    grid->addWidget(m_message, 1, 0, 1, 4);
    grid->addWidget(m_wholeWord, 2, 0);
    grid->addWidget(m_caseSensitive, 2, 1);
    grid->addWidget(previous, 2, 2);
    grid->addWidget(next, 2, 3);
    setContentWidget(content);
    setFixedSize(dpiScaled(380), dpiScaled(170));
    connect(m_text, &QLineEdit::textChanged, m_message, &QLabel::clear);
    for (const bool backward : { false, true }) {
        auto *again = new QShortcut(backward ? Qt::SHIFT + Qt::Key_F3 : int(Qt::Key_F3), this);
        connect(again, &QShortcut::activated, this, [this, backward] { find(backward); });
    }
    connect(new QShortcut(QKeySequence(QStringLiteral("Ctrl+F")), this), &QShortcut::activated, this,
        &KWFindDialog::awaitWord);
    // It was said of another document.
    connect(window->titleBar()->navigationBar(), &KWNavigationBar::currentChanged, m_message, &QLabel::clear);
    // Later: the tab is still there while its document closes.
    connect(
        window, &IKWMainWindow::OnClose, this,
        [this] {
            if (!m_window->currentChildFrame())
                hide();
        },
        Qt::QueuedConnection);
}

KWFindDialog *KWFindDialog::of(IKWMainWindow *window)
{
    // Below a full-screen view it is the window's grandchild.
    auto *made = window->findChild<KWFindDialog *>();
    return made ? made : new KWFindDialog(window);
}

void KWFindDialog::showBeside(QWidget *pages)
{
    // A full-screen view would cover a dialog that belongs to the window below it.
    QWidget *below = pages && pages->isWindow() ? pages : m_window;
    if (parentWidget() != below)
        setParent(below, windowFlags());
    // Before it shows: over a slow line a window that moves at once can stay unpainted until a key is
    // pressed.
    if (pages && isHidden()) {
        const int margin = dpiScaled(24); // beside the scroll bar
        move(pages->mapToGlobal(QPoint(pages->width() - width() - margin, margin / 2)));
    }
    show();
    activateWindow();
    awaitWord();
    IKWChildFrame *frame = m_window->currentChildFrame();
    m_awaitsKeys = !isActiveWindow() && frame && !TypedAhead::in(frame);
    if (m_awaitsKeys)
        qApp->installEventFilter(this);
}

// Until this window has the keys, the screen sends them to the pages. While a large document opens that is
// most of a word, and its rest would find something else.
bool KWFindDialog::eventFilter(QObject *watched, QEvent *event)
{
    if (m_awaitsKeys && (isActiveWindow() || isHidden() || event->type() == QEvent::MouseButtonPress)) {
        m_awaitsKeys = false;
        qApp->removeEventFilter(this);
    }
    if (m_awaitsKeys && event->type() == QEvent::KeyPress && watched->isWidgetType()
        && static_cast<QWidget *>(watched)->window() == parentWidget()->window()) {
        QCoreApplication::sendEvent(m_text, event);
        event->accept(); // or it would come again for what lies below the pages
        return true;
    }
    return KWDialog::eventFilter(watched, event);
}

void KWFindDialog::awaitWord()
{
    m_text->setFocus();
    m_text->selectAll();
}

void KWFindDialog::on_previousBtn_clicked() { find(true); }

void KWFindDialog::on_nextBtn_clicked() { find(false); }

static bool hasLockedPages(IKWChildFrame *frame)
{
    auto *pages = qobject_cast<IKWFixedChildFrame *>(frame);
    IKWDocument *document = pages ? pages->getDoc() : nullptr;
    IKWDocEncryptManager *protection = document ? document->encryptManager() : nullptr;
    return protection && protection->docEncryptArea() != 0 && !protection->isOpened(QStringLiteral("admin"));
}

// As scanned ones: what people read there, nobody can find.
static int pagesWithoutText(IKWChildFrame *frame)
{
    auto *pages = qobject_cast<IKWFixedChildFrame *>(frame);
    const KWDocViewSearch *search = pages && pages->getView() ? pages->getView()->layer<KWDocViewSearch>()
                                                              : nullptr;
    return search ? search->pagesWithoutText() : 0;
}

bool KWFindDialog::find(bool backward)
{
    const QPointer<IKWChildFrame> frame(m_window->currentChildFrame());
    if (!frame || m_text->text().isEmpty())
        return false;
    const int result = frame
                           ->invoke(QStringLiteral("GoToText"),
                               { m_text->text(), m_wholeWord->isChecked(), m_caseSensitive->isChecked(),
                                   backward, false })
                           .toInt();
    if (!frame || frame != m_window->currentChildFrame())
        return true; // it took long, and nobody wants to hear of it over another document
    if (result != 0 && hasLockedPages(frame))
        m_message->setText(QStringLiteral("未找到，受保护的页面没有查找"));
    else if (const int pages = result == 1 ? pagesWithoutText(frame) : 0)
        m_message->setText(QStringLiteral("未找到；有%1页没有文字（空白页或扫描件）").arg(pages));
    else if (result == 1)
        m_message->setText(QStringLiteral("未找到要查找的内容"));
    else if (result == 2)
        m_message->setText(backward ? QStringLiteral("已到文档开头，再次查找将从末尾开始")
                                    : QStringLiteral("已到文档末尾，再次查找将从头开始"));
    else
        m_message->clear();
    return result == 0;
}

/*
 * Shows a text with an icon, a choice of buttons and a checkbox, and reports which button was
 * clicked. The static methods build a box, run exec() and hand back its answer. setButtons() makes
 * the buttons from a table, and a click passes through onButton(), which notes the flag before it
 * closes the box. Changes of text, captions and size lead to arrange(), which places the children
 * by hand.
 */
#include "ui/widgets/KWMessageBox.h"

#include <QCheckBox>
#include <QGuiApplication>
#include <QLabel>
#include <QPushButton>
#include <QScreen>
#include <QShowEvent>

#include "ui/widgets/KWTools.h"

namespace {

struct ButtonKind {
    int flag;
    const char *caption;
    const char *objectName;
    // Whether a click ends in accept() or in reject(). Callers tell the buttons apart by the flag,
    // since four of them reject.
    bool accepts;
};

const ButtonKind buttonKinds[] = {
    { KWMessageBox::Ok, "确定", "OkBtn", true },
    { KWMessageBox::Yes, "是", "YesBtn", true },
    { KWMessageBox::No, "否", "NoBtn", false },
    { KWMessageBox::Retry, "重试", "RetryBtn", false },
    { KWMessageBox::Close, "关闭", "CloseBtn", false },
    { KWMessageBox::Cancel, "取消", "CancelBtn", false },
};

// Indexed by Icon: a new kind needs its name at the same position. Place 0 belongs to NoIcon and
// is not read.
const char *const iconFiles[] = { "", "information", "warning", "error", "question", "success" };

} // namespace

KWMessageBox::KWMessageBox(QWidget *parent, const QString &title, const QString &text, int buttons,
    int iconKind, Qt::WindowFlags flags, bool remember)
    : KWDialog(parent, flags)
    , m_icon(new QLabel(this))
    , m_text(new QLabel(this))
    , m_remember(new QCheckBox(QStringLiteral("不再提示"), this))
{
    addStyleSheet(this, QStringLiteral("MessageBox/messagebox.qss"));
    m_text->setObjectName(QStringLiteral("messageText"));
    m_text->setFont(themeFont(14));
    m_text->setTextFormat(Qt::PlainText); // texts carry names from documents and servers
    m_text->setTextInteractionFlags(Qt::TextSelectableByMouse); // and paths that are to be opened or run
    m_text->setWordWrap(true);
    m_text->setAlignment(Qt::AlignLeft | Qt::AlignTop);
    m_remember->setVisible(remember);
    resize(dpiScaled(450), dpiScaled(250));
    setButtons(buttons);
    setIconKind(iconKind);
    setTitleAndText(title, text);
}

int KWMessageBox::showMessage(
    QWidget *parent, const QString &title, const QString &text, int buttons, int iconKind)
{
    return KWMessageBox(parent, title, text, buttons, iconKind).exec();
}

void KWMessageBox::tell(QWidget *parent, const QString &text)
{
    showMessage(parent, QStringLiteral("提示"), text, Ok, Information);
}

bool KWMessageBox::ask(QWidget *parent, const QString &question)
{
    return showMessage(parent, QStringLiteral("提示"), question, Yes | No, Question) == Yes;
}

int KWMessageBox::showMessageWithRemember(
    QWidget *parent, const QString &title, const QString &text, bool *remember, int buttons, int iconKind)
{
    KWMessageBox box(parent, title, text, buttons, iconKind, {}, true);
    box.m_remember->setChecked(remember && *remember);
    const int clicked = box.exec();
    if (remember)
        *remember = box.m_remember->isChecked();
    return clicked;
}

void KWMessageBox::setButtons(int buttons)
{
    // The old buttons are gone at once, so this must not be called while one of them is handling
    // its click.
    qDeleteAll(m_buttons);
    m_buttons.clear();
    for (const ButtonKind &kind : buttonKinds) {
        if (!(buttons & kind.flag))
            continue;
        auto *button = new QPushButton(QString::fromUtf8(kind.caption), this);
        button->setObjectName(QString::fromLatin1(kind.objectName));
        button->setCursor(Qt::PointingHandCursor);
        button->setAutoDefault(true);
        connect(button, &QPushButton::clicked, this, [this, flag = kind.flag] { onButton(flag); });
        m_buttons.insert(kind.flag, button);
        button->setVisible(true);
    }
    // Whoever is asked "yes or no" and presses Enter unread has said no. Among three answers the first one is
    // the way that keeps everything.
    const bool refuses = m_buttons.size() == 2 && m_buttons.contains(Yes);
    // The map is sorted by flag: Yes|No makes No the default, Yes|No|Cancel makes it Yes,
    // Ok|Cancel makes it Ok.
    if (!m_buttons.isEmpty())
        setDefaultButton(refuses ? m_buttons.lastKey() : m_buttons.firstKey());
    arrange();
}

void KWMessageBox::setButtonText(int button, const QString &text)
{
    if (QPushButton *known = m_buttons.value(button)) {
        known->setText(text);
        arrange();
    }
}

void KWMessageBox::setDefaultButton(int button)
{
    if (QPushButton *known = m_buttons.value(button)) {
        // Enter goes to an auto-default button that has the focus before it goes to the default
        // one, so both are set.
        known->setDefault(true);
        known->setFocus();
    }
}

void KWMessageBox::setTitleAndText(const QString &title, const QString &text)
{
    setWindowTitle(title);
    m_text->setText(text);
    fitToText();
}

void KWMessageBox::setIconKind(int kind)
{
    const bool known = kind > 0 && kind < int(std::size(iconFiles));
    m_icon->setVisible(known);
    if (!known)
        return;
    const int side = dpiScaled(30);
    QPixmap picture(themeFile(QStringLiteral("MessageBox/%1.png").arg(QString::fromLatin1(iconFiles[kind]))));
    const qreal ratio = devicePixelRatioF();
    picture = picture.scaled(QSize(side, side) * ratio, Qt::KeepAspectRatio, Qt::SmoothTransformation);
    picture.setDevicePixelRatio(ratio);
    m_icon->setPixmap(picture);
}

int KWMessageBox::exec()
{
    m_clicked = 0;
    KWDialog::exec();
    return m_clicked;
}

QString KWMessageBox::question() const { return m_text->text(); }

int KWMessageBox::clickedButton() const { return m_clicked; }

void KWMessageBox::onButton(int flag)
{
    // Noted before closing, so that whoever hears of the end can ask clickedButton().
    m_clicked = flag;
    for (const ButtonKind &kind : buttonKinds) {
        if (kind.flag == flag)
            kind.accepts ? accept() : reject();
    }
}

void KWMessageBox::showEvent(QShowEvent *event)
{
    // Spontaneous events come from the window system, as when a minimised box returns; the answer
    // survives them.
    if (!event->spontaneous())
        m_clicked = 0;
    KWDialog::showEvent(event);
}

void KWMessageBox::resizeEvent(QResizeEvent *event)
{
    KWDialog::resizeEvent(event);
    arrange();
}

// A long text makes the box higher, so that no line of it is lost.
void KWMessageBox::fitToText()
{
    m_text->ensurePolished();
    // 110 and 177 are what arrange() keeps free beside the text and above and below it; change
    // them together. At scale 1 and a width of 450, a text 60 high needs 237 and gets 250; one 200
    // high gets 377 if the screen has room.
    const int needed = m_text->heightForWidth(width() - dpiScaled(110)) + dpiScaled(177);
    const int most = QGuiApplication::primaryScreen()->availableGeometry().height();
    // The inner qMax() keeps the upper bound from falling below the lower one on a low screen.
    resize(width(), qBound(dpiScaled(250), needed, qMax(dpiScaled(250), most)));
    // resize() sends no event at once to a hidden box, and none for an unchanged size, hence the
    // call.
    arrange();
}

void KWMessageBox::arrange()
{
    const int side = dpiScaled(30);
    m_icon->setGeometry(dpiScaled(38), dpiScaled(94), side, side);
    m_text->setGeometry(dpiScaled(88), dpiScaled(103), width() - dpiScaled(110), height() - dpiScaled(177));
    m_remember->adjustSize();
    m_remember->move(dpiScaled(38), innerRect().bottom() + 1 - dpiScaled(46));

    const QRect inner = innerRect();
    int right = inner.right() + 1 - dpiScaled(20);
    const QList<int> flags = m_buttons.keys();
    // From right to left, highest flag first. With R as the inner right edge and two buttons 70
    // wide at scale 1, No stands from R - 90 to R - 20 and Yes from R - 180 to R - 110.
    for (auto flag = flags.crbegin(); flag != flags.crend(); ++flag) {
        QPushButton *button = m_buttons.value(*flag);
        const int captionWidth = button->fontMetrics().horizontalAdvance(button->text()) + dpiScaled(24);
        const int width = qMax(dpiScaled(70), captionWidth);
        const int height = dpiScaled(34);
        button->setGeometry(right - width, inner.bottom() + 1 - dpiScaled(20) - height, width, height);
        right -= width + dpiScaled(20);
    }
}

/*
 * Sends a text and two options to the current child frame as its GoToText command and turns the
 * number that comes back into a message. The frame is looked up for each search, so the dialog
 * follows the user from tab to tab. It keeps no search position of its own.
 */
#include "ui/window/KWFindDialog.h"

#include <QCheckBox>
#include <QGridLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>

#include "ui/widgets/KWTools.h"
#include "ui/window/IKWChildFrame.h"
#include "ui/window/IKWMainWindow.h"

KWFindDialog::KWFindDialog(IKWMainWindow *window)
    : KWDialog(window)
    , m_window(window)
    , m_text(new QLineEdit)
    , m_wholeWord(new QCheckBox(QStringLiteral("全字匹配")))
    , m_caseSensitive(new QCheckBox(QStringLiteral("区分大小写")))
    , m_message(new QLabel)
{
    setWindowTitle(QStringLiteral("查找"));
    auto *previous = new QPushButton(QStringLiteral("上一个"));
    // No connect() names the slots of the two buttons: they pair with the object names by Qt's
    // on_object_signal scheme, so both names must change together.
    previous->setObjectName(QStringLiteral("previousBtn"));
    // Else this button would become the one that Enter presses as soon as it has the focus.
    previous->setAutoDefault(false);
    auto *next = new QPushButton(QStringLiteral("下一个"));
    next->setObjectName(QStringLiteral("nextBtn"));
    next->setDefault(true); // Enter
    m_message->setStyleSheet(QStringLiteral("color: #E81123;"));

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
    // A message belongs to the text that was searched and must not outlast it.
    connect(m_text, &QLineEdit::textChanged, m_message, &QLabel::clear);
}

void KWFindDialog::showEvent(QShowEvent *event)
{
    KWDialog::showEvent(event);
    m_text->setFocus();
    // Typing then replaces the last text, while Enter searches for it again.
    m_text->selectAll();
}

void KWFindDialog::on_previousBtn_clicked() { find(true); }

void KWFindDialog::on_nextBtn_clicked() { find(false); }

void KWFindDialog::find(bool backward)
{
    IKWChildFrame *frame = m_window->currentChildFrame();
    if (!frame || m_text->text().isEmpty())
        return;
    // The arguments follow the parameter order of GoToText(). Of its answers only 1 and 2 have a
    // message; 0 for a hit and -1 for a frame without a view both clear the line.
    const int result = frame
                           ->invoke(QStringLiteral("GoToText"),
                               { m_text->text(), m_wholeWord->isChecked(), m_caseSensitive->isChecked(),
                                   backward, false })
                           .toInt();
    if (result == 1)
        m_message->setText(QStringLiteral("未找到要查找的内容"));
    else if (result == 2)
        m_message->setText(backward ? QStringLiteral("已到文档开头，再次查找将从末尾开始")
                                    : QStringLiteral("已到文档末尾，再次查找将从头开始"));
    else
        m_message->clear();
}

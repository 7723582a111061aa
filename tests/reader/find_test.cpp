/*
 * Tests the find dialog against a fake tab instead of a real document. The fake adds itself to the
 * main window, records the arguments of the searches it is sent and returns a number the test has
 * set beforehand. A click thus runs from the dialog to the current tab and back, and the dialog's
 * labels show what it made of the number. A second test compares where the dialog is when it
 * appears with where it ends up. In both, the dialog is declared after the window and so destroyed
 * before it.
 */
#include <memory>

#include <QCheckBox>
#include <QEvent>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <gtest/gtest.h>

#include "reader/mainframe/KWMainFrameApi.h"
#include "ui/frame/IKWMainWindow.h"
#include "ui/frame/KWChildFrame.h"
#include "ui/view/KWFindDialog.h"

namespace {

class Searched : public KWChildFrame {
public:
    explicit Searched(IKWMainWindow *window)
        : KWChildFrame(window, false)
    {
        window->addChildFrame(this, true);
    }
    QString infoText(int) override { return "a.ofd"; }
    QVariant invoke(const QString &command, const QVariantList &args) override
    {
        if (command == "GoToText")
            asked << args;
        // The new frame has its own otherComes at false, so the frames do not go on making each
        // other.
        if (otherComes)
            new Searched(mainWindow());
        return answer;
    }

    // 0 shows no message, 1 that nothing was found, 2 that the end was reached, or the start when
    // searching backwards.
    int answer = 0;
    bool otherComes = false; // before the answer
    QList<QVariantList> asked;
};

} // namespace

TEST(FindDialog, AsksTheCurrentDocumentOnceAClickAndSaysWhatBecameOfIt)
{
    IKWMainWindow *made = nullptr;
    KWMainFrame_CreateMainWindow(nullptr, false, nullptr, &made);
    const std::unique_ptr<IKWMainWindow> window(made);
    auto *page = new Searched(window.get());
    KWFindDialog dialog(window.get());
    dialog.findChild<QLineEdit *>()->setText("合同");
    dialog.findChildren<QCheckBox *>().at(1)->setChecked(true); // case

    const auto message = [&dialog] {
        QString text;
        for (QLabel *label : dialog.findChildren<QLabel *>())
            text += label->text();
        return text;
    };
    dialog.findChild<QPushButton *>("nextBtn")->click();
    ASSERT_EQ(page->asked.size(), 1);
    // The third value follows the case box; the fourth turns true for the previous button.
    EXPECT_EQ(page->asked[0], (QVariantList{ "合同", false, true, false, false }));
    EXPECT_EQ(message(), "");
    page->answer = 1;
    dialog.findChild<QPushButton *>("previousBtn")->click();
    EXPECT_EQ(page->asked.value(1), (QVariantList{ "合同", false, true, true, false }));
    EXPECT_EQ(message(), "未找到要查找的内容");
    page->answer = 2;
    dialog.findChild<QPushButton *>("nextBtn")->click();
    EXPECT_EQ(message(), "已到文档末尾，再次查找将从头开始");
    dialog.findChild<QPushButton *>("previousBtn")->click();
    EXPECT_EQ(message(), "已到文档开头，再次查找将从末尾开始");
    new Searched(window.get());
    EXPECT_EQ(message(), "") << "another document shows";
    page->otherComes = true;
    // Goes round from the second tab to page, whose answer is still 2 and would show a message had
    // the tab not changed meanwhile.
    window->nextTab();
    dialog.findChild<QPushButton *>("nextBtn")->click();
    EXPECT_EQ(message(), "") << "the answer was for the one before";
}

// Where a window appears.
class Appearance : public QObject {
public:
    QPoint place;
    bool eventFilter(QObject *watched, QEvent *event) override
    {
        // A filter sees the event before the dialog does, so a place that differs from the final
        // one means the dialog moved after it was shown.
        if (event->type() == QEvent::Show)
            place = static_cast<QWidget *>(watched)->pos();
        return false;
    }
};

TEST(FindDialog, StandsBesideTheTextEveryTime)
{
    IKWMainWindow *made = nullptr;
    KWMainFrame_CreateMainWindow(nullptr, false, nullptr, &made);
    const std::unique_ptr<IKWMainWindow> window(made);
    window->show();
    auto *page = new Searched(window.get());
    KWFindDialog dialog(window.get());
    Appearance appearance;
    dialog.installEventFilter(&appearance);
    dialog.showBeside(page);
    const QPoint first = dialog.pos();
    EXPECT_EQ(appearance.place, first) << "it jumps";
    // Ending up to 50 pixels short of the page's right edge still counts as beside.
    EXPECT_GT(dialog.geometry().right(), page->mapToGlobal(page->rect().topRight()).x() - 50);
    dialog.hide();
    dialog.showBeside(page);
    EXPECT_EQ(dialog.pos(), first);
}

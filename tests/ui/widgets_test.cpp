/*
 * Drives single widgets with made-up input and checks what a user, a screen reader or a caller
 * would get from them. Most tests build their widget on the stack, show it, send events and read
 * the state back, so they need a running QApplication. The helpers below send mouse events
 * straight to a widget, or answer a modal box from within its own event loop. Tests that rely on
 * guardAgainstSlips or installAccessibleNames call it before they make their widgets.
 */
#include <gtest/gtest.h>

#include <QAccessible>
#include <QApplication>
#include <QCheckBox>
#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QMainWindow>
#include <QMouseEvent>
#include <QPushButton>
#include <QRadioButton>
#include <QScreen>
#include <QScrollArea>
#include <QStackedWidget>
#include <QScrollBar>
#include <QSpinBox>
#include <QTableWidget>
#include <QTextEdit>
#include <QTimer>
#include <QToolButton>
#include <QVBoxLayout>
#include <QWindow>
#include <QtTest>

#include "ui/widgets/AccessibleNames.h"
#include "ui/widgets/Attendance.h"
#include "ui/widgets/CSmoothPen.h"
#include "ui/widgets/DialogButtons.h"
#include "ui/widgets/KWButton.h"
#include "ui/widgets/KWDialog.h"
#include "ui/widgets/KWDrawPicCtrl.h"
#include "ui/widgets/KWListView.h"
#include "ui/widgets/KWListWidget.h"
#include "ui/widgets/KWMessageBox.h"
#include "ui/widgets/KWNavigationBar.h"
#include "ui/widgets/KWPanelToolBar.h"
#include "ui/widgets/KWTinyTabWidget.h"
#include "ui/widgets/KWTitleBarTabItem.h"
#include "ui/widgets/KWTreeWidget.h"
#include "ui/widgets/PageChoice.h"
#include "ui/widgets/KWTools.h"
#include "ui/widgets/SlipGuard.h"

namespace {

// Sends one event directly, without a window system. Qt names the buttons that are still down
// after the event, so a release carries none in its state.
void mouse(QWidget *widget, QEvent::Type type, const QPoint &at, Qt::MouseButton button = Qt::LeftButton)
{
    const Qt::MouseButtons held = type == QEvent::MouseButtonRelease ? Qt::NoButton
                                                                     : Qt::MouseButtons(button);
    QMouseEvent event(type, at, widget->mapToGlobal(at), button, held, Qt::NoModifier);
    QApplication::sendEvent(widget, &event);
}

// The stop halfway gives the widget two moves, so that one can begin the drag and the next can
// continue it.
void drag(QWidget *widget, const QPoint &from, const QPoint &to)
{
    mouse(widget, QEvent::MouseButtonPress, from);
    mouse(widget, QEvent::MouseMove, (from + to) / 2);
    mouse(widget, QEvent::MouseMove, to);
    mouse(widget, QEvent::MouseButtonRelease, to);
}

// Runs while the next modal box waits.
void whenShown(const std::function<void(KWMessageBox *)> &act)
{
    // The caller is blocked as soon as the box is open, so this has to be called beforehand. The
    // timer then fires in the loop of the box. The act is captured by value because whenShown has
    // long returned by that time.
    QTimer::singleShot(0, [act] { act(qobject_cast<KWMessageBox *>(QApplication::activeModalWidget())); });
}

} // namespace

TEST(Dialog, KeepsTheKeysFromTheWindowBelowIt)
{
    QWidget window;
    window.show();
    KWDialog dialog(&window);
    // Only the window below is blocked, not the whole application.
    dialog.setWindowModality(Qt::WindowModal);
    dialog.show();
    window.activateWindow(); // as a click beside the dialog does
    // Activation may be put right by a later event, so pending ones are handled before the check.
    QApplication::processEvents();
    EXPECT_EQ(QApplication::activeWindow(), &dialog);
}

TEST(Dialog, AButtonFindsWhatIsStillBeingComposed)
{
    QWidget window;
    QLineEdit field(&window);
    QPushButton save(&window);
    save.move(0, 60);
    // Such a button leaves the focus in the field, so no change of focus ends the composing.
    // QLineEdit::text() leaves out what is still being composed, and without further help the slot
    // would read an empty text.
    save.setFocusPolicy(Qt::NoFocus); // as those of ribbons
    window.show();
    field.setFocus();
    QString saved;
    QObject::connect(&save, &QPushButton::clicked, [&] { saved = field.text(); });
    QInputMethodEvent composed("中文", {});
    QApplication::sendEvent(&field, &composed);
    QTest::mouseClick(&save, Qt::LeftButton);
    EXPECT_EQ(saved, "中文");
    // Nothing is being composed any more. If the text were handed in again, the field would hold
    // it twice.
    QTest::mouseClick(&save, Qt::LeftButton);
    EXPECT_EQ(saved, "中文") << "once";
}

TEST(Dialog, WhatIsComposedOverMarkedTextIsTakenBackInOneStep)
{
    QTextEdit field("old words");
    field.selectAll();
    // An input method sends its text anew at each key and empties it before it commits. The first
    // of these events already removes the marked words, and the commit comes as an event of its
    // own.
    for (const char *seen : { "x", "xin", "" }) {
        QInputMethodEvent composed(seen, {});
        QApplication::sendEvent(&field, &composed);
    }
    QInputMethodEvent given;
    given.setCommitString("新");
    QApplication::sendEvent(&field, &given);
    EXPECT_EQ(field.toPlainText(), "新");
    // One step has to undo both the removal of the marked words and the insertion; otherwise the
    // field would be left empty in between.
    field.undo();
    EXPECT_EQ(field.toPlainText(), "old words");
}

TEST(Dialog, WhatIsStillBeingComposedIsTakenBackFirst)
{
    QTextEdit field;
    field.show();
    QTest::keyClicks(&field, "before");
    QInputMethodEvent composed("中文", {});
    QApplication::sendEvent(&field, &composed);
    // The composed text is not yet on the undo stack. Undo must take only that and leave the typed
    // "before" alone, although that is the last step on the stack.
    QTest::keyClick(&field, Qt::Key_Z, Qt::ControlModifier);
    EXPECT_EQ(field.toPlainText(), "before");
    // What was taken back can be had again, now as ordinary text.
    field.redo();
    EXPECT_EQ(field.toPlainText(), "before中文");
}

TEST(Dialog, ItsSecondClickHitsNothingBehindIt)
{
    // Has to be in force before the click that closes the dialog, since what follows is judged by
    // that click.
    guardAgainstSlips();
    QPushButton behind;
    int clicks = 0;
    QObject::connect(&behind, &QPushButton::clicked, [&clicks] { ++clicks; });
    behind.show();
    KWDialog dialog(&behind);
    auto *ok = new QPushButton(&dialog);
    QObject::connect(ok, &QPushButton::clicked, &dialog, &QDialog::accept);
    dialog.show();
    QTest::mouseClick(ok, Qt::LeftButton);
    ASSERT_FALSE(dialog.isVisible());
    // In the first round the double click follows the click on ok and counts nothing; the plain
    // click then makes 1. In the second round the double click follows a click on the same button
    // and makes 2, as wanted.
    for (int wanted = 0; wanted < 2; ++wanted) { // the second one is a click of its own
        QTest::mouseDClick(&behind, Qt::LeftButton);
        // QTest sends only the double press here, and a button reports its click at the release.
        QTest::mouseRelease(&behind, Qt::LeftButton);
        EXPECT_EQ(clicks, 2 * wanted);
        QTest::mouseClick(&behind, Qt::LeftButton);
    }
}

// Nobody tells of double taps.
TEST(Dialog, ItsSecondTapHitsNothingBehindIt)
{
    guardAgainstSlips();
    QPushButton behind, dialog;
    int clicks = 0;
    QObject::connect(&behind, &QPushButton::clicked, [&clicks] { ++clicks; });
    behind.show();
    dialog.show();
    QTouchDevice *const screen = QTest::createTouchDevice();
    // Each touchEvent sends what it has gathered when the temporary object dies at the end of its
    // statement, so press and release arrive as two events. The button does not handle touches
    // itself and gets the mouse events Qt makes of them.
    const auto tap = [screen](QWidget *widget) {
        QTest::touchEvent(widget, screen).press(0, QPoint(5, 5), widget);
        QTest::touchEvent(widget, screen).release(0, QPoint(5, 5), widget);
    };
    tap(&dialog);
    dialog.hide();
    tap(&behind);
    EXPECT_EQ(clicks, 0);
    // After the double click interval a tap stands for itself and has to count.
    QTest::qWait(QApplication::doubleClickInterval() + 50);
    tap(&behind);
    EXPECT_EQ(clicks, 1);
}

TEST(Dialog, TheWheelPassesOverFieldsThatNobodyHasChosen)
{
    guardAgainstSlips();
    QScrollArea area;
    auto *content = new QWidget;
    content->setMinimumHeight(5000);
    QComboBox *field = new QComboBox(content), *chosen = new QComboBox(content);
    for (QComboBox *each : { field, chosen })
        each->addItems({ "all", "odd", "even" });
    area.setWidget(content);
    area.show();
    // A widget gets the focus only in the active window, so this comes before setFocus.
    QApplication::setActiveWindow(&area);
    chosen->setFocus();
    for (QComboBox *each : { field, chosen }) {
        const QPoint place = each->rect().center();
        QWheelEvent turn(place, each->mapToGlobal(place), {}, { 0, -120 }, {}, {}, Qt::NoScrollPhase, false);
        // The event has to look as if it came from the system. sendEvent would clear that mark
        // again, so notify is called directly.
        QSpontaneKeyEvent::setSpontaneous(&turn);
        qApp->notify(each, &turn);
    }
    // The same turn, one notch down, scrolls the area when it meets the field without the focus,
    // and moves the chosen one from "all" to "odd".
    EXPECT_EQ(field->currentText(), "all");
    EXPECT_GT(area.verticalScrollBar()->value(), 0);
    EXPECT_EQ(chosen->currentText(), "odd");
}

TEST(MessageBox, AnswersTheFlagOfTheClickedButtonAndZeroWhenClosed)
{
    whenShown([](KWMessageBox *box) {
        EXPECT_FALSE(box->findChild<QPushButton *>("RetryBtn"));
        box->findChild<QPushButton *>("NoBtn")->click();
    });
    // 0x414000 is 0x400000, 0x10000 and 0x4000 together: cancel, no and yes. There is no button
    // for 0x80000, and "NoBtn" answers with its own flag, 0x10000.
    EXPECT_EQ(KWMessageBox::showMessage(nullptr, "提示", "是否保存？", 0x414000, 4), 0x10000);
    // Closing presses no button, and 0 cannot be mistaken for the flag of one.
    whenShown([](KWMessageBox *box) { box->close(); });
    EXPECT_EQ(KWMessageBox::showMessage(nullptr, "提示", "是否保存？", 0x414000, 4), 0);

    bool remember = false;
    whenShown([](KWMessageBox *box) {
        box->findChild<QCheckBox *>()->setChecked(true);
        box->findChild<QPushButton *>("OkBtn")->click();
    });
    // The tick of the check box comes back through the pointer, apart from the answer.
    EXPECT_EQ(
        KWMessageBox::showMessageWithRemember(nullptr, "提示", "文档已保存", &remember, 0x400, 1), 0x400);
    EXPECT_TRUE(remember);
}

TEST(MessageBox, EnterHarmsNobody)
{
    const int yes = KWMessageBox::Yes, no = KWMessageBox::No, cancel = KWMessageBox::Cancel;
    // Where there are two buttons Enter takes the one that changes nothing; with all three it
    // takes yes. toStdMap gives pairs that can be unpacked, and the map it returns lives as long
    // as the loop.
    for (const auto &[buttons, answer] :
        QMap<int, int>{ { yes | no, no }, { yes | cancel, cancel }, { yes | no | cancel, yes } }.toStdMap()) {
        whenShown([](KWMessageBox *box) { QTest::keyClick(box, Qt::Key_Return); });
        EXPECT_EQ(KWMessageBox::showMessage(nullptr, "提示", "是否删除？", buttons, 0), answer);
    }
}

TEST(MessageBox, OnlyOkAndYesAccept)
{
    // Each box has a single button, so findChild without a name finds the right one. The result
    // tells only accepted or not, while clickedButton keeps the exact flag.
    for (const auto &[flag, accepts] : QMap<int, bool>{ { 0x400, true }, { 0x4000, true }, { 0x10000, false },
             { 0x80000, false },
             { 0x400000, false } }.toStdMap()) {
        KWMessageBox box(nullptr, "提示", "文字", flag);
        box.show();
        box.findChild<QPushButton *>()->click();
        EXPECT_EQ(box.result() == QDialog::Accepted, accepts) << flag;
        EXPECT_EQ(box.clickedButton(), flag);
    }
}

TEST(Dialog, ScrollsOnASmallScreenAndKeepsItsButtonsInSight)
{
    // One content is too high, one too wide and one both, so that each scroll direction is tried
    // alone and together.
    for (const QSize size : { QSize(100, 3000), QSize(5000, 100), QSize(5000, 3000) }) {
        KWDialog dialog;
        auto *content = new QWidget, *large = new QWidget;
        large->setFixedSize(size);
        auto *column = new QVBoxLayout(content);
        column->addWidget(large);
        column->addLayout(newDialogButtons(&dialog, true));
        dialog.setContentWidget(content);
        dialog.show();
        const QSize room = dialog.screen()->availableGeometry().size();
        // Bounding changes nothing only if the dialog is no wider and no higher than the free part
        // of the screen.
        EXPECT_EQ(dialog.size().boundedTo(room), dialog.size());
        const auto *ok = dialog.findChild<QPushButton *>("dlgOK");
        // The button was laid out inside the content, so its corner is mapped into the dialog
        // before the check. It must lie wholly inside, wherever the content is scrolled to.
        EXPECT_TRUE(dialog.rect().contains(QRect(ok->mapTo(&dialog, { 0, 0 }), ok->size())));
        // The content is scrolled and not squeezed.
        EXPECT_EQ(large->size(), size);
        EXPECT_TRUE(content->isVisible());
    }
}

TEST(Dialog, OnASmallScreenEachOfItsPagesHasItsOwnButtons)
{
    KWDialog dialog;
    auto *pages = new QStackedWidget;
    // Both pages bring a button with the same name, so a search by name alone would not tell which
    // page it belongs to.
    for (int page = 0; page < 2; ++page) {
        auto *content = new QWidget;
        content->setMinimumHeight(3000);
        auto *column = new QVBoxLayout(content);
        column->addLayout(newDialogButtons(&dialog, true));
        pages->addWidget(content);
    }
    dialog.setContentWidget(pages);
    dialog.show();
    for (int page = 0; page < 2; ++page) {
        pages->setCurrentIndex(page);
        // A button is visible exactly while the page it descends from is the current one. Had the
        // buttons been moved out of their pages, neither would pass.
        for (const auto *ok : dialog.findChildren<QPushButton *>("dlgOK"))
            EXPECT_EQ(ok->isVisible(), pages->currentWidget()->isAncestorOf(ok)) << page;
    }
}

TEST(Fields, ARememberedPinIsReplacedByTheOneThatIsTyped)
{
    QLineEdit pin;
    pin.setEchoMode(QLineEdit::Password);
    replaceWhole(&pin);
    pin.show();
    pin.setText("123456");
    // A click there would normally put the cursor at the end, and typing would make
    // "123456123456".
    QTest::mouseClick(&pin, Qt::LeftButton, {}, QPoint(pin.width() - 3, 5)); // behind it
    QTest::keyClicks(&pin, "123456");
    EXPECT_EQ(pin.text(), "123456");
    // The cursor goes between 5 and 6 and the 5 is deleted. Only the first key replaces the whole;
    // if each key did so, correcting would be impossible.
    QTest::keyClick(&pin, Qt::Key_Left);
    QTest::keyClick(&pin, Qt::Key_Backspace);
    EXPECT_EQ(pin.text(), "12346") << "what he has typed he can mend";
}

// One process serves the hosts of a user: some show him the reader, others work unseen.
TEST(Dialog, ComesBackWhenTheSessionGoesOnAtASmallerScreen)
{
    KWDialog dialog;
    dialog.show();
    const QRect room = dialog.screen()->availableGeometry();
    // The dialog gets the size of the whole free area and is moved until only a corner of 50 by 50
    // pixels is left inside.
    dialog.setGeometry(room.translated(room.width() - 50, room.height() - 50)); // as it stood on the old one
    // The signal is sent by hand, as the screen does not really change in the test. The dialog
    // must answer it at once, since no events are handled before the check.
    emit dialog.screen()->geometryChanged(room);
    EXPECT_TRUE(room.contains(dialog.geometry())) << dialog.x() << ',' << dialog.y();
}

TEST(Attendance, ACallOverAnUnseenWindowTakesNoQuestionFromAnotherWindowsUser)
{
    QWidget unseen, seen;
    // Qt counts this window as visible although nothing appears on the screen.
    unseen.setAttribute(Qt::WA_DontShowOnScreen);
    seen.setAttribute(Qt::WA_ShowWithoutActivating);
    unseen.show();
    seen.show();
    // Holds until the end of the test. The checks before and after the loop show that the call
    // decides only while its own code runs.
    const HostCall call(&unseen);
    EXPECT_EQ(windowInFront(), &unseen);
    QEventLoop waiting;
    QWidget *meanwhile = nullptr;
    // Runs in the nested loop, where events of other windows are handled, too. A question that
    // comes up then belongs to the window that can be seen.
    QTimer::singleShot(0, [&] {
        meanwhile = windowInFront();
        waiting.quit();
    });
    waiting.exec();
    EXPECT_EQ(meanwhile, &seen);
    EXPECT_EQ(windowInFront(), &unseen);
}

TEST(ScreenReader, HearsWhatPicturesStandFor)
{
    installAccessibleNames();
    KWButton button;
    button.setToolTip("书签");
    QToolButton tool;
    tool.setToolTip("向前翻");
    QLineEdit page;
    page.setToolTip("页码");
    KWNavigationBar tabs;
    KWTitleBarTabItem *first = tabs.addItem(nullptr, "a.ofd", ""),
                      *second = tabs.addItem(nullptr, "b.ofd", "");
    tabs.setCurrentItem(first);
    // Asks for the name in the way a screen reader does, not through the widget's own property.
    const auto nameOf = [](QWidget *widget) {
        return QAccessible::queryAccessibleInterface(widget)->text(QAccessible::Name).toStdString();
    };
    QToolButton hand;
    hand.setText("手型(&H)");
    hand.setCheckable(true);
    QSignalSpy clicks(&hand, &QToolButton::clicked);
    QAccessibleInterface *held = QAccessible::queryAccessibleInterface(&hand);
    // The "&" marks the shortcut letter and is not read out.
    EXPECT_EQ(nameOf(&hand), "手型(H)");
    // Takes the first action the button offers, whatever its name. It has to emit clicked as well
    // as change the state, or whatever is connected to the button would not happen.
    held->actionInterface()->doAction(held->actionInterface()->actionNames().value(0));
    EXPECT_EQ(clicks.count(), 1) << "what it stands for is done, too";
    EXPECT_TRUE(held->state().checked);
    EXPECT_EQ(nameOf(&button), "书签");
    EXPECT_EQ(nameOf(&tool), "向前翻");
    EXPECT_EQ(nameOf(&page), "页码");
    EXPECT_EQ(nameOf(second), "b.ofd");
    QAccessibleInterface *tab = QAccessible::queryAccessibleInterface(second);
    EXPECT_FALSE(tab->state().selected);
    // Pressing selects the tab, although the widget is no button to Qt.
    tab->actionInterface()->doAction(QAccessibleActionInterface::pressAction());
    EXPECT_TRUE(tab->state().selected);
}

TEST(Keyboard, TabLeavesATable)
{
    KWDialog dialog;
    auto *content = new QWidget;
    auto *column = new QVBoxLayout(content);
    auto *table = new QTableWidget(3, 2);
    auto *button = new QPushButton("合并");
    column->addWidget(table);
    column->addWidget(button);
    dialog.setContentWidget(content);
    dialog.show();
    table->setFocus();
    // A QTableWidget would by itself use Tab to go to the next cell, and the keyboard could hardly
    // get out of it.
    QTest::keyClick(table, Qt::Key_Tab);
    EXPECT_EQ(dialog.focusWidget(), button);
}

TEST(Keyboard, TheMenuKeyAsksForTheMenuOfTheCurrentRow)
{
    KWTreeWidget tree;
    for (const char *name : { "a", "b", "c" })
        new QTreeWidgetItem(&tree, { name });
    tree.resize(200, 200);
    tree.show();
    tree.setCurrentItem(tree.topLevelItem(1));
    QSignalSpy asked(&tree, &QWidget::customContextMenuRequested);
    // The event brings a point that has nothing to do with the current row. The tree has to
    // replace it with one inside that row.
    QContextMenuEvent key(QContextMenuEvent::Keyboard, QPoint(5, 5), tree.mapToGlobal(QPoint(5, 5)));
    QApplication::sendEvent(&tree, &key);
    ASSERT_EQ(asked.size(), 1);
    // The point is read in the coordinates of the viewport, as itemAt expects.
    EXPECT_EQ(tree.itemAt(asked[0][0].toPoint()), tree.topLevelItem(1));
}

TEST(PanelToolBar, FitsALowScreen)
{
    KWPanelToolBar bar;
    // Ten buttons of 28 pixels need 280 one below the other, more than the 200 the bar gets.
    for (int i = 0; i < 10; ++i) {
        auto *button = new KWButton;
        button->setButtonSize(28, 28);
        bar.addButton(button);
    }
    bar.resize(45, 200);
    bar.show();
    for (const KWButton *button : bar.findChildren<KWButton *>())
        EXPECT_LE(button->geometry().bottom(), 200);
}

TEST(ScreenReader, HearsWhatStandsBeforeAField)
{
    installAccessibleNames();
    KWDialog dialog;
    auto *content = new QWidget;
    auto *row = new QHBoxLayout(content);
    auto *choice = new QComboBox;
    auto *inner = new QWidget;
    auto *size = new QSpinBox, *other = new QSpinBox;
    auto *cell = new QHBoxLayout(inner);
    // Two fields share one cell of the outer row with a dash between them. The dash is the nearest
    // label of the second field but says nothing, so both take the name from the label before the
    // cell.
    cell->addWidget(size);
    cell->addWidget(new QLabel("-"));
    cell->addWidget(other);
    auto *pages = new QLineEdit("1");
    for (QWidget *part : QList<QWidget *>{
             new QLabel("类型"), choice, new QLabel("大小"), inner, new QRadioButton("页面"), pages })
        row->addWidget(part);
    dialog.setContentWidget(content);
    dialog.show();
    const auto nameOf = [](QWidget *widget) {
        return QAccessible::queryAccessibleInterface(widget)->text(QAccessible::Name).toStdString();
    };
    EXPECT_EQ(nameOf(size), "大小");
    EXPECT_EQ(nameOf(other), "大小");
    // A radio button before a field can name it just as a label does.
    EXPECT_EQ(nameOf(pages), "页面");
    // Here the label is reached through a relation, not through the name of the box itself.
    const auto labels = QAccessible::queryAccessibleInterface(choice)->relations(QAccessible::Label);
    ASSERT_EQ(labels.size(), 1);
    EXPECT_EQ(labels[0].first->text(QAccessible::Name), "类型");

    // With no label at all, the title of the dialog tells what its only field is for.
    KWDialog asksOneThing;
    asksOneThing.setWindowTitle("查找");
    auto *text = new QLineEdit;
    asksOneThing.setContentWidget(text);
    asksOneThing.show();
    EXPECT_EQ(nameOf(text), "查找");
}

TEST(ScreenReader, HearsWhatAListIs)
{
    installAccessibleNames();
    // A label directly above names the list. One that shares its row with a field belongs to that
    // field, and a whole sentence is an instruction, so in these cases and without any label the
    // title of the dialog is used.
    const struct {
        const char *name;
        std::function<void(QVBoxLayout *)> addAbove;
    } cases[] = {
        { "最近使用", [](QVBoxLayout *column) { column->addWidget(new QLabel("最近使用")); } },
        { "合并",
            [](QVBoxLayout *column) {
                auto *row = new QHBoxLayout;
                row->addWidget(new QLabel("类型"));
                row->addWidget(new QComboBox);
                column->addLayout(row);
            } },
        { "合并", [](QVBoxLayout *column) { column->addWidget(new QLabel("请添加文件，再点合并。")); } },
        { "合并", [](QVBoxLayout *) {} },
    };
    for (const auto &example : cases) {
        KWDialog dialog;
        dialog.setWindowTitle("合并");
        auto *content = new QWidget;
        auto *column = new QVBoxLayout(content);
        example.addAbove(column);
        auto *table = new QTableWidget(3, 2);
        column->addWidget(table);
        dialog.setContentWidget(content);
        dialog.show();
        // The property itself is read, so the name must have been set by the time the dialog is
        // shown.
        EXPECT_EQ(table->accessibleName().toStdString(), example.name);
    }
    KWTinyTabWidget tabs;
    auto *page = new QWidget;
    auto *fonts = new QTableWidget(3, 2, page);
    tabs.addTab(page, "字体");
    tabs.show();
    // On a tab page the title of the tab comes first.
    EXPECT_EQ(fonts->accessibleName(), "字体");
}

TEST(ScreenReader, FindsTheWindowRoundItsParts)
{
    installAccessibleNames();
    QWidget window;
    auto *part = new QMainWindow(&window);
    // A QMainWindow makes itself a window even with a parent; this turns it into a part of the one
    // around it. A reader that took it for a window would stop there.
    part->setWindowFlags(Qt::Widget);
    QPushButton button("OK"); // known before it has a place
    const auto roleOf = [](QWidget *widget) { return QAccessible::queryAccessibleInterface(widget)->role(); };
    EXPECT_EQ(roleOf(&button), QAccessible::PushButton);
    EXPECT_EQ(roleOf(&window), QAccessible::Window);
    EXPECT_EQ(roleOf(part), QAccessible::Client);
    QWidget notice;
    // The property alone changes the role, so any widget can become a notification.
    notice.setProperty("speaksUp", true);
    EXPECT_EQ(roleOf(&notice), QAccessible::Notification);
}

TEST(TabStrip, NoTitleShowsThroughTheButtonForAllTabs)
{
    KWNavigationBar bar;
    // Nine titles of thirty wide letters cannot fit into 300 pixels, so the button for all tabs
    // has to appear.
    for (int i = 0; i < 9; ++i)
        bar.addItem(nullptr, QString(30, 'W'), "");
    bar.resize(300, 36);
    bar.setCurrentItem(bar.itemAt(0));
    bar.show();
    auto *button = bar.findChild<QToolButton *>();
    ASSERT_FALSE(button->isHidden());
    const QRect place = button->geometry();
    // The place is noted first; then the bar is grabbed without the button to see what lies
    // beneath it.
    button->hide();
    const QImage below = bar.grab(place).toImage();
    // Along the middle row, where letters would stand, each pixel must equal the first. A single
    // differing one means that a title runs under the button.
    for (int x = 0; x < below.width(); ++x)
        ASSERT_EQ(below.pixel(x, below.height() / 2), below.pixel(0, 0)) << x;
}

TEST(TabStrip, ATabStaysWhenTheAnswerIsNo)
{
    KWNavigationBar bar;
    QWidget frames[3];
    for (QWidget &frame : frames)
        bar.addItem(&frame, "文档", QString());
    bar.setCurrentItem(bar.itemAt(1));
    bool allow = false;
    // The slot answers through the reference, and removeItem goes by what it finds there
    // afterwards.
    QObject::connect(&bar, &KWNavigationBar::tabRemovedChanged, [&](int, bool &remove) { remove = allow; });
    EXPECT_FALSE(bar.removeItem(bar.itemAt(1)));
    EXPECT_EQ(bar.count(), 3);
    allow = true;
    EXPECT_TRUE(bar.removeItem(bar.findItem(&frames[1])));
    EXPECT_FALSE(bar.findItem(&frames[1]));
    // Of the frames 0, 1 and 2 the middle one is gone, so 2 follows. When that goes as well
    // nothing comes after it, and 0 is chosen.
    EXPECT_EQ(bar.currentItem()->frame(), &frames[2]) << "the next one takes its place";
    EXPECT_TRUE(bar.removeItem(bar.currentItem()));
    EXPECT_EQ(bar.currentItem()->frame(), &frames[0]);
}

TEST(PictureList, ADraggedRowTellsItsNewPlaceAndThenClicks)
{
    struct Case {
        int from, overY, dropRow;
    };
    KWListWidget list;
    list.resize(200, 420);
    // Four rows of 100 pixels fit into the height of 420, so nothing scrolls during a drag.
    for (int row = 0; row < 4; ++row)
        (new QListWidgetItem(QString::number(row + 1), &list))->setSizeHint(QSize(150, 100));
    list.show();
    int clicks = 0;
    QObject::connect(&list, &QListWidget::clicked, [&](const QModelIndex &) { ++clicks; });
    const auto middle = [&list](int row) { return list.visualItemRect(list.item(row)).center(); };
    // Row 3 let go 30 pixels above the middle of row 1 goes before it: 1. Row 0 let go 30 below
    // that middle goes after it: 2. Row 1 moved by 10 within itself has no new place: -1.
    for (const Case &c : { Case{ 3, -30, 1 }, Case{ 0, 30, 2 }, Case{ 1, 10, -1 } }) {
        const int over = c.dropRow < 0 ? c.from : 1;
        drag(list.viewport(), middle(c.from), middle(over) + QPoint(0, c.overY));
        EXPECT_EQ(list.dragSourceRow(), c.from);
        EXPECT_EQ(list.dropRow(), c.dropRow) << c.from;
        // The rows of the last drag stay readable until they are cleared.
        list.clearDrag();
    }
    // Each drag ends in one click, even the one that moved nothing.
    EXPECT_EQ(clicks, 3);
    EXPECT_EQ(list.dragSourceRow(), -1);
}

TEST(PictureList, DropsPicturesThatCannotBeSeenAndMovesTheFrame)
{
    KWListWidget list;
    list.resize(200, 420);
    QPixmap picture(10, 10);
    for (int row = 0; row < 20; ++row) {
        auto *item = new QListWidgetItem(QIcon(picture), QString::number(row + 1), &list);
        item->setSizeHint(QSize(150, 195));
        list.setThumbSize(row, QSize(119, 169));
    }
    // The frame covers the whole picture, so a press in the middle of the row falls into it.
    list.item(0)->setData(KWListWidget::FrameRole, QRect(0, 0, 119, 169));
    list.show();
    list.updateVisibleItems();
    // Rows of 195 pixels begin at 0, 195 and 390, and the next at 585 is below the height of 420.
    // So rows 0 to 2 keep their pictures and row 3 loses its own.
    EXPECT_EQ(list.visibleItems().size(), 3);
    EXPECT_FALSE(list.item(2)->icon().isNull());
    EXPECT_TRUE(list.item(3)->icon().isNull());

    QPoint moved;
    // The moves come in steps, so they are added up. Dragging the frame must not also count as
    // dragging the row.
    QObject::connect(&list, &KWListWidget::moveItem, [&](const QPoint &delta) { moved += delta; });
    const QPoint from = list.visualItemRect(list.item(0)).center();
    drag(list.viewport(), from, from + QPoint(7, 20));
    EXPECT_EQ(moved, QPoint(7, 20));
    EXPECT_EQ(list.dragSourceRow(), -1);
}

TEST(FoldingList, DeeplyNestedTextIsCutOff)
{
    QString xml = "<root><layout>";
    // The nodes are never closed, so the text is both very deep and incomplete. A reader that
    // followed it all the way down could run out of stack.
    for (int i = 0; i < 100000; ++i)
        xml += "<Node label=\"a\" collapse=\"0\">";
    KWListView view;
    view.readDataString(xml);
    int depth = 0;
    // Each node has one child at most, so following the first child gives the full depth.
    for (QTreeWidgetItem *item = view.findChild<QTreeWidget *>()->topLevelItem(0); item;
         item = item->child(0))
        ++depth;
    EXPECT_LE(depth, 65);
}

TEST(SmoothPen, TheOutlineHasTheStrokesWidthAndReachesItsEnd)
{
    struct Pen : CSmoothPen {
        int moves = 0, curves = 0, passes = 0;
        // The limits start beyond any real coordinate, so the first point sets them. Only the end
        // points of the curves are counted, not their control points.
        float top = 1e9f, bottom = -1e9f, right = -1e9f;
        void onPassBegin() override { ++passes; }
        void onMoveTo(float, float) override { ++moves; }
        void onCubicTo(float, float, float, float, float x, float y) override
        {
            ++curves;
            top = std::min(top, y);
            bottom = std::max(bottom, y);
            right = std::max(right, x);
        }
    } pen;
    pen.beginStroke(0, 50, 1);
    pen.addPoint(5, 50, 1);
    pen.flush();
    EXPECT_EQ(pen.moves, 0) << "two points are no stroke yet";
    for (int i = 2; i < 30; ++i)
        pen.addPoint(i * 5, 50, 1);
    pen.flush();
    EXPECT_EQ(pen.moves, 28); // one piece for each point but the first two, the last one with a point
    // Of the 28 pieces 27 have four curves and the last has three, which makes 111.
    EXPECT_EQ(pen.curves, 27 * 4 + 3);
    // The points all lie at 50, so the distance from top to bottom is the width of the stroke
    // alone.
    EXPECT_NEAR(pen.bottom - pen.top, 4.2, 0.01);
    // The last point has i = 29 and lies at 5 * 29 = 145.
    EXPECT_NEAR(pen.right, 145, 0.01);
    EXPECT_EQ(pen.passes, 3);
}

TEST(SignaturePad, KeepsWhatWasWrittenWithItsPlace)
{
    KWDrawPicCtrl pad;
    pad.resize(200, 100);
    pad.setPenColor(Qt::red);
    mouse(&pad, QEvent::MouseButtonPress, QPoint(20, 50));
    for (int x = 25; x <= 120; x += 5)
        mouse(&pad, QEvent::MouseMove, QPoint(x, 50));
    mouse(&pad, QEvent::MouseButtonRelease, QPoint(125, 50));
    const QRect drawn = pad.drawnRect();
    // The limits leave a few pixels for the width and the soft edge of the line around the path
    // from 20 to 125.
    EXPECT_NEAR(drawn.left(), 19, 3);
    EXPECT_NEAR(drawn.right(), 125, 3);
    EXPECT_LE(drawn.height(), 7);
    const QImage picture = pad.picture().toImage();
    EXPECT_EQ(picture.size(), QSize(200, 100));
    EXPECT_EQ(picture.pixelColor(70, 50), QColor(Qt::red));
    // Thirty pixels above the line nothing was drawn, and the picture must be transparent there,
    // not white.
    EXPECT_EQ(picture.pixelColor(70, 20).alpha(), 0);
    pad.clearStrokes();
    EXPECT_TRUE(pad.drawnRect().isEmpty());
    EXPECT_EQ(pad.picture().toImage().pixelColor(70, 50).alpha(), 0);
}

TEST(Dialog, KnowsItsPlaceWhenTheWindowManagerNamesTheCornerFirst)
{
    KWDialog dialog;
    dialog.resize(300, 200);
    dialog.show();
    const QPoint place = dialog.pos();
    // If the dialog stood at the corner anyway, the next check could not fail.
    ASSERT_NE(place, QPoint());
    // Stands for the false corner that is reported first. The dialog must keep its place, yet take
    // over the later 9, 9, so the corner cannot simply be told by its being a change.
    dialog.windowHandle()->setPosition(0, 0);
    QTest::qWait(20);
    EXPECT_EQ(dialog.pos(), place);
    dialog.windowHandle()->setPosition(9, 9); // the user
    QTest::qWait(20);
    EXPECT_EQ(dialog.pos(), QPoint(9, 9));
}

TEST(Widgets, WhoChoosesSomePagesTypesThemAtOnce)
{
    for (const bool byField : { false, true }) {
        PageChoice choice(9, 1);
        choice.show();
        // Without an active window no widget has the focus, and the keys below would have no
        // receiver.
        ASSERT_TRUE(QTest::qWaitForWindowActive(&choice));
        QWidget *const clicked = byField ? choice.findChild<QLineEdit *>()
                                         : choice.findChild<QWidget *>("partPage");
        QTest::mouseClick(clicked, Qt::LeftButton, {}, { 5, 5 });
        ASSERT_TRUE(QApplication::focusWidget());
        // The keys go to whatever has the focus after the click. With "partPage" this works only
        // if the click has handed the focus on to the field.
        QTest::keyClicks(QApplication::focusWidget(), "2-4");
        EXPECT_EQ(choice.pages(), "2-4") << byField;
    }
}

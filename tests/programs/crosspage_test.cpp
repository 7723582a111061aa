/*
 * Checks how splitSeal() shares a seal out in percent among the pages of a plan, first by a table
 * of plans and then through the settings window. The window takes a JSON request, is driven here
 * through its named fields and buttons, and answers in JSON. It keeps the user's choice for the
 * next window, so the parts of the second test build on each other and must stay in order.
 */
#include <gtest/gtest.h>

#include <QAbstractButton>
#include <QLineEdit>
#include <QtTest>

#include "programs/ySealCrossPageSet/ySealCrossPageSetMainWnd.h"

namespace {

// A split without shares gives the first six characters of its error, just as many as each of the
// two expected messages has.
QString textOf(const SealSplit &split)
{
    QStringList parts;
    for (const PageShare &share : split.shares)
        parts.append(QStringLiteral("%1:%2").arg(share.page).arg(share.percent));
    return parts.isEmpty() ? split.error.left(6) : parts.join(' ');
}

void type(const ySealCrossPageSetMainWnd &window, const char *field, const QString &text)
{
    auto *edit = window.findChild<QLineEdit *>(field);
    edit->selectAll();
    QTest::keyClicks(edit, text);
}

void click(const ySealCrossPageSetMainWnd &window, const char *button)
{
    window.findChild<QAbstractButton *>(button)->click();
}

} // namespace

TEST(SealSplit, sharesASealOutAmongThePages)
{
    const char *const first = "首页占印章比", *const share = "比例分配失败";
    // What does not divide goes to the first pages, one percent each: three pages get 34, 33 and
    // 33. A rest of pages may join the last cycle: 10 pages in cycles of 4 make 4 and 6, while 5
    // in cycles of 3 make 3 and 2. One page alone, or 100 pages at 1 percent each, cannot be
    // shared evenly.
    const struct {
        SealPlan plan;
        const char *expected;
    } cases[] = {
        { { 1, AllPages, TwoSides, 30, 0 }, "0:30 1:70" },
        { { 1, AllPages, TwoSides, 3, 0 }, first },
        { { 1, AllPages, TwoSides, 97, 0 }, first },
        { { 100, AllPages, Even, 0, 0 }, share },
        { { 1, AllPages, Even, 0, 0 }, share },
        { { 1, EvenPages, Even, 0, 0 }, share },
        { { 7, OddPages, Even, 0, 0 }, "1:25 3:25 5:25 7:25" },
        { { 7, EvenPages, Even, 0, 0 }, "2:34 4:33 6:33" },
        { { 4, AllPages, FirstThenEven, 40, 0 }, "1:40 2:20 3:20 4:20" },
        { { 1, AllPages, FirstThenEven, 40, 0 }, share },
        { { 10, AllPages, FirstThenCycles, 40, 2 }, "1:40 2:30 3:30 4:40 5:30 6:30 7:40 8:20 9:20 10:20" },
        { { 4, AllPages, FirstThenCycles, 40, 5 }, share },
        { { 30, AllPages, FirstThenCycles, 4, 20 }, share },
        { { 9, AllPages, FirstThenCycles, 40, 0 }, share },
        { { 5, AllPages, EvenCycles, 0, 3 }, "1:34 2:33 3:33 4:50 5:50" },
        { { 10, AllPages, EvenCycles, 0, 3 }, "1:34 2:33 3:33 4:34 5:33 6:33 7:25 8:25 9:25 10:25" },
        { { 10, AllPages, EvenCycles, 0, 4 }, "1:25 2:25 3:25 4:25 5:17 6:17 7:17 8:17 9:16 10:16" },
        { { 30, AllPages, EvenCycles, 0, 20 }, share },
        { { 3, AllPages, EvenCycles, 0, 4 }, share },
        { { 3, AllPages, EvenCycles, 0, 1 }, share },
    };
    for (const auto &row : cases)
        EXPECT_EQ(textOf(splitSeal(row.plan)), row.expected)
            << row.plan.pageCount << " pages, way " << row.plan.way << ", " << row.plan.cyclePages;
}

TEST(CrossPageSettings, answerTheUsersChoiceAndKeepIt)
{
    const QByteArray request
        = R"({"ymUnit":"ymSealCrossPageWndSet","param":{"pageCount":10,"pageRange":0,"OneSide":0}})";
    {
        ySealCrossPageSetMainWnd window(request);
        type(window, "pEditTwoSideFirst", "40");
        click(window, "dlgOK");
        EXPECT_EQ(window.reply(),
            R"({"ret":0,"data":{"pageRange":0,"OneSide":0,"FirstSideScale":40,"OneSideSplit":"0-0.400000,1-0.600000,"}})");
    }
    {
        ySealCrossPageSetMainWnd window(request);
        type(window, "pEditTwoSideFirst", "");
        // An empty text sends no keys and leaves the old one selected, so Delete has to clear it;
        // the reply then says 0.
        QTest::keyClick(window.findChild<QLineEdit *>("pEditTwoSideFirst"), Qt::Key_Delete);
        click(window, "pRadioRangeEven");
        type(window, "pEditStrategy4Pages", "2"); // typing there chooses it
        click(window, "dlgOK");
        // The five even pages go in cycles of 2; the one left over joins the second cycle, which
        // shares out 34, 33 and 33.
        EXPECT_EQ(window.reply(),
            R"({"ret":0,"data":{"pageRange":2,"OneSide":1,"FirstSideScale":0,"OneSideSplit":"2-0.500000,4-0.500000,6-0.340000,8-0.330000,10-0.330000,"}})");
    }
    ySealCrossPageSetMainWnd window({}); // as it was left
    EXPECT_TRUE(window.findChild<QAbstractButton *>("pRadioStrategy4")->isChecked());
    EXPECT_TRUE(window.findChild<QAbstractButton *>("pRadioRangeEven")->isChecked());
    EXPECT_EQ(window.findChild<QLineEdit *>("pEditStrategy4Pages")->text(), "2");
    // Two sides unchecks the strategy, and coming back must find the same one again.
    click(window, "pRadioTwoSide");
    EXPECT_FALSE(window.findChild<QAbstractButton *>("pRadioStrategy4")->isChecked());
    click(window, "pRadioOneSide");
    EXPECT_TRUE(window.findChild<QAbstractButton *>("pRadioStrategy4")->isChecked());
    click(window, "dlgClose");
    EXPECT_EQ(window.reply(), R"({"ret":1})");
}

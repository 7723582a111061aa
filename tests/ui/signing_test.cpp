/*
 * Checks what a user enters and is told when sealing and verifying: page ranges, the split of a
 * seal across pages, the choice of a seal, and the verdicts on signatures. Most tests run a table
 * of cases through one function or widget and compare the answer or the shown text. The last ones
 * check how a computer is told from others, first on a made-up tree of disks and then on the
 * machine at hand.
 */
#include <gtest/gtest.h>

#include <QDir>
#include <QApplication>
#include <QLabel>
#include <QListWidget>
#include <QProxyStyle>
#include <QSignalSpy>
#include <QtTest>
#include <QTemporaryDir>

#include "ui/signing/CrossPageSettings.h"
#include "ui/signing/KWComputerInfo.h"
#include "ui/signing/KWSignVerifyResultDlg.h"
#include "ui/signing/PageRangeEdit.h"
#include "ui/signing/VerdictBar.h"
#include "ui/widgets/KWPictureStrip.h"

TEST(Sealing, PageRanges)
{
    // All are judged for a document of 8 pages, so 8 is the last good number and 9 is out. A range
    // may be one page long but not run backwards, and the last number is too big for a 32-bit int.
    const struct {
        const char *text;
        bool good;
    } cases[] = { { "1", true }, { "1,3,5-8", true }, { "8", true }, { "5-5", true }, { "", false },
        { "0", false }, { "9", false }, { "5-3", false }, { "1,,2", false }, { "1-", false }, { "-2", false },
        { ",1", false }, { "1,", false }, { "all", false }, { "99999999999", false } };
    for (const auto &each : cases)
        EXPECT_EQ(isPageRange(each.text, 8), each.good) << each.text;

    PageRangeEdit field;
    // Typed one character at a time, as by hand. Full-width digits, dashes and commas turn into
    // plain ones, the 、 into a comma, and the x is refused without stopping what follows.
    for (const QChar typed : QStringLiteral("1，3－５、x7"))
        field.insert(typed);
    EXPECT_EQ(field.text(), "1,3-5,7") << "as an input method for Chinese has it";
}

// Who reads of one bad seal alone takes the doubtful one for good.
TEST(Verifying, TheBarCountsAllSealsThatAreNotGood)
{
    // Gives the text of all labels together, so it does not matter which of them holds which part.
    const auto said = [](const QVector<int> &states) {
        QVector<stSignVerifyInfo> reports(states.size());
        for (int i = 0; i < states.size(); ++i)
            reports[i].status = states[i];
        VerdictBar bar;
        bar.showVerdict(reports, reports.size(), QString());
        QString text;
        for (const QLabel *label : bar.findChildren<QLabel *>())
            text += label->text();
        return text;
    };
    // Two of three are not good, so the bar names the number and then the worst. With a single one
    // there is nothing to rank, and the text goes on after the colon.
    const QString mixed = said({ SignatureDoubtful, SignatureInvalid, SignatureValid });
    EXPECT_TRUE(mixed.contains("2 个需要注意，最严重的是")) << qPrintable(mixed);
    EXPECT_TRUE(said({ SignatureValid, SignatureDoubtful }).contains("1 个需要注意："));
}

TEST(Sealing, CrossPageSettingsFitTheDocumentOrNot)
{
    // Each entry of split is one part of the seal with its share. With oddOrEven 1 the pages 1, 3
    // and so on count: 3 pages give the two that are needed, 2 give only one. With 2 it is pages 2
    // and 4, so it takes 4. With oneSide 1 two parts do not do for 3 pages, but three do.
    const struct {
        int oddOrEven, oneSide;
        const char *split;
        int pages;
        bool fit;
    } cases[] = {
        { 0, 0, "0-0.5,1-0.5,", 2, true },
        { 0, 0, "0-0.5,1-0.5,", 1, false },
        { 1, 0, "0-0.5,1-0.5,", 3, true },
        { 1, 0, "0-0.5,1-0.5,", 2, false },
        { 2, 0, "0-0.5,1-0.5,", 3, false },
        { 2, 0, "0-0.5,1-0.5,", 4, true },
        { 0, 1, "0-0.5,1-0.5,", 2, true },
        { 0, 1, "0-0.5,1-0.5,", 3, false },
        { 0, 1, "0-0.4,1-0.3,2-0.3,", 3, true },
    };
    for (const auto &each : cases) {
        CrossPageSettings settings;
        settings.oddOrEven = each.oddOrEven;
        settings.oneSide = each.oneSide;
        settings.split = each.split;
        EXPECT_EQ(settings.fits(each.pages), each.fit) << each.split << " on " << each.pages;
    }
}

// Some desktops let a single click do what elsewhere takes two.
TEST(Sealing, OneClickOnASealOnlyChoosesIt)
{
    // Answers yes to the question whether one click activates an item and leaves the other hints
    // to the base style.
    struct SingleClick : QProxyStyle {
        int styleHint(StyleHint hint, const QStyleOption *option, const QWidget *widget,
            QStyleHintReturn *data) const override
        {
            return hint == SH_ItemView_ActivateItemOnSingleClick
                ? 1
                : QProxyStyle::styleHint(hint, option, widget, data);
        }
    };
    // The application takes over the style and uses it for all widgets, so it must be replaced at
    // the end or later tests would run with it.
    QApplication::setStyle(new SingleClick);
    KWPictureStrip strip;
    strip.add(QImage(), QSizeF(), "one");
    strip.add(QImage(), QSizeF(), "two");
    strip.show();
    QSignalSpy confirmed(&strip, &KWPictureStrip::confirmed);
    auto *list = strip.findChild<QListWidget *>();
    // In coordinates of the viewport, which is why the clicks go there and not to the list.
    const QPoint second = list->visualItemRect(list->item(1)).center();
    QTest::mouseClick(list->viewport(), Qt::LeftButton, {}, second);
    EXPECT_EQ(strip.current(), 1);
    EXPECT_EQ(confirmed.size(), 0);
    QTest::mouseDClick(list->viewport(), Qt::LeftButton, {}, second);
    EXPECT_EQ(confirmed.size(), 1);
    QApplication::setStyle(QStringLiteral("fusion"));
}

// Each signature has its row, also one that nobody can read; the words are those of the check.
TEST(Verdicts, OneForEachSignature)
{
    // unreadable and twice get no status and no seal name; they stay as a new report is.
    stSignVerifyInfo good, changed, unreadable, unknown, twice;
    good.status = 1;
    good.sealName = "公章";
    good.message = "该签章有效";
    changed.status = 3;
    changed.sealName = "合同章";
    changed.message = "内容被改过";
    unreadable.message = "证书过期";
    unknown.status = 2; // nothing speaks against it
    unknown.isUnconfirmed = true;
    unknown.message = "签章有效，证书有效性未知";
    twice.message = "签章无效，原文已被修改";
    KWSignVerifyResultDlg dialog(true, nullptr);
    // The dialog lives on the stack, so it must not delete itself when closed.
    dialog.setAttribute(Qt::WA_DeleteOnClose, false);
    // Without signatures there is nothing to show, and the dialog says so by its result.
    EXPECT_FALSE(dialog.setSignatures({}));
    ASSERT_TRUE(dialog.setSignatures({ good, changed, unreadable, unknown, twice }));
    auto *list = dialog.findChild<QListWidget *>();
    ASSERT_EQ(list->count(), 5);
    EXPECT_EQ(list->item(2)->text(), "未知印章");
    // In the order of the rows. A changed document gets a fixed sentence instead of its message.
    // The message of unreadable is put after 签章无效， while that of twice already begins so and does
    // not get it a second time.
    const char *const said[] = { "该签章有效", "签章无效，受该签章保护的文档内容被篡改！",
        "签章无效，证书过期",
        "签章后，受保护的内容未被修改。但本机不认识制章或发证的机构，无法确认是谁签的。"
        "如需确认，请联系印章管理员添加该机构的证书，然后重新验证。",
        "签章无效，原文已被修改" };
    for (int i = 0; i < 5; ++i) {
        list->setCurrentRow(i);
        EXPECT_EQ(dialog.findChild<QLabel *>("resultLB")->text(), said[i]);
    }
}

// The machine is known by its own disks, wherever they are named and whatever is plugged in beside them.
TEST(Protection, ComputersAreKnownByTheirDisks)
{
    const QTemporaryDir folder;
    // Two of the five count. sdb hangs on USB, sdc is marked removable below and loop0 is virtual.
    // From the file of sda the leading bytes are dropped and runs of blanks become one; from that
    // of nvme0n1 the line end goes.
    const struct {
        const char *name, *place, *file, *content;
    } disks[] = {
        { "sda", "pci0/2/ata1", "device/vpd_pg80", "\x01\x80\x01\x14  WD-ABC  123  " },
        { "sdb", "pci0/1/usb1", "device/serial", "STICK" },
        { "sdc", "pci0/1/card", "serial", "CARD" },
        { "nvme0n1", "pci0/1/nvme", "device/serial", "S4EV\n" },
        { "loop0", "virtual/block", "size", "0" },
    };
    QDir(folder.path()).mkpath("block");
    for (const auto &disk : disks) {
        const QString path = folder.filePath(QString("devices/%1/%2").arg(disk.place, disk.name));
        QDir().mkpath(path + "/device");
        // As in the system's own directory, block holds only links; how a disk is attached shows
        // in the path they lead to.
        QFile::link(path, folder.filePath(QString("block/") + disk.name));
        for (const auto &each : { std::make_pair(disk.file, disk.content),
                 std::make_pair("removable", strcmp(disk.name, "sdc") == 0 ? "1\n" : "0\n") }) {
            QFile file(path + '/' + each.first);
            ASSERT_TRUE(file.open(QIODevice::WriteOnly) && file.write(each.second) > 0);
        }
    }
    EXPECT_EQ(KWComputerInfo::diskSerials(folder.filePath("block")), QStringList({ "S4EV", "WD-ABC 123" }));
}

TEST(Protection, ComputersHaveTwoDifferentCodes)
{
    const KWComputerInfo *info = KWComputerInfo::instance();
    // Some machines give nothing to be known by; the test is then skipped, since the lengths below
    // could not hold.
    if (info->rawMachineId().isEmpty())
        GTEST_SKIP() << "this computer cannot be told from others";
    EXPECT_EQ(info->rawMachineId().size(), 16);
    EXPECT_EQ(info->machineCode().size(), 16);
    EXPECT_NE(info->machineCode(), info->rawMachineId());
}

// Work on many files: each row tells the truth, and nothing that was there is lost.
#include "tests/document/page_texts.h"
#include "tests/ui/view.h"

#include <atomic>

#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QProgressBar>
#include <QPushButton>
#include <QSignalSpy>
#include <QTableWidget>
#include <QTimer>

#include "base/KWProgress.h"
#include "base/KWWaiting.h"
#include "document/DocumentRecords.h"
#include "document/IKWDocEncryptManager.h"
#include "ui/jobs/KWConvertDlg.h"
#include "ui/jobs/KWMergeDlg.h"
#include "ui/jobs/KWSplitDlg.h"
#include "ui/widgets/KWBusyMark.h"
#include "ui/widgets/KWLongWork.h"
#include "ui/widgets/KWMessageBox.h"

namespace {

// Google Test makes a new fixture for each test, so each starts with an empty folder of its own.
// Names given to the helpers are relative to that folder; paths given to and returned by the
// dialogs are full ones.
class Jobs : public testing::Test {
protected:
    QString path(const QString &name) const { return folder.filePath(name); }
    // Makes the subfolder if the name has one and replaces what the file held before. Empty data
    // is allowed, as 0 bytes written equals its size. The file is closed on return, so the path
    // can be opened at once.
    QString write(const QString &name, const QByteArray &data)
    {
        QDir(folder.path()).mkpath(QFileInfo(name).path());
        QFile file(path(name));
        EXPECT_TRUE(file.open(QIODevice::WriteOnly) && file.write(data) == data.size());
        return file.fileName();
    }
    // Saves the document under a password, so that opening it without one, as the dialogs do, must
    // fail.
    QString writeProtected(const QString &name)
    {
        const QString file = write(name, ofdOf({ "secret" }));
        IKWDocument *document = manager()->open(file, nullptr);
        EXPECT_TRUE(document->encryptManager()->encryptDocByPwd("admin", "pw", false, QString()));
        EXPECT_TRUE(document->save());
        manager()->close(document);
        return file;
    }
    // The texts of the pages.
    std::string content(const QString &name)
    {
        // Opened anew from disk, so the tests compare what was really written.
        IKWDocument *document = manager()->open(path(name), nullptr);
        const std::string texts = pageTexts(document);
        manager()->close(document);
        return texts;
    }
    // Starts the dialog and waits until its worker thread, found as a child of the dialog, has
    // ended. Events are handled meanwhile, so rows can change during the wait. After 60 seconds
    // the check fails instead of hanging.
    static void run(KWBatchDlg *dialog)
    {
        dialog->start();
        auto *thread = dialog->findChild<QThread *>();
        EXPECT_TRUE(QTest::qWaitFor([=] { return !thread->isRunning(); }, 60000));
        // Delivers what the thread queued just before it ended; without this the last row could
        // still show its old state.
        QCoreApplication::processEvents();
    }
    // Reads the result from the tooltip of the label in the last column of the file's row. A row
    // without such a label gives an empty string, which means that nothing has been done for it
    // yet.
    static std::string state(KWBatchDlg *dialog, const QString &file)
    {
        auto *table = dialog->findChild<QTableWidget *>();
        auto *label = qobject_cast<QLabel *>(
            table->cellWidget(dialog->rowOf(file), table->columnCount() - 1));
        return label ? label->toolTip().toStdString() : "";
    }

    QTemporaryDir folder;
};

} // namespace

TEST_F(Jobs, eachFileIsConvertedToANameOfItsOwn)
{
    // Both are called a.ofd, and a.pdf is in the output folder already, so the results have to
    // become a_1.pdf and a_2.pdf.
    const QString one = write("one/a.ofd", ofdOf({ "1" })), two = write("two/a.ofd", ofdOf({ "2" }));
    const QString broken = write("broken.ofd", "no document"), locked = writeProtected("locked.ofd");
    write("out/a.pdf", "was there");
    KWConvertDlg dialog(nullptr, OfdDocument, PdfDocument);
    dialog.addFiles({ one, two, broken, locked, one });
    // Five paths were given, but one of them twice; a file gets one row.
    EXPECT_EQ(dialog.files().size(), 4);
    // The dialog takes its output folder from the tooltip of this label.
    dialog.findChild<QLabel *>("outDirLabel")->setToolTip(path("out"));
    run(&dialog);
    EXPECT_EQ(state(&dialog, one), "转换成功");
    EXPECT_EQ(state(&dialog, two), "转换成功");
    // The reason is part of the text: here a wrong format or damage, in the next check a document
    // that is encrypted.
    EXPECT_EQ(state(&dialog, broken), "转换失败：格式不符或已损坏");
    EXPECT_EQ(state(&dialog, locked), "转换失败：文档已加密");
    EXPECT_EQ(content("out/a_1.pdf"), "1");
    EXPECT_EQ(content("out/a_2.pdf"), "2");
    // The old a.pdf and the two new files; the rows that failed leave nothing behind.
    EXPECT_EQ(QDir(path("out")).entryList(QDir::Files).size(), 3);

    // The next start takes only what may go better now.
    write("broken.ofd", ofdOf({ "3" }));
    run(&dialog);
    EXPECT_EQ(content("out/broken.pdf"), "3");
    // Only broken.pdf has been added. Had the finished rows been converted again, there would be
    // an a_3.pdf, too.
    EXPECT_EQ(QDir(path("out")).entryList(QDir::Files).size(), 4);

    const QString last = write("last.ofd", ofdOf({ "4" }));
    // This folder is never made, and the dialog must report that it is missing.
    dialog.findChild<QLabel *>("outDirLabel")->setToolTip(path("gone"));
    dialog.addFiles({ last });
    run(&dialog);
    EXPECT_EQ(state(&dialog, last), "转换失败：文件夹不存在");
}

TEST_F(Jobs, thePageThatCannotBeReadIsNamed)
{
    // Page 1 has no content and is merely blank. Page 2 names object 9 as its content, which the
    // file does not have, so the error has to name page 2.
    const QString torn = write("torn.pdf",
        "%PDF-1.4\n1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj\n2 0 obj<</Type/Pages/Count 2/Kids[3 0 R 4 0 R]"
        "/MediaBox[0 0 9 9]>>endobj\n3 0 obj<</Type/Page/Parent 2 0 R>>endobj\n"
        "4 0 obj<</Type/Page/Parent 2 0 R/Contents 9 0 R>>endobj\ntrailer<</Root 1 0 R>>");
    KWConvertDlg dialog(nullptr, PdfDocument, OfdDocument);
    dialog.addFiles({ torn });
    run(&dialog);
    EXPECT_EQ(state(&dialog, torn), "转换失败：第2页无法读取");
}

TEST_F(Jobs, everyDirectionWorks)
{
    QImage picture(300, 200, QImage::Format_RGB32);
    picture.fill(Qt::red);
    picture.save(path("p.png"));
    picture.save(path("j.jpeg"));
    const QMap<int, QString> sources = { { OfdDocument, write("o.ofd", ofdOf({ "1" })) },
        { PdfDocument, write("d.pdf", pdfOf({ "1" })) }, { PngPicture, path("p.png") },
        { JpegPicture, path("j.jpeg") } };
    const QMap<int, QString> suffixes = { { OfdDocument, "ofd" }, { PdfDocument, "pdf" },
        { PngPicture, "png" }, { JpegPicture, "jpg" } };
    for (int from : sources.keys()) {
        for (int to : suffixes.keys()) {
            // Skips a format to itself and picture to picture, which leaves 10 of the 16 pairs.
            // The comparison needs both picture kinds to be numbered after both document kinds.
            if (from == to || (from >= PngPicture && to >= PngPicture))
                continue;
            KWConvertDlg dialog(nullptr, from, to);
            dialog.addFiles({ sources[from] });
            run(&dialog);
            // No output folder is set, so the result lies beside its source. The four sources have
            // different base names, so no result needs a number added.
            const QString made = path(QFileInfo(sources[from]).baseName() + '.' + suffixes[to]);
            EXPECT_EQ(state(&dialog, sources[from]), "转换成功") << from << " to " << to;
            EXPECT_EQ(manager()->filePageCount(made), 1) << made.toStdString();
            // Only pictures are read back through QImage; documents pass here and are judged by
            // their page count alone.
            EXPECT_TRUE(to < PngPicture || !QImage(made).isNull());
        }
    }
}

TEST_F(Jobs, picturesOfPagesTakeTheNamesOfNoOthers)
{
    // This is the name that page 1 of a.ofd would get. The whole set must then move to another
    // stem, a-2, and not only the page whose name is taken.
    write("a_1.png", "was there");
    const QString source = write("a.ofd", ofdOf({ "1", "2" }));
    KWConvertDlg dialog(nullptr, OfdDocument, PngPicture);
    dialog.addFiles({ source });
    run(&dialog);
    EXPECT_EQ(QDir(folder.path()).entryList({ "*.png" }).join(' '), "a-2_1.png a-2_2.png a_1.png");
    // This choice converts from PDF, so the OFD file in the list no longer fits and is dropped.
    dialog.findChild<QComboBox *>("convertTypeCombo")->setCurrentIndex(3);
    EXPECT_TRUE(dialog.files().isEmpty()) << "no PDF document";
}

TEST_F(Jobs, splitCutsAsTheRowSays)
{
    // The last part takes what is left: 10 pages by threes end in 10-10. Parts of 0 pages give an
    // empty list, not an endless one.
    EXPECT_EQ(splitPages(1, 10, 3).join(' '), "1-3 4-6 7-9 10-10");
    EXPECT_EQ(splitPages(2, 4, 1).join(' '), "2-2 3-3 4-4");
    EXPECT_TRUE(splitPages(1, 10, 0).isEmpty());
    // Result names use what stands before the first dot, so a.b.ofd and a.c.ofd both want the stem
    // a.
    const QString source = write("a.b.ofd", ofdOf({ "1", "2", "3", "4", "5" }));
    const QString other = write("a.c.ofd", ofdOf({ "6", "7" })), broken = write("d.ofd", "");
    KWSplitDlg dialog(nullptr, OfdDocument);
    dialog.addFiles({ broken });
    run(&dialog);
    EXPECT_FALSE(dialog.hasWritten());
    // Empties the list, so that source gets row 0, whose settings are changed below.
    dialog.findChild<QPushButton *>("deleteButton")->click();
    dialog.addFiles({ source, other, broken });
    auto *first = dialog.findChild<QTableWidget *>()->cellWidget(0, 0);
    first->findChild<QComboBox *>()->setCurrentIndex(1);
    for (QLineEdit *edit : first->findChildren<QLineEdit *>()) {
        // Other widgets in the cell have line edits of their own inside; the one for the page list
        // is known by its placeholder.
        if (!edit->placeholderText().isEmpty())
            edit->setText("5,1-2");
    }
    run(&dialog);
    EXPECT_TRUE(dialog.hasWritten());
    EXPECT_EQ(state(&dialog, source), "成功");
    EXPECT_EQ(state(&dialog, broken), "失败：无法读取或已加密");
    // The chosen pages make one file, in the order typed. The second row keeps the default of one
    // page to a file, and as the stem a is taken by now, it gets a-2.
    EXPECT_EQ(content("a_1.ofd"), "5 1 2");
    EXPECT_EQ(content("a-2_1.ofd"), "6");
    EXPECT_EQ(content("a-2_2.ofd"), "7");
    // Three sources, one file from the first row and two from the second.
    EXPECT_EQ(QDir(folder.path()).entryList(QDir::Files).size(), 6);

    run(&dialog);
    EXPECT_EQ(QDir(folder.path()).entryList(QDir::Files).size(), 6) << "all that can be cut is";
    for (QLineEdit *edit : first->findChildren<QLineEdit *>()) {
        if (!edit->placeholderText().isEmpty())
            QTest::keyClicks(edit, ",4");
    }
    run(&dialog);
    EXPECT_EQ(content("a-3_1.ofd"), "5 1 2 4") << "he wants other pages now";
    EXPECT_EQ(QDir(folder.path()).entryList(QDir::Files).size(), 7);
}

TEST_F(Jobs, mergeTakesAllFilesInTheirOrderOrNone)
{
    const QString x = write("x.ofd", ofdOf({ "1", "2" })), y = write("y.pdf", pdfOf({ "3", "4", "5" }));
    KWMergeDlg dialog(nullptr, OfdDocument, QString());
    dialog.findChild<QLineEdit *>("filename")->setText("合并OFD.ofd");
    dialog.addFiles({ x, y });
    run(&dialog);
    EXPECT_EQ(content("合并OFD.ofd"), "1 2 3 4 5");
    // The same files in the same order have been merged already, so a second start must write
    // nothing.
    run(&dialog);
    EXPECT_FALSE(QFile::exists(path("合并OFD_1.ofd"))) << "there was nothing new";

    const QString locked = writeProtected("locked.ofd");
    dialog.addFiles({ locked });
    run(&dialog);
    // One file that cannot be opened stops the whole merge. Its row gives the reason, and the
    // others only say that they were not merged.
    EXPECT_EQ(state(&dialog, locked), "无法读取或已加密");
    EXPECT_EQ(state(&dialog, x), "未合并");
    EXPECT_FALSE(QFile::exists(path("合并OFD_1.ofd")));

    dialog.findChild<QPushButton *>("deleteButton")->click();
    // Puts a 9 before each number that a page names as its content, so that a reference to object
    // 4 would become 94. The file still opens, and the failure comes only when its pages are read.
    const QString damaged = write("damaged.pdf", pdfOf({ "6", "7" }).replace("/Contents ", "/Contents 9"));
    dialog.addFiles({ damaged });
    run(&dialog);
    EXPECT_EQ(state(&dialog, damaged), "有的页无法读取");
    EXPECT_EQ(state(&dialog, x), "未合并");
    EXPECT_FALSE(QFile::exists(path("合并OFD_1.ofd")));

    // Takes the damaged file out, as the same click did with the locked one; the list checked
    // below holds just the two good files.
    dialog.findChild<QPushButton *>("deleteButton")->click();
    dialog.findChild<QPushButton *>("moveup")->click();
    EXPECT_EQ(dialog.files(), QStringList({ y, x }));
    run(&dialog);
    EXPECT_EQ(content("合并OFD_1.ofd"), "3 4 5 1 2");
    // This brings back the very order of the first merge. Only the latest merge is remembered, so
    // the rows are cleared and the next start writes a third file.
    dialog.findChild<QPushButton *>("movedown")->click();
    EXPECT_EQ(state(&dialog, x), "") << "nobody has made this one yet";
    run(&dialog);
    EXPECT_EQ(content("合并OFD_2.ofd"), "1 2 3 4 5");
}

TEST_F(Jobs, mergeSaysWhoseAuthorForbidsRemarksInAll)
{
    const QStringList files = { write("a.ofd", ofdOf({ "1" })), write("b.ofd", ofdOf({ "2" })),
        write("c.ofd", ofdOf({ "3" })) };
    IKWDocument *strict = manager()->open(files[1], nullptr);
    // Only the second file forbids annotations, but the merged document then forbids them on all
    // its pages. Its row must say so and become the current one, though the merge succeeds.
    strict->setDocProperty("PermsAnnot", false);
    ASSERT_TRUE(strict->save());
    manager()->close(strict);
    KWMergeDlg dialog(nullptr, OfdDocument, QString());
    dialog.addFiles(files);
    run(&dialog);
    EXPECT_EQ(content("合并OFD.ofd"), "1 2 3");
    EXPECT_EQ(state(&dialog, files[0]), "合并成功");
    EXPECT_EQ(state(&dialog, files[1]), "合并后因它不能批注");
    EXPECT_EQ(state(&dialog, files[2]), "合并成功");
    EXPECT_EQ(dialog.findChild<QTableWidget *>()->currentRow(), 1);

    // Here the target is given from outside. The caller must hear of the success once, even when
    // one of the files brings a restriction along.
    KWMergeDlg maker(nullptr, OfdDocument, path("new.ofd"));
    QSignalSpy made(&maker, &KWMergeDlg::mergeSuccess);
    maker.addFiles(files);
    run(&maker);
    EXPECT_EQ(made.count(), 1);
}

TEST_F(Jobs, closingInTheMiddleAsksAndEndsCleanly)
{
    QStringList pages, sources;
    for (int page = 0; page < 60; ++page)
        pages << QString("page %1").arg(page);
    // 20 files of 60 pages are meant to keep the thread busy until both questions below have been
    // answered.
    for (int i = 0; i < 20; ++i)
        sources << write(QString("%1.ofd").arg(i), ofdOf(pages));
    QWidget parent;
    KWConvertDlg dialog(&parent, OfdDocument, PdfDocument);
    dialog.addFiles(sources);
    dialog.show();
    dialog.start();
    auto *kind = dialog.findChild<QComboBox *>("convertTypeCombo");
    EXPECT_FALSE(kind->isEnabled()) << "the rows speak of what is being made";
    for (const int answer : { KWMessageBox::No, KWMessageBox::Yes }) {
        // reject() does not return until its question is answered, so the click is queued
        // beforehand and runs in the event loop of the box.
        QTimer::singleShot(0, &dialog, [=] {
            auto *box = qobject_cast<KWMessageBox *>(QApplication::activeModalWidget());
            ASSERT_TRUE(box);
            box->findChild<QPushButton *>(answer == KWMessageBox::No ? "NoBtn" : "YesBtn")->click();
        });
        dialog.reject();
        // After No the dialog must still be there. After Yes it may stay a little longer, until
        // the work has ended, so that is awaited below.
        EXPECT_TRUE(answer == KWMessageBox::Yes || dialog.isVisible());
    }
    EXPECT_TRUE(QTest::qWaitFor([&] { return !dialog.isVisible(); }, 60000));
    EXPECT_TRUE(kind->isEnabled());
    const QStringList made = QDir(folder.path()).entryList({ "*.pdf" });
    // Fewer results than sources show that the work was cut short; 60 pages in each show that no
    // half-written file was left.
    EXPECT_LT(made.size(), sources.size());
    for (const QString &name : made)
        EXPECT_EQ(manager()->filePageCount(path(name)), 60) << name.toStdString();
}

TEST_F(Jobs, aLongDocumentIsCutIntoItsPages)
{
    QStringList pages;
    for (int page = 1; page <= 70; ++page)
        pages << QString::number(page);
    KWSplitDlg dialog(nullptr, OfdDocument);
    dialog.addFiles({ write("a.ofd", ofdOf(pages)) });
    run(&dialog);
    // The number in the name is the page's own, without leading zeros.
    for (const int page : { 1, 30, 31, 70 })
        EXPECT_EQ(content(QString("a_%1.ofd").arg(page)), std::to_string(page));
    EXPECT_EQ(QDir(folder.path()).entryList({ "a_*.ofd" }).size(), 70);
}

TEST_F(Jobs, workOnADocumentShowsHowFarItIsAndCanBeStopped)
{
    QWidget window;
    window.show();
    KWProgress progress;
    progress.total = 9;
    progress.done = 4;
    QTimer waiting;
    QObject::connect(&waiting, &QTimer::timeout, [&] {
        QWidget *shown = QApplication::activeModalWidget();
        // The bar must show the 4 from progress.done before the button is clicked; until then the
        // timer just tries again.
        auto *bar = shown ? shown->findChild<QProgressBar *>() : nullptr;
        if (bar && bar->value() == 4)
            shown->findChild<QPushButton *>("stopButton")->click();
    });
    waiting.start(20);
    bool ended = false;
    // The work ends by looking at progress.stopped itself, which is why the button's click has to
    // reach that object.
    const auto work = [&] {
        while (!progress.stopped)
            QThread::msleep(5);
        ended = true;
    };
    doLongWork(&window, "", work, &progress);
    EXPECT_TRUE(ended);
}

// A drive that answers no more holds up the tab whose document lies there, and no other.
TEST_F(Jobs, workInOneTabHoldsUpThatOne)
{
    QWidget window;
    QWidget tab(&window), other(&window), inTab(&tab);
    window.show();
    ASSERT_TRUE(QTest::qWaitForWindowExposed(&window));
    // Set in the window's thread and read by the work in another one, hence atomic.
    std::atomic_bool looked = false;
    // Fires while the work is still going on, since that waits for looked. A widget inside the tab
    // counts as held up, its neighbour does not.
    QTimer::singleShot(600, &window, [&] {
        EXPECT_TRUE(waitsForWork(&inTab));
        EXPECT_FALSE(waitsForWork(&other));
        looked = true;
    });
    doLongWork(&tab, "busy", [&] {
        while (!looked)
            QThread::msleep(5);
    });
    // Without a widget it asks about work anywhere, and none may be left.
    EXPECT_FALSE(waitsForWork());
}

// A question that another program's doing raises over it, before the mark is there or after.
TEST_F(Jobs, aQuestionDuringTheWorkCanBeAnswered)
{
    for (int comesAfter : { 0, 500 }) {
        QWidget window;
        window.show();
        ASSERT_TRUE(QTest::qWaitForWindowExposed(&window));
        std::atomic_bool answered = false;
        QTimer::singleShot(comesAfter, &window, [&] {
            QDialog question(&window);
            QPushButton yes("yes", &question);
            QObject::connect(&yes, &QPushButton::clicked, &question, &QDialog::accept);
            // Clicks through the event loop of the question, which must not be blocked although
            // the window below it is.
            QTimer::singleShot(600, &question, [&] { QTest::mouseClick(&yes, Qt::LeftButton); });
            QTimer::singleShot(2000, &question, &QDialog::reject); // the test goes on
            EXPECT_TRUE(waitsForWork()) << "what can wait asks later";
            answered = question.exec() == QDialog::Accepted;
            EXPECT_TRUE(answered) << comesAfter;
            // Set even after a refusal, or the work would never end; the check above has already
            // recorded the failure.
            answered = true;
        });
        doLongWork(&window, "busy", [&] {
            while (!answered)
                QThread::msleep(5);
        });
    }
}

// Else an impatient click would close or change the window as soon as the work is done.
TEST_F(Jobs, clicksOnABusyWindowAreNotKeptForLater)
{
    QPushButton window("close");
    QLineEdit edit(&window);
    // The edit is a child of the button, and a click in the middle must hit the button itself.
    edit.move(0, -100); // out of the way
    window.show();
    ASSERT_TRUE(QTest::qWaitForWindowExposed(&window));
    int clicks = 0;
    QObject::connect(&window, &QPushButton::clicked, [&] { ++clicks; });
    std::atomic_bool clicked = false;
    QTimer user;
    QObject::connect(&user, &QTimer::timeout, [&] {
        // Acts once, and only when the busy mark is there, so that click and keys fall into the
        // time of the work.
        if (clicked || !window.findChild<KWBusyMark *>())
            return;
        // Sent to the window and not to the widget, so it takes the way of real input and can be
        // held back.
        QTest::mouseClick(window.windowHandle(), Qt::LeftButton, {}, window.rect().center());
        QTest::keyClicks(&edit, "ab");
        clicked = true;
    });
    user.start(20);
    doLongWork(&window, "busy", [&] {
        while (!clicked)
            QThread::msleep(5);
    });
    // Gives a click that was kept after all the chance to arrive before the count is checked.
    QApplication::processEvents();
    EXPECT_EQ(clicks, 0);
    EXPECT_EQ(edit.text(), "ab") << "what was typed is not lost";
    // The same click now counts, which shows that the place was right and that the window takes
    // input again.
    QTest::mouseClick(window.windowHandle(), Qt::LeftButton, {}, window.rect().center());
    EXPECT_EQ(clicks, 1);
}

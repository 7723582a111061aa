// Passwords: documents that open only with one, and rights that one gives back.
#include <QCoreApplication>
#include <QDir>
#include <QFile>
#include <QProcess>
#include <QTemporaryDir>
#include <gtest/gtest.h>

#include "document/IKWDocActionManager.h"
#include "document/IKWDocAttachedManager.h"
#include "document/IKWDocCustomTag.h"
#include "document/IKWDocCustomTagManager.h"
#include "document/IKWDocEncryptManager.h"
#include "document/IKWDocObjectManager.h"
#include "tests/document/sample_files.h"
#include "tests/document/test_host.h"

// The user under whose name the tests set, try and take off passwords.
static const QString s_admin = QStringLiteral("admin");

// In a process of its own: prints what is not as it should be, and answers their number.
int openProtected(const QString &path, const QString &picture)
{
    int faults = 0;
    // Goes on after a fault, so that one run reports all it finds. The test that starts the
    // process shows this output when the exit code is not 0.
    const auto expect = [&](bool good, const char *what) {
        if (!good)
            printf("%d: not so: %s\n", ++faults, what);
    };
    int result = -1;
    IKWDocument *document = docManager()->open(path, &result);
    // A protected file still gives a document, as the password is handed to that document's own
    // manager. Code 5 says that all of it is closed.
    expect(result == 5 && document, "opens as encrypted");
    // Everything below needs the document.
    if (!document)
        return faults;
    expect(document->pageCount() == 0 && document->getPageImage(1, QRectF()).isNull(), "shows nothing");
    expect(!document->getDocProperty("PermsEdit").toBool(), "cannot be edited");
    IKWDocEncryptManager *protection = document->encryptManager();
    expect(protection->docEncryptArea() == 1 && protection->machineBindState(s_admin) == 0, "says how");
    // The wrong password comes first, while the document is closed; after the right one, a refusal
    // would say nothing about whether the content stays shut.
    expect(!protection->openEncryptDoc(s_admin, "wrong"), "refuses a wrong password");
    expect(!protection->isOpened(s_admin) && document->pageCount() == 0, "stays closed then");
    expect(protection->openEncryptDoc(s_admin, "秘密 1"), "accepts the right one");
    expect(protection->isOpened(s_admin) && document->pageCount() == 2, "is open then");
    expect(document->getDocProperty("PermsEdit").toBool(), "can be edited then");
    // Images of different formats are never equal, and one read from a PNG need not have the
    // format of a drawn page.
    const QImage before = QImage(picture).convertToFormat(QImage::Format_RGB32);
    expect(document->getPageImage(2, QRectF()) == before, "shows the same pixels");
    docManager()->close(document);
    return faults;
}

TEST(Protection, SurvivesSavingAndANewProcess)
{
    const QString path = writeTestFile("secret.ofd", ofdOf({ "one", "two" }));
    const QString picture = testFile("secret.png");
    IKWDocument *document = docManager()->open(path, nullptr);
    ASSERT_TRUE(document);
    // Taken before there is a password, as the measure for each later look at the page, here and
    // in the other process.
    const QImage before = document->getPageImage(2, QRectF());
    before.save(picture);
    ASSERT_TRUE(document->encryptManager()->encryptDocByPwd(s_admin, "秘密 1", false, QString()));
    // Setting the password changes the open document only; the file is protected by saving.
    EXPECT_TRUE(document->isModified());
    ASSERT_TRUE(document->save()) << document->lastError().toStdString();
    // Saving does not lock out whoever has the document open: no password is asked for here.
    EXPECT_EQ(document->getPageImage(2, QRectF()), before);
    docManager()->close(document);
    QFile file(path);
    ASSERT_TRUE(file.open(QIODevice::ReadOnly));
    const QByteArray content = file.readAll();
    // A package normally shows the names of its entries even where their content is packed, so
    // this name would be found if only the contents were hidden.
    EXPECT_FALSE(content.contains("Content.xml"));
    int result = -1;
    // Reading from memory must meet the same lock as reading from the path. The result starts at
    // -1, so that a code left unset is noticed.
    document = docManager()->openByStream("secret-stream.ofd", content, &result);
    ASSERT_TRUE(document && result == 5) << result;
    EXPECT_TRUE(document->encryptManager()->openEncryptDoc(s_admin, "秘密 1"));
    EXPECT_EQ(document->getPageImage(2, QRectF()), before);
    EXPECT_TRUE(document->exportToFile(testFile("opened.pdf"), "1-N")) << "who has opened it may export it";
    EXPECT_EQ(docManager()->filePageCount(testFile("opened.pdf")), 2);
    docManager()->close(document);

    QProcess process;
    // The same program again, with arguments that name the protected file and the picture to
    // compare with. A new process has nothing of the password left in memory, so the file alone
    // must do.
    process.start(QCoreApplication::applicationFilePath(), { "-open-protected", path, picture });
    ASSERT_TRUE(process.waitForFinished());
    EXPECT_EQ(process.exitCode(), 0) << process.readAllStandardOutput().toStdString();
}

TEST(Protection, ChangesItsPasswordAndItsPagesAndGoesAgain)
{
    const QString path = writeTestFile("pages.ofd", ofdOf({ "one", "two", "three" }));
    IKWDocument *document = docManager()->open(path, nullptr);
    ASSERT_TRUE(document);
    IKWDocEncryptManager *protection = document->encryptManager();
    // There is no password to take off yet, which counts as a failure.
    EXPECT_FALSE(protection->decryptDocByPwd(s_admin));
    // Neither page exists among the three. The refusal must leave the document as it was, hence
    // the area of 0 after it.
    EXPECT_FALSE(protection->encryptDocByPwd(s_admin, "first", false, "0,99"));
    EXPECT_EQ(protection->docEncryptArea(), 0);
    ASSERT_TRUE(protection->encryptDocByPwd(s_admin, "first", false, "2-3"));
    ASSERT_TRUE(document->save());
    docManager()->close(document);

    int result = -1;
    document = docManager()->open(path, &result);
    // Code 6 does not tell a partly protected document from a free one: it comes again below when
    // the password is gone. The area does: 0 for none, 1 for all, 2 for some pages.
    ASSERT_EQ(result, 6); // the first page is open to all
    protection = document->encryptManager();
    EXPECT_EQ(protection->docEncryptArea(), 2);
    EXPECT_EQ(protection->getEncryptPages(s_admin), QStringList({ "2", "3" }));
    // A flag of 1 means that the page is closed, 0 that it can be read.
    EXPECT_EQ(document->pageFlag(1), 0);
    EXPECT_EQ(document->pageFlag(3), 1);
    EXPECT_EQ(document->getPageImage(1, QRectF()).pixel(10, 10), pageColor(1));
    // A closed page may be drawn but must not show its colour. Only a small part is asked for, as
    // parts must keep the lock too; drawing them does not open the page, so its flag is still 1.
    EXPECT_NE(document->getPageImage(2, QRectF(8, 8, 4, 4)).pixel(1, 1), pageColor(2));
    EXPECT_EQ(document->pageFlag(2), 1);
    ASSERT_TRUE(protection->openEncryptDoc(s_admin, "first"));
    EXPECT_EQ(document->pageFlag(2), 0);
    EXPECT_EQ(document->getPageImage(2, QRectF()).pixel(10, 10), pageColor(2));

    // Once opened, the document takes a new password without the old one being taken off first.
    EXPECT_TRUE(protection->encryptDocByPwd(s_admin, "second", false, "2,3")); // another password
    EXPECT_EQ(protection->storedPassword(s_admin), "second");
    // From some pages to all of them, so the area goes from 2 to 1, and then to 0 when the
    // protection is taken off.
    EXPECT_TRUE(protection->encryptDocByPwd(s_admin, "third", false, QString())); // now all of it
    EXPECT_EQ(protection->docEncryptArea(), 1);
    EXPECT_TRUE(protection->decryptDocByPwd(s_admin));
    EXPECT_EQ(protection->docEncryptArea(), 0);
    ASSERT_TRUE(document->save());
    docManager()->close(document);
    document = docManager()->open(path, &result);
    ASSERT_EQ(result, 6);
    // A page that was protected earlier is readable from the saved file without a password.
    EXPECT_EQ(document->getPageImage(3, QRectF()).pixel(10, 10), pageColor(3));
    docManager()->close(document);
}

TEST(Protection, RightsToChangeNeedTheRightToEdit)
{
    IKWDocument *document = docManager()->open(writeTestFile("needs.ofd", ofdOf({ "one" })), nullptr);
    ASSERT_TRUE(document);
    const KWRight changing[] = { KWRight::Annotates, KWRight::Signs, KWRight::Marks };
    // Asks for the three rights together, as they must agree in every state: each of them changes
    // the document.
    const auto expectAll = [&](bool granted, KWRightAsked asked) {
        for (KWRight right : changing)
            EXPECT_EQ(document->grants(right, asked), granted) << rightName(right).toStdString();
    };
    expectAll(true, KWRightAsked::ByUser);
    document->setDocumentReadOnly(true); // by a host, which may go on
    expectAll(false, KWRightAsked::ByUser);
    expectAll(true, KWRightAsked::ByHost);
    // Lifted again, so that what follows comes from the missing right to edit and not from the
    // read-only state.
    document->setDocumentReadOnly(false);
    // Unlike read-only, this binds the host as well. The answer to `Alone` shows that the three
    // rights themselves are still there and only depend on this one.
    document->setRight(KWRight::Edits, false);
    expectAll(false, KWRightAsked::ByUser);
    expectAll(false, KWRightAsked::ByHost);
    expectAll(true, KWRightAsked::Alone);
    // Exporting changes nothing in the document, so it does not hang on the right to edit.
    EXPECT_TRUE(document->grants(KWRight::Exports));
    EXPECT_TRUE(document->getDocProperty("PermsAnnot").toBool()) << "hosts read each right by itself";
    docManager()->close(document);
}

TEST(Protection, RightsOfPdfDocumentsStandSideBySide)
{
    IKWDocument *document = docManager()->open(writeTestFile("aside.pdf", pdfOf({ "one" })), nullptr);
    ASSERT_TRUE(document);
    document->setRight(KWRight::Edits, false);
    EXPECT_FALSE(document->grants(KWRight::Edits));
    // In an OFD document this would be refused along with editing; here each right counts by
    // itself.
    EXPECT_TRUE(document->grants(KWRight::Annotates));
    // Read-only works as it does there: the user is stopped, the host is not.
    document->setDocumentReadOnly(true); // that binds the user all the same
    EXPECT_FALSE(document->grants(KWRight::Annotates));
    EXPECT_TRUE(document->grants(KWRight::Annotates, KWRightAsked::ByHost));
    docManager()->close(document);
}

// What may not be read today, or not be handed on, leaves its file on no road.
TEST(Protection, HoldsWhereverContentIsTakenFromAFile)
{
    IKWDocManager *manager = docManager();
    const QString past = writeTestFile("past.ofd", ofdOf({ "one", "two" }));
    const QString kept = writeTestFile("kept.ofd", ofdOf({ "one", "two" }));
    const QString free = writeTestFile("free.ofd", ofdOf({ "one", "two" }));
    // Saves the change and closes the document, so that the restriction has to be found in the
    // file by whoever reads it next. An assertion that fails in here leaves only this lambda, not
    // the test.
    const auto forbid = [manager](const QString &path, const std::function<void(IKWDocument *)> &change) {
        IKWDocument *document = manager->open(path, nullptr);
        ASSERT_TRUE(document);
        change(document);
        ASSERT_TRUE(document->save());
        manager->close(document);
    };
    forbid(past, [](IKWDocument *document) {
        document->setValidPeriod({ QDate(2020, 1, 1), QDate(2020, 1, 31) });
    });
    forbid(kept, [](IKWDocument *document) { document->setRight(KWRight::Exports, false); });
    const QString pdf = testFile("taken.pdf"), ofd = testFile("taken.ofd");
    // Each road takes the source file and answers whether content came out of it. The calls report
    // success in their own ways, such as 0 from converting, and are brought to one bool here.
    const struct {
        const char *name;
        std::function<bool(const QString &)> run;
    } roads[] = {
        { "converting",
            [&](const QString &from) {
                return manager->documentConvert(from, pdf, "ofd", "pdf", 1, "*", 0) == 0;
            } },
        { "merging",
            [&](const QString &from) {
                return manager->docConvertFromMutilFile(ofd, QString(), { free, from });
            } },
        { "splitting", [&](const QString &from) { return manager->documentSplit(from, ofd, "ofd", "1"); } },
        { "combining",
            [&](const QString &from) {
                // Written anew for each run, so that pages from an earlier run are not in it.
                const QString target = writeTestFile("target.ofd", ofdOf({ "own" }));
                return manager->combineOfd(from, target, "1", 1);
            } },
        { "greying", [&](const QString &from) { return manager->converToGraySeal(from, ofd); } },
        { "inserting",
            [&](const QString &from) {
                IKWDocument *into = manager->open(writeTestFile("into.ofd", ofdOf({ "own" })), nullptr);
                const bool done = into->insertPage(1, from, "1", QSizeF());
                // Two ways to take pages into an open document, which must agree: both work or
                // both refuse. The document is closed unsaved.
                EXPECT_EQ(done, into->appendDocument(from, "1"));
                manager->close(into);
                return done;
            } },
    };
    for (const auto &road : roads) {
        // The free file goes first: it proves that the road works, so that the two refusals after
        // it are due to the restrictions.
        EXPECT_TRUE(road.run(free)) << road.name;
        EXPECT_FALSE(road.run(past)) << road.name;
        EXPECT_FALSE(road.run(kept)) << road.name;
    }
}

// Round the world it is 25 hours from one midnight to the last.
TEST(Protection, EndsAtMidnightAlsoForADocumentThatIsOpen)
{
    const QByteArray before = qgetenv("TZ");
    // An empty zone stands for a variable that was not set, so it is removed rather than set to
    // nothing. The C library takes up the change with `tzset`.
    const auto travel = [](const QByteArray &zone) {
        zone.isEmpty() ? qunsetenv("TZ") : qputenv("TZ", zone);
        tzset();
    };
    // The signs in TZ are reversed: this is 11 hours behind UTC, the next one 14 ahead. When it is
    // 23:00 on Sunday here it is midnight there and Tuesday begins, so the date there is always
    // later.
    travel("WEST11");
    const QString path = writeTestFile("lastday.ofd", ofdOf({ "one" }));
    IKWDocument *document = docManager()->open(path, nullptr);
    // Today is the last valid day and still counts. It has to be asked for after the zone is set.
    document->setValidPeriod({ QDate(), QDate::currentDate() });
    EXPECT_TRUE(document->save());
    docManager()->close(document);
    document = docManager()->open(path, nullptr);
    EXPECT_TRUE(document->grants(KWRight::Exports));
    travel("EAST-14");
    // The document has not been opened again, so the date must be checked at each question and not
    // once at opening.
    EXPECT_FALSE(document->grants(KWRight::Exports));
    docManager()->close(document);
    // The zone belongs to the whole process and later tests would run in it. This test only uses
    // expectations that go on after a failure, so this line is reached.
    travel(before);
}

TEST(Protection, PartsOfAnOpenedDocumentMayBeCutAgainUntilTheirFileIsAnother)
{
    const QString whole = writeTestFile("whole.ofd", ofdOf({ "one", "two" }));
    IKWDocument *document = docManager()->open(whole, nullptr);
    document->setRight(KWRight::Exports, false);
    EXPECT_TRUE(document->setDocPassword("owner"));
    ASSERT_TRUE(document->save());
    const QString part = testFile("part.ofd"), smaller = testFile("smaller.ofd");
    // The owner's password gives the right back while the document is open, and calls that know
    // only the path profit from it, as the next lines show.
    EXPECT_EQ(document->checkDocPassword("owner"), 0);
    EXPECT_TRUE(docManager()->mayExport(whole));
    EXPECT_TRUE(docManager()->documentSplit(whole, part, "ofd", "1-2"));
    // The part comes from an opened document, so it may be cut again without a password of its
    // own.
    EXPECT_TRUE(docManager()->documentSplit(part, smaller, "ofd", "1"));
    docManager()->close(document);
    // The permission ends when the document is closed; the file itself still forbids it.
    EXPECT_FALSE(docManager()->mayExport(whole));
    // `QFile::copy` does not overwrite, so the part has to go first. Then the same path holds a
    // file that forbids exporting: the permission to cut the part must not pass to it by name.
    QFile::remove(part);
    ASSERT_TRUE(QFile::copy(whole, part));
    EXPECT_FALSE(docManager()->mayExport(part));
}

TEST(Protection, GivesRightsBackForThePermissionPassword)
{
    const QString path = writeTestFile("rights.ofd", ofdOf({ "one" }));
    IKWDocument *document = docManager()->open(path, nullptr);
    ASSERT_TRUE(document);
    // The answers are 0 for the right password, 1 for a wrong one and 2 when the document has
    // none.
    EXPECT_EQ(document->checkDocPassword("any"), 2);
    EXPECT_TRUE(document->getDocProperty("PermsPrint").toBool());
    document->setDocProperty("PermsPrint", "1"); // no count: changes nothing
    EXPECT_FALSE(document->isModified());
    // Two values in one: whether printing is allowed and how often. They are read back apart, as
    // false and 3.
    document->setDocProperty("PermsPrint", "0,3");
    document->setDocProperty("PermsEdit", false);
    document->setDocProperty("PermsValidPriodStart", QDateTime(QDate(2024, 5, 1), QTime(8, 0)));
    // Both dates are compared without a time: one was given as a date with a time, the other as
    // text with a zone.
    document->setDocProperty("PermsValidPriodEnd", "2030-01-31+08:00");
    EXPECT_TRUE(document->setDocPassword("owner"));
    ASSERT_TRUE(document->save());
    docManager()->close(document);

    document = docManager()->open(path, nullptr);
    ASSERT_TRUE(document);
    EXPECT_FALSE(document->getDocProperty("PermsPrint").toBool());
    EXPECT_EQ(document->getDocProperty("PermsPrintCount").toInt(), 3);
    EXPECT_FALSE(document->getDocProperty("PermsEdit").toBool());
    EXPECT_EQ(document->getDocProperty("PermsValidPriodStart").toDateTime().date(), QDate(2024, 5, 1));
    EXPECT_EQ(document->getDocProperty("PermsValidPriodEnd").toDateTime().date(), QDate(2030, 1, 31));
    EXPECT_EQ(document->checkDocPassword("wrong"), 1);
    EXPECT_FALSE(document->getDocProperty("docPremsDecrypt").toBool());
    // Otherwise anyone could set a password and then regain the rights with it.
    EXPECT_FALSE(document->setDocPassword("mine")); // not without the old one
    EXPECT_EQ(document->checkDocPassword("owner"), 0);
    EXPECT_TRUE(document->getDocProperty("docPremsDecrypt").toBool());
    // The owner's password opens the right for now, but the stored value stays: asked for with
    // false as the last argument, it is still refused.
    EXPECT_TRUE(document->getDocProperty("PermsPrint").toBool());
    EXPECT_FALSE(document->getDocProperty("PermsPrint", -1, false).toBool());
    // Clears the start alone; the end of the period has to survive.
    document->setDocProperty("PermsValidPriodStart", QString());
    EXPECT_FALSE(document->getDocProperty("PermsValidPriodStart").toDateTime().isValid());
    EXPECT_TRUE(document->getDocProperty("PermsValidPriodEnd").toDateTime().isValid());
    // Takes the password away, which is possible since the old one was given. Any password then
    // gets 2, as at the beginning.
    EXPECT_TRUE(document->setDocPassword(QString()));
    EXPECT_EQ(document->checkDocPassword("owner"), 2);
    docManager()->close(document);
}

// Whatever window or host asks for it.
TEST(Protection, EveryRoadIntoAFileAsksTheDocument)
{
    QImage picture(20, 20, QImage::Format_RGB32);
    picture.fill(Qt::red);
    const QString path = writeTestFile("kept.ofd", ofdOf({ "text" })), png = testFile("kept.png");
    ASSERT_TRUE(picture.save(png));
    IKWDocument *document = docManager()->open(path, nullptr);
    ASSERT_TRUE(document);
    // The document needs an attachment, a tag and a picture, or those roads would fail even when
    // exporting is allowed.
    IKWDocAttachedManager *attached = document->attachedManager();
    ASSERT_TRUE(attached->addAttached(writeTestFile("annex.txt", "text")));
    ASSERT_TRUE(document->customTagManager()->root()->addDown("tag"));
    ASSERT_TRUE(document->objectManager()->addImage({ 100, 100 }, 1, png, 20, 20));
    stActionInfo film;
    film.name = "film.avi";
    film.data = "film";
    const QTemporaryDir out;
    QString reason;
    // Each road has a file name of its own in the same directory, so that none meets what another
    // has written.
    const struct {
        const char *name;
        std::function<bool(const QString &)> run;
    } roads[] = {
        { "copy.ofd", [&](const QString &to) { return document->saveAs(to, false, false); } },
        { "fonts.ofd", [&](const QString &to) { return document->saveAs(to, true, false); } },
        { "grey.ofd", [&](const QString &to) { return document->saveAsGraySeal(to); } },
        { "made.pdf", [&](const QString &to) { return document->exportToFile(to, "all"); } },
        { "pictures", [&](const QString &) { return document->exportPictures(out.path(), "all", &reason); } },
        { "annex.txt", [&](const QString &to) { return attached->exportAttached(0, to); } },
        { "opened", [&](const QString &) { return !attached->openAttached(0).isEmpty(); } },
        { "film", [&](const QString &) { return !document->actionManager()->extractFile(film).isEmpty(); } },
        { "tags.xml",
            [&](const QString &to) { return document->customTagManager()->exportCustomTagToXml(to); } },
    };
    // All must work first, or a refusal in the second round would prove nothing.
    for (const auto &road : roads)
        EXPECT_TRUE(road.run(out.filePath(road.name))) << road.name;
    // Cleared between the rounds, so that anything found at the end was written by a road that
    // should have refused.
    for (const QString &name : QDir(out.path()).entryList(QDir::Files))
        QFile::remove(out.filePath(name));
    // No saving here: the right has to count at once for the open document and its managers.
    document->setRight(KWRight::Exports, false);
    for (const auto &road : roads)
        EXPECT_FALSE(road.run(out.filePath(road.name))) << road.name;
    // Answering false is not enough; nothing may be left behind either.
    EXPECT_TRUE(QDir(out.path()).isEmpty());
    EXPECT_TRUE(document->save() && document->saveAs(path, false, true)) << "its own file is no copy";
    docManager()->close(document);
}

// Documents from a server and to it.
#include <QBuffer>
#include <QPointer>
#include <gtest/gtest.h>

#include "document/IKWHttpFile.h"
#include "tests/document/sample_files.h"
#include "tests/document/test_host.h"

TEST(Transfer, OpensADocumentFromAnAddress)
{
    TestServer server(pdfOf({ "one", "two" }), "letter.pdf");
    const QString name = server.address() + "?id=7&header=X-Token%2Csecret;X-More%2Cyes&docIndex=0";
    int result = -1;
    IKWDocument *document = docManager()->open(name, &result);
    ASSERT_EQ(result, 6);
    EXPECT_EQ(document->pageCount(), 2);
    EXPECT_EQ(document->filePath(), name);
    EXPECT_EQ(document->cloudFileName(), "letter.pdf");
    EXPECT_TRUE(document->isCloudFile());
    EXPECT_TRUE(document->isDownloadCloudFileFinished());
    EXPECT_TRUE(server.request().startsWith("GET /letter.pdf?id=7 ")) << server.request().toStdString();
    EXPECT_TRUE(server.request().contains("X-Token: secret\r\nX-More: yes"))
        << server.request().toStdString();
    docManager()->close(document);
}

TEST(Transfer, ShowsTheFirstPageBeforeTheLastByteArrives)
{
    const QByteArray file = forStreaming(ofdOf({ "one", "two", "three", "four", "five" }));
    TestServer server(file, "long.ofd");
    server.holdAfter(file.size() / 2);
    int result = -1;
    IKWDocument *document = docManager()->open(server.address(), &result);
    ASSERT_EQ(result, 6);
    EXPECT_EQ(document->pageCount(), 5);
    EXPECT_EQ(document->getPageImage(1, QRectF()).pixel(10, 10), pageColor(1));
    EXPECT_TRUE(document->getPageImage(5, QRectF()).isNull());
    EXPECT_FALSE(document->getDocProperty("PermsEdit").toBool());
    EXPECT_TRUE(document->isArriving());
    EXPECT_FALSE(document->saveAs(testFile("half.ofd"), false, false));
    EXPECT_TRUE(document->lastError().contains("下载")) << document->lastError().toStdString();

    int finished = 0, more = 0;
    QObject::connect(document, &IKWDocument::moreArrived, [&] { ++more; });
    QObject::connect(document, &IKWDocument::downloadCloudFileFinished, [&] { ++finished; });
    server.goOn();
    EXPECT_TRUE(waitFor([&] { return finished == 1; }));
    EXPECT_GT(more, 0) << "views try again what they could not show";
    EXPECT_FALSE(document->isArriving());
    EXPECT_EQ(document->getPageImage(5, QRectF()).pixel(10, 10), pageColor(5));
    EXPECT_TRUE(document->getDocProperty("PermsEdit").toBool());
    EXPECT_TRUE(waitFor([&] { return document->findChildren<IKWHttpFile *>().isEmpty(); }));
    docManager()->close(document);
}

TEST(Transfer, TellsWhenItBreaksOffWhileTheUserReads)
{
    const QByteArray file = forStreaming(ofdOf({ "one", "two", "three", "four", "five" }));
    TestServer server(file, "long.ofd");
    server.holdAfter(file.size() / 2);
    IKWDocument *document = docManager()->open(server.address(), nullptr);
    ASSERT_TRUE(document);
    int errors = 0;
    QObject::connect(document, &IKWDocument::openURLError, [&] { ++errors; });
    server.breakOff();
    EXPECT_TRUE(waitFor([&] { return errors == 1; }));
    EXPECT_TRUE(waitFor([&] { return document->findChildren<IKWHttpFile *>().isEmpty(); }));
    docManager()->close(document);

    server.holdAfter(file.size() / 2);
    document = docManager()->open(server.address(), nullptr);
    ASSERT_TRUE(document);
    docManager()->close(document); // while its rest is on the way
    EXPECT_TRUE(waitFor([alive = QPointer<IKWDocument>(document)] { return !alive; }));
}

// Servers that make documents often name them "show.php", or not at all, or by another suffix.
TEST(Transfer, TellsTheKindByTheContent)
{
    const char *const names[][2] = { { "", ".pdf" }, { "show.php", ".pdf" }, { "letter.ofd", "letter.ofd" } };
    for (const auto &[name, ending] : names) {
        TestServer server(pdfOf({ "one", "two" }), name);
        int result = -1;
        IKWDocument *document = docManager()->open(server.address(), &result);
        ASSERT_TRUE(document) << result;
        EXPECT_EQ(document->pageCount(), 2);
        EXPECT_EQ(document->docType(), PdfDocument) << name;
        EXPECT_TRUE(document->cloudFileName().endsWith(ending)) << document->cloudFileName().toStdString();
        docManager()->close(document);
    }
}

TEST(Transfer, SaysWhatADownloadLacked)
{
    const auto open = [](const TestServer &server) {
        int result = -1;
        EXPECT_EQ(docManager()->open(server.address(), &result), nullptr);
        return result;
    };
    EXPECT_EQ(open(TestServer("text", QString())), 2);
    EXPECT_EQ(open(TestServer("text", "notes.txt")), 0);
    EXPECT_EQ(open(TestServer("no pdf", "a.pdf")), 3);
    TestServer breaking(pdfOf({ "one" }), "a.pdf");
    breaking.holdAfter(100);
    std::thread later([&] {
        while (breaking.request().isEmpty())
            std::this_thread::yield();
        breaking.breakOff();
    });
    EXPECT_EQ(open(breaking), 1);
    later.join();
}

TEST(Transfer, UploadsTheDocumentAsItStandsNow)
{
    const QString path = writeTestFile("edited.pdf", pdfOf({ "one", "two", "three" }));
    IKWDocument *document = docManager()->open(path, nullptr);
    ASSERT_TRUE(document);
    ASSERT_TRUE(document->deletePage(2));
    int finished = 0, failed = 0;
    QObject::connect(document, &IKWDocument::uploadURLFinished, [&] { ++finished; });
    QObject::connect(document, &IKWDocument::uploadURLError, [&] { ++failed; });
    const auto pagesIn = [](const QByteArray &data) {
        return docManager()->filePageCount(writeTestFile("posted.pdf", data));
    };
    {
        TestServer server("", "store");
        EXPECT_TRUE(document->uploadFile(server.address() + "?header=X-Token%2Csecret", QString()));
        EXPECT_TRUE(server.request().contains("X-Token: secret")) << server.request().toStdString();
        EXPECT_FALSE(server.request().contains("header="));
        EXPECT_EQ(pagesIn(server.posted()), 2);
        EXPECT_TRUE(server.request().contains("X-Name: edited.pdf"));
        EXPECT_EQ(document->uploadFileWithResponse(server.address()), "stored");
        ASSERT_TRUE(document->deletePage(1));
        EXPECT_TRUE(document->saveAs(server.address(), false, false));
        EXPECT_EQ(pagesIn(server.posted()), 1);
        EXPECT_EQ(finished, 3);
        EXPECT_EQ(failed, 0);
    }
    EXPECT_FALSE(document->uploadFile("http://127.0.0.1:1/store", QString()));
    EXPECT_FALSE(document->saveAs("http://127.0.0.1:1/store", false, true));
    EXPECT_FALSE(document->lastError().isEmpty());
    EXPECT_EQ(document->filePath(), path);
    EXPECT_EQ(failed, 2);
    docManager()->close(document);
}

TEST(Transfer, EachSpeaksOfItsOwnRequestsOnly)
{
    TestServer server("content", "a.txt");
    QScopedPointer<IKWHttpFile> first(docManager()->createHttpFile(nullptr));
    QScopedPointer<IKWHttpFile> second(docManager()->createHttpFile(nullptr));
    std::string heard;
    QObject::connect(first.data(), &IKWHttpFile::downloadFinished, [&] { heard += "down "; });
    QObject::connect(first.data(), &IKWHttpFile::uploadURLFinished, [&] { heard += "up "; });
    QObject::connect(second.data(), &IKWHttpFile::downloadFinished, [&] { heard += "other "; });
    QScopedPointer<QBuffer> buffer(first->downloadToMemory(server.address(), {}));
    ASSERT_TRUE(buffer);
    EXPECT_EQ(buffer->readAll(), "content");
    EXPECT_EQ(first->state(), 3);
    EXPECT_TRUE(first->uploadFile(server.address(), writeTestFile("b.txt", "upward"), QString()));
    EXPECT_EQ(first->uploadFileName(), "b.txt");
    EXPECT_EQ(server.posted(), "upward");
    EXPECT_EQ(heard, "down up ");
}

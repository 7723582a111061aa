// Documents from a server and to it.
#include <QBuffer>
#include <QPointer>
#include <gtest/gtest.h>

#include "document/IKWDocEncryptManager.h"
#include "document/IKWHttpFile.h"
#include "tests/document/sample_files.h"
#include "tests/document/test_host.h"

// Opens, reads and uploads documents over HTTP against a TestServer that runs on a thread of this
// process. The tests go from whole answers to halted and broken ones, wrong names and contents,
// and then to what is posted. holdAfter() has to be called before the request that it is to stop,
// and goOn() or breakOff() ends that halt. Where a document goes on loading after open() has
// returned, waitFor() runs the event loop until its signals or deletions have come.
TEST(Transfer, OpensADocumentFromAnAddress)
{
    TestServer server(pdfOf({ "one", "two" }), "letter.pdf");
    // The query holds things for the server and for the client. "id" is passed on; "header"
    // becomes header lines, with a comma between name and value and a semicolon between headers;
    // "docIndex" is kept back too.
    const QString name = server.address() + "?id=7&header=X-Token%2Csecret;X-More%2Cyes&docIndex=0";
    int result = -1;
    IKWDocument *document = docManager()->open(name, &result);
    // 6 is the code for a document opened from an address; the failures tested further down give 0
    // to 3.
    ASSERT_EQ(result, 6);
    EXPECT_EQ(document->pageCount(), 2);
    EXPECT_EQ(document->filePath(), name);
    EXPECT_EQ(document->cloudFileName(), "letter.pdf");
    EXPECT_TRUE(document->isCloudFile());
    EXPECT_TRUE(document->isDownloadCloudFileFinished());
    // The blank right after "id=7" proves that nothing else of the query was sent.
    EXPECT_TRUE(server.request().startsWith("GET /letter.pdf?id=7 ")) << server.request().toStdString();
    EXPECT_TRUE(server.request().contains("X-Token: secret\r\nX-More: yes"))
        << server.request().toStdString();
    docManager()->close(document);
}

// Its only page can be counted without the password, which is "u".
static const char protectedPdf[] = R"(%PDF-1.7
%1234
1 0 obj
<< /Pages 2 0 R /Type /Catalog >>
endobj
2 0 obj
<< /Count 1 /Kids [ 3 0 R ] /Type /Pages >>
endobj
3 0 obj
<< /MediaBox [ 0 0 9 9 ] /Parent 2 0 R /Resources 4 0 R /Rotate 0 /Type /Page >>
endobj
4 0 obj
<< >>
endobj
5 0 obj
<< /Filter /Standard /Length 40 /O <853fee3f6550fc3bc212797eaed99cc9be53347583a738e25fdfb1242bf93366> /P -4 /R 2 /U <9738a6cf16bcf79af16933bdd8c8904c6d3c187fd58a3e14ce0e6107ce7eb87b> /V 1 >>
endobj
xref
0 6
0000000000 65535 f 
0000000015 00000 n 
0000000064 00000 n 
0000000123 00000 n 
0000000219 00000 n 
0000000240 00000 n 
trailer << /Root 1 0 R /Size 6 /ID [<1ac4bebb518aece8e2fa2842f84a82e5><1ac4bebb518aece8e2fa2842f84a82e5>] /Encrypt 5 0 R >>
startxref
446
%%EOF)";

TEST(Transfer, ProtectedDocumentsAskForTheirPassword)
{
    TestServer server(protectedPdf, "locked.pdf");
    int result = -1;
    IKWDocument *document = docManager()->open(server.address(), &result);
    // A document that lacks its password is handed out all the same, since its encryptManager() is
    // needed to unlock it.
    ASSERT_TRUE(document);
    EXPECT_EQ(result, IKWDocManager::Encrypted);
    // A wrong password is refused but does not use the document up: the right one works straight
    // afterwards.
    EXPECT_FALSE(document->encryptManager()->openEncryptDoc("admin", "x"));
    EXPECT_TRUE(document->encryptManager()->openEncryptDoc("admin", "u"));
    EXPECT_EQ(document->pageCount(), 1);
    docManager()->close(document);
}

TEST(Transfer, ShowsTheFirstPageBeforeTheLastByteArrives)
{
    const QByteArray file = forStreaming(ofdOf({ "one", "two", "three", "four", "five" }));
    TestServer server(file, "long.ofd");
    // The server stops halfway, so open() has to come back with just the first half of the file.
    server.holdAfter(file.size() / 2);
    int result = -1;
    IKWDocument *document = docManager()->open(server.address(), &result);
    ASSERT_EQ(result, 6);
    EXPECT_EQ(document->pageCount(), 5);
    // Page 1 lies within the half that has arrived. Page 5 does not, and gives a null picture
    // instead of a wrong or blank one.
    EXPECT_EQ(document->getPageImage(1, QRectF()).pixel(10, 10), pageColor(1));
    EXPECT_TRUE(document->getPageImage(5, QRectF()).isNull());
    // Until the rest is there the document may be neither edited nor saved, since a copy made now
    // would lack pages. The refusal names the download as its reason.
    EXPECT_FALSE(document->getDocProperty("PermsEdit").toBool());
    EXPECT_TRUE(document->isArriving());
    EXPECT_FALSE(document->saveAs(testFile("half.ofd"), false, false));
    EXPECT_TRUE(document->lastError().contains("下载")) << document->lastError().toStdString();

    int finished = 0, more = 0;
    // The signals are connected before goOn(), so none can be missed.
    QObject::connect(document, &IKWDocument::moreArrived, [&] { ++more; });
    QObject::connect(document, &IKWDocument::downloadCloudFileFinished, [&] { ++finished; });
    server.goOn();
    EXPECT_TRUE(waitFor([&] { return finished == 1; }));
    EXPECT_GT(more, 0) << "views try again what they could not show";
    EXPECT_FALSE(document->isArriving());
    EXPECT_EQ(document->getPageImage(5, QRectF()).pixel(10, 10), pageColor(5));
    EXPECT_TRUE(document->getDocProperty("PermsEdit").toBool());
    // The download object is a child of the document and is removed by the event loop a little
    // later, not together with the last signal.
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
    // open() has already returned successfully, so the break can no longer be told by a result
    // code and comes as a signal, once.
    server.breakOff();
    EXPECT_TRUE(waitFor([&] { return errors == 1; }));
    EXPECT_TRUE(waitFor([&] { return document->findChildren<IKWHttpFile *>().isEmpty(); }));
    docManager()->close(document);

    // The halt applies to one answer, so it is set again for the second download.
    server.holdAfter(file.size() / 2);
    document = docManager()->open(server.address(), nullptr);
    ASSERT_TRUE(document);
    docManager()->close(document); // while its rest is on the way
    // The object outlives close() until the event loop runs, so a QPointer can still be made from
    // it. It turns null when the document is deleted.
    EXPECT_TRUE(waitFor([alive = QPointer<IKWDocument>(document)] { return !alive; }));
}

// Servers that make documents often name them "show.php", or not at all, or by another suffix.
TEST(Transfer, TellsTheKindByTheContent)
{
    // Pairs of the name the server uses and the ending that the document's name must get. Without
    // a usable suffix ".pdf" is found from the content; a wrong ".ofd" stays in the name, though
    // the document counts as PDF.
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
    // The codes keep the cases apart: 2 for a nameless file of unknown content, 0 for a suffix
    // that is no document's, 3 for a ".pdf" that holds none, and 1 below for a broken connection.
    EXPECT_EQ(open(TestServer("text", QString())), 2);
    EXPECT_EQ(open(TestServer("text", "notes.txt")), 0);
    EXPECT_EQ(open(TestServer("no pdf", "a.pdf")), 3);
    TestServer breaking(pdfOf({ "one" }), "a.pdf");
    breaking.holdAfter(100);
    // open() blocks this thread until the download ends, so another one has to break it off. It
    // waits for the request first, so that the break falls into this answer.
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
    // The change is not saved to the file, so two pages in the upload show that the document was
    // sent as it stands in memory.
    ASSERT_TRUE(document->deletePage(2));
    int finished = 0, failed = 0;
    QObject::connect(document, &IKWDocument::uploadURLFinished, [&] { ++finished; });
    QObject::connect(document, &IKWDocument::uploadURLError, [&] { ++failed; });
    // Counting by way of a file also shows that the posted bytes are a readable document.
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
        // Given an address, saveAs() uploads instead of writing a file, and signals it like the
        // two uploads before: three in all.
        EXPECT_TRUE(document->saveAs(server.address(), false, false));
        EXPECT_EQ(pagesIn(server.posted()), 1);
        EXPECT_EQ(finished, 3);
        EXPECT_EQ(failed, 0);
    }
    // Nothing is expected to listen on this port, so the connection fails.
    EXPECT_FALSE(document->uploadFile("http://127.0.0.1:1/store", QString()));
    EXPECT_FALSE(document->saveAs("http://127.0.0.1:1/store", false, true));
    EXPECT_FALSE(document->lastError().isEmpty());
    // The failed saveAs() must leave the document with its old path.
    EXPECT_EQ(document->filePath(), path);
    EXPECT_EQ(failed, 2);
    docManager()->close(document);
}

TEST(Transfer, EachSpeaksOfItsOwnRequestsOnly)
{
    TestServer server("content", "a.txt");
    // The second object makes no request. It is there to show that it does not hear the signals of
    // the first.
    QScopedPointer<IKWHttpFile> first(docManager()->createHttpFile(nullptr));
    QScopedPointer<IKWHttpFile> second(docManager()->createHttpFile(nullptr));
    std::string heard;
    QObject::connect(first.data(), &IKWHttpFile::downloadFinished, [&] { heard += "down "; });
    QObject::connect(first.data(), &IKWHttpFile::uploadURLFinished, [&] { heard += "up "; });
    QObject::connect(second.data(), &IKWHttpFile::downloadFinished, [&] { heard += "other "; });
    // The caller owns the buffer, which stands at its beginning, ready to be read.
    QScopedPointer<QBuffer> buffer(first->downloadToMemory(server.address(), {}));
    ASSERT_TRUE(buffer);
    EXPECT_EQ(buffer->readAll(), "content");
    EXPECT_EQ(first->state(), 3);
    EXPECT_TRUE(first->uploadFile(server.address(), writeTestFile("b.txt", "upward"), QString()));
    EXPECT_EQ(first->uploadFileName(), "b.txt");
    EXPECT_EQ(server.posted(), "upward");
    // Comparing the whole string checks the order, that each signal came once, and that "other"
    // did not come.
    EXPECT_EQ(heard, "down up ");
}

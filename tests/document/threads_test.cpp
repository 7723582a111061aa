// Pages drawn on other threads. Run with ThreadSanitizer now and then: it has to stay quiet.
#include <atomic>
#include <string>
#include <thread>
#include <vector>

#include <gtest/gtest.h>

#include "document/fixed/TurnLock.h"
#include "document/IKWDocTextManager.h"
#include "tests/document/sample_files.h"
#include "tests/document/test_host.h"

// Draws each page, somewhere smaller and somewhere in print; the number of pictures that came out right.
static int drawPages(IKWDocument *document, int rounds)
{
    int good = 0;
    for (int i = 0; i < rounds; ++i) {
        // Runs through pages 1 to 20 and starts over, i = 20 being page 1 again, so threads at
        // work together can meet on a page.
        const int page = 1 + i % 20;
        const QImage image = document->getPageImage(page, QRectF(0, 0, 60, 60));
        document->getThumbnail(page, 0.2f);
        document->pageSize(page);
        // The pages differ in colour, so a picture that belongs to another page does not count.
        if (!image.isNull() && image.pixel(20, 20) == pageColor(page))
            ++good;
    }
    return good;
}

class Threads : public testing::TestWithParam<const char *> {
protected:
    // The name keeps apart the files of documents that are open together, such as first.pdf and
    // second.pdf.
    static IKWDocument *open(const char *name)
    {
        const QStringList pages = QVector<QString>(20, "some text").toList();
        const bool pdf = QLatin1String(GetParam()) == QLatin1String("pdf");
        return docManager()->open(
            writeTestFile(QString(name) + GetParam(), (pdf ? pdfOf : ofdOf)(pages)), nullptr);
    }
};
INSTANTIATE_TEST_SUITE_P(
    , Threads, testing::Values("pdf", "ofd"), [](const auto &kind) { return kind.param; });

TEST_P(Threads, DrawTwoDocumentsAndOneDocumentAtOnce)
{
    IKWDocument *first = open("first."), *second = open("second.");
    ASSERT_TRUE(first && second);
    IKWDocTextManager *texts = first->textManager();
    // Each drawing thread writes its own element, and they are read after join(), so no lock is
    // needed.
    int good[3] = {};
    std::thread workers[] = { std::thread([&] { good[0] = drawPages(first, 200); }),
        std::thread([&] { good[1] = drawPages(first, 200); }),
        std::thread([&] { good[2] = drawPages(second, 200); }), std::thread([&] {
            for (int i = 0; i < 200; ++i)
                texts->getText(1 + i % 20);
        }) };
    for (int i = 0; i < 50; ++i) { // the user goes on meanwhile
        first->setScale(i % 2 ? 1 : 1.5f);
        first->getPageImage(1 + i % 20, QRectF());
        first->visiblePages("21", false, QString());
    }
    for (std::thread &worker : workers)
        worker.join();
    // Three threads draw 200 pictures each; the fourth reads text and just has to get through.
    EXPECT_EQ(good[0] + good[1] + good[2], 600);
    docManager()->close(first);
    docManager()->close(second);
}

// Whoever has just had it asks again before the others are awake.
TEST(Turns, GoToWhoeverCameFirst)
{
    TurnLock lock;
    std::string order; // under the lock
    std::vector<std::thread> threads;
    const auto wait = [&](char name, bool first) {
        threads.emplace_back([&, name, first] {
            // The cast to void gives both branches the same type.
            first ? void(lock.lockFirst(std::chrono::minutes(1))) : lock.lock();
            order += name;
            lock.unlock();
        });
        // Gives the thread time to queue up, so that they wait in the order a, b, w.
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
    };
    // The same thread may take the lock again, but must then let go as often as it took it.
    lock.lock();
    lock.lock();
    wait('a', false);
    wait('b', false);
    wait('w', true);
    // Needs a thread of its own, since this one holds the lock and would get it at once. A wait
    // that was given up must not leave a place in the queue.
    threads.emplace_back([&] { EXPECT_FALSE(lock.lockFirst(std::chrono::milliseconds(1))); });
    threads.back().join();
    threads.pop_back();
    lock.unlock();
    EXPECT_EQ(order, "") << "it was taken twice";
    lock.unlock();
    lock.lock();
    // The "w" came last but asked with lockFirst(), so it goes ahead of "a" and "b". This thread
    // asked after them and gets its turn when they are done.
    EXPECT_EQ(order, "wab");
    lock.unlock();
    for (std::thread &thread : threads)
        thread.join();
}

TEST_P(Threads, AnswersTheWindowNothingWhileItIsFreed)
{
    IKWDocument *document = open("freed.");
    ASSERT_TRUE(document);
    document->setDocProperty("Title", "Contract");
    EXPECT_EQ(document->getDocProperty("Title").toString(), "Contract");
    docManager()->close(document);
    // close() does not delete the object at once, so the pointer can still be asked and answers
    // with an empty value.
    EXPECT_EQ(document->getDocProperty("Title").toString(), "");
}

TEST_P(Threads, ClosingWaitsForThoseWhoDraw)
{
    for (int round = 0; round < 20; ++round) {
        IKWDocument *document = open("closing.");
        ASSERT_TRUE(document);
        std::atomic<int> drawn{ 0 };
        std::thread worker([&] {
            // A null picture is the sign that the document has been closed; the limit of 2000 ends
            // the loop if that sign does not come.
            for (int i = 0; i < 2000 && !document->getPageImage(1 + i % 20, QRectF()).isNull(); ++i)
                ++drawn;
        });
        // Makes sure that drawing is under way when close() is called.
        while (drawn < 3)
            std::this_thread::yield();
        // Empties the document but keeps the object, which the worker goes on asking. The
        // manager's close() has to wait until the worker is joined.
        document->close();
        EXPECT_EQ(document->pageCount(), 0);
        worker.join(); // found nothing more to draw
        EXPECT_LT(drawn, 2000);
        docManager()->close(document);
    }
}

// The reader inside the window of a program that knows only X11.
#include <set>

#include <QDir>
#include <QProcess>
#include <QTemporaryDir>
#include <QTemporaryFile>
#include <QTest>
#include <gtest/gtest.h>

#include "automation/component/KWComponentObject.h"
#include "tests/automation/display.h"
#include "tests/automation/plain_host.h"
#include "tests/document/sample_files.h"

// Puts readers into windows that the test makes through XCB and then asks the X server what is to
// be seen there: the one child window, its place and the number of its colours. The fixture gives
// each test a display, a three-page document and helpers for all this. Readers draw from another
// process and in their own time, so the tests repeat such questions with qWaitFor. The test
// process itself stays on the offscreen platform; only the moment of connecting is switched to
// xcb.
class Window : public testing::Test {
protected:
    void SetUp() override
    {
        qputenv("DISPLAY", display.name); // for the server
        // The reader opens the file by its name, so the data must not stay in this process's
        // buffer.
        ASSERT_TRUE(
            document.open() && document.write(pdfOf({ "one", "two", "three" })) > 0 && document.flush());
    }

    // The platform is xcb only while create runs, since a server takes its environment from the
    // process that starts it. The result may be null, which callers have to check.
    std::unique_ptr<KWComponentObject> openReader(const QString &path)
    {
        qputenv("QT_QPA_PLATFORM", "xcb");
        auto reader = KWComponentObject::create("QuorelReaderAPI");
        qputenv("QT_QPA_PLATFORM", "offscreen");
        EXPECT_TRUE(reader && reader->call("openFile", { path, false }) == KWComponentObject::Done);
        return reader;
    }
    xcb_window_t newWindow()
    {
        const xcb_window_t window = xcb_generate_id(x);
        xcb_create_window(x, XCB_COPY_FROM_PARENT, window, display.root(), 0, 0, 900, 700, 0,
            XCB_WINDOW_CLASS_INPUT_OUTPUT, XCB_COPY_FROM_PARENT, 0, nullptr);
        xcb_map_window(x, window);
        // The X server handles the requests of one connection in order, so the answer to this one
        // proves that the window exists and is mapped.
        display.placeOf(window); // others find it from now on
        return window;
    }
    // The only window inside this one.
    xcb_window_t inside(xcb_window_t window)
    {
        const QVector<xcb_window_t> all = display.windowsIn(window);
        // None and several are treated alike, so a second child would count as a failure too.
        return all.size() == 1 ? all.first() : XCB_NONE;
    }
    // An invalid rectangle as long as there is no single child, so comparisons with a place simply
    // stay false until it appears.
    QRect placeIn(xcb_window_t window)
    {
        const xcb_window_t child = inside(window);
        return child ? display.placeOf(child) : QRect();
    }
    // Counts different pixel values as a sign that something is drawn, as an evenly filled area
    // has just one.
    int coloursIn(xcb_window_t window, const QRect &area)
    {
        xcb_get_image_reply_t *image = xcb_get_image_reply(x,
            xcb_get_image(x, XCB_IMAGE_FORMAT_Z_PIXMAP, window, int16_t(area.x()), int16_t(area.y()),
                uint16_t(area.width()), uint16_t(area.height()), ~0u),
            nullptr);
        // The request fails, for example, when the window is gone or the area reaches beyond it.
        // The 0 lets a waiting caller try again.
        if (!image)
            return 0;
        const auto *pixels = reinterpret_cast<const uint32_t *>(xcb_get_image_data(image));
        // The length is in bytes and a pixel is read as four: an area of 800 by 600 gives 1920000
        // / 4 = 480000 values.
        const std::set<uint32_t> colours(pixels, pixels + xcb_get_image_data_length(image) / 4);
        free(image);
        return int(colours.size());
    }
    // Sends the event directly to the reader's window, so neither a keyboard nor the real focus is
    // involved. It reaches the reader only if the window has exactly one child.
    void pressPageDown(xcb_window_t window)
    {
        xcb_key_press_event_t event = {};
        event.response_type = XCB_KEY_PRESS;
        event.detail = 117;
        event.event = inside(window);
        event.same_screen = 1;
        xcb_send_event(x, false, event.event, XCB_EVENT_MASK_KEY_PRESS, reinterpret_cast<char *>(&event));
        // XCB collects requests, and without this the key might not leave before the wait.
        xcb_flush(x);
    }

    const TestDisplay display;
    // Borrowed from display, which therefore has to be declared first.
    xcb_connection_t *const x = display.x;
    QTemporaryFile document{ QDir::tempPath() + "/XXXXXX.pdf" };
};

TEST_F(Window, TakesItsPlaceAndOutlivesIt)
{
    const auto reader = openReader(document.fileName());
    ASSERT_TRUE(reader);
    const xcb_window_t second = newWindow(), first = newWindow(); // on top of the other
    const QRect place(10, 20, 800, 600), larger(0, 0, 900, 700);
    // A failed showIn leaves the reader usable, as the next line shows with a real window.
    EXPECT_FALSE(reader->showIn(1, place));
    ASSERT_TRUE(reader->showIn(first, place));
    EXPECT_TRUE(QTest::qWaitFor([&] { return placeIn(first) == place; }));
    EXPECT_TRUE(QTest::qWaitFor([&] { return coloursIn(first, place) > 20; }, 10000)); // it shows something
    reader->setPlace(larger);
    EXPECT_TRUE(QTest::qWaitFor([&] { return placeIn(first) == larger; }));

    // X destroys the children together with their parent, so the reader loses its window without
    // being asked.
    xcb_destroy_window(x, first); // and the reader's with it
    EXPECT_FALSE(placeIn(first).isValid());
    // Now the reader has no window to move. The call must do no harm, and showIn has to give it a
    // new one.
    reader->setPlace(place);
    ASSERT_TRUE(reader->showIn(second, place));
    EXPECT_TRUE(
        QTest::qWaitFor([&] { return placeIn(second) == place && coloursIn(second, place) > 20; }, 10000));
}

TEST_F(Window, ADialogHoldsUpOnlyItsOwnReader)
{
    QTemporaryFile copy(QDir::tempPath() + "/XXXXXX.pdf");
    // Writing left the position at the end, from where readAll would return nothing.
    document.seek(0);
    ASSERT_TRUE(copy.open() && copy.write(document.readAll()) > 0 && copy.flush());
    const auto asking = openReader(document.fileName()), other = openReader(copy.fileName());
    ASSERT_TRUE(asking && other);
    const xcb_window_t window = newWindow(), otherWindow = newWindow();
    const QRect place(0, 0, 800, 600);
    ASSERT_TRUE(asking->showIn(window, place) && other->showIn(otherWindow, place));
    // Presses the key up to 20 times, 50 ms apart, because the first ones may come before the
    // reader is ready. It stops as soon as page 2 is reached; a reader that is held up uses all
    // tries and stays on page 1.
    const auto pageAfterKeys = [this](KWComponentObject &reader, xcb_window_t at) {
        reader.focusWindow();
        QVariant page;
        for (int i = 0; i < 20 && page.toInt() < 2; ++i) {
            pressPageDown(at);
            QTest::qWait(50);
            reader.call("getCurPage", {}, &page);
        }
        return page.toInt();
    };
    QVariant shown;
    // Alert answers while its dialog is still open. Nobody closes it, so it blocks this reader for
    // the rest of the test.
    asking->call("Alert", { "?" }, &shown);
    EXPECT_TRUE(shown.toBool());
    EXPECT_EQ(pageAfterKeys(*other, otherWindow), 2);
    EXPECT_EQ(pageAfterKeys(*asking, window), 1);
}

// Both have a question open. Whose window goes has lost his user, and the other one waits on.
TEST_F(Window, AQuestionThatNobodySeesAnyMoreIsAnswered)
{
    qputenv("QT_QPA_PLATFORM", "xcb");
    PlainHost leaving, staying;
    qputenv("QT_QPA_PLATFORM", "offscreen");
    const QByteArray fails = R"({"call": "openFile", "args": ["/no/such.ofd", false]})"; // and says so
    const xcb_window_t window = newWindow(), other = newWindow();
    const auto showIn = [](PlainHost &host, xcb_window_t parent) {
        host.ask(R"({"create": "QuorelReaderAPI"})");
        const QByteArray place = R"({"window": {"parent": )" + QByteArray::number(parent) + "}}";
        EXPECT_EQ(host.ask(place)["result"], true);
    };
    // True if a whole second passes with nothing but events. An answer makes it false and is used
    // up by that, so it cannot be read again afterwards.
    const auto waits = [](PlainHost &host) {
        while (host.socket.waitForReadyRead(1000)) {
            while (host.socket.canReadLine()) {
                if (!host.next().contains("event"))
                    return false;
            }
        }
        return true;
    };
    showIn(leaving, window);
    showIn(staying, other);
    for (PlainHost *host : { &leaving, &staying })
        host->send(fails);
    EXPECT_TRUE(waits(leaving) && waits(staying));

    xcb_destroy_window(x, window);
    // No request that waits for a reply follows on this connection, so the destruction has to be
    // pushed out by hand.
    xcb_flush(x);
    // The openFile sent above gets its answer now. Repeating it below returns without a wait, as
    // the reader has no window any more, and the message can still be asked for.
    EXPECT_EQ(leaving.answer()["result"], false);
    EXPECT_EQ(leaving.ask(fails)["result"], false);
    EXPECT_TRUE(leaving.ask(R"({"call": "getLastMessage"})")["result"].toString().contains("文件不存在"));
    EXPECT_TRUE(waits(staying));
    // Hiding the window ends the question as well. The answer to this request comes first, then
    // the one to the openFile that waited.
    EXPECT_EQ(staying.ask(R"({"window": {"visible": false}})")["result"], true);
    EXPECT_EQ(staying.answer()["result"], false);
}

// As behind ssh -X, where the root window and other programs are out of reach.
TEST_F(Window, ComesToAScreenThatDoesNotTrustIt)
{
    QTemporaryDir home;
    const QString keys = home.filePath("keys");
    // Writes a key of the untrusted kind to a file of its own. A program that connects with it is
    // restricted by the X server.
    ASSERT_EQ(
        QProcess::execute("xauth", { "-q", "-f", keys, "generate", display.name, ".", "untrusted" }), 0);
    QProcessEnvironment settings = QProcessEnvironment::systemEnvironment();
    settings.insert("XAUTHORITY", keys);
    // A separate directory for runtime files keeps this process apart from others of the same
    // user.
    settings.insert("XDG_RUNTIME_DIR", home.path());
    settings.insert("QT_QPA_PLATFORM", "xcb");
    QProcess reader;
    reader.setProcessEnvironment(settings);
    reader.start(qEnvironmentVariable("KW_INST") + "/quorelreader/QuorelReader", { document.fileName() });
    const QRect ribbon(0, 100, 1200, 100);
    // The test looks through its own connection, which has no such restriction, and an image of
    // the root includes the windows on it.
    EXPECT_TRUE(QTest::qWaitFor([&] { return coloursIn(display.root(), ribbon) > 10; }, 20000));
    reader.kill();
    reader.waitForFinished();
}

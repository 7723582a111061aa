// The reader inside the window of a program that knows only X11.
#include <set>

#include <QDir>
#include <QTemporaryFile>
#include <QTest>
#include <gtest/gtest.h>

#include "automation/component/KWComponentObject.h"
#include "tests/automation/display.h"
#include "tests/document/sample_files.h"

class Window : public testing::Test {
protected:
    void SetUp() override
    {
        qputenv("DISPLAY", display.name); // for the server
        qputenv("QT_QPA_PLATFORM", "xcb");
        reader = KWComponentObject::create("QuorelReaderAPI");
        qputenv("QT_QPA_PLATFORM", "offscreen");
        ASSERT_TRUE(reader);
    }
    void TearDown() override
    {
        reader.reset();
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    }

    xcb_window_t newWindow()
    {
        const xcb_window_t window = xcb_generate_id(x);
        xcb_create_window(x, XCB_COPY_FROM_PARENT, window, display.root(), 0, 0, 900, 700, 0,
            XCB_WINDOW_CLASS_INPUT_OUTPUT, XCB_COPY_FROM_PARENT, 0, nullptr);
        xcb_map_window(x, window);
        xcb_flush(x);
        return window;
    }
    // The place of the only window inside this one.
    QRect placeIn(xcb_window_t window)
    {
        const QVector<xcb_window_t> inside = display.windowsIn(window);
        return inside.size() == 1 ? display.placeOf(inside.first()) : QRect();
    }
    int coloursIn(xcb_window_t window, const QRect &area)
    {
        xcb_get_image_reply_t *image = xcb_get_image_reply(x,
            xcb_get_image(x, XCB_IMAGE_FORMAT_Z_PIXMAP, window, int16_t(area.x()), int16_t(area.y()),
                uint16_t(area.width()), uint16_t(area.height()), ~0u),
            nullptr);
        if (!image)
            return 0;
        const auto *pixels = reinterpret_cast<const uint32_t *>(xcb_get_image_data(image));
        const std::set<uint32_t> colours(pixels, pixels + xcb_get_image_data_length(image) / 4);
        free(image);
        return int(colours.size());
    }

    const TestDisplay display;
    xcb_connection_t *const x = display.x;
    std::unique_ptr<KWComponentObject> reader;
};

TEST_F(Window, TakesItsPlaceAndOutlivesIt)
{
    const xcb_window_t second = newWindow(), first = newWindow(); // on top of the other
    const QRect place(10, 20, 800, 600), larger(0, 0, 900, 700);
    QTemporaryFile document(QDir::tempPath() + "/XXXXXX.pdf");
    ASSERT_TRUE(document.open() && document.write(pdfOf({ "one" })) > 0 && document.flush());
    ASSERT_EQ(reader->call("openFile", { document.fileName(), false }), KWComponentObject::Done);
    EXPECT_FALSE(reader->showIn(1, place));
    ASSERT_TRUE(reader->showIn(first, place));
    EXPECT_TRUE(QTest::qWaitFor([&] { return placeIn(first) == place; }));
    EXPECT_TRUE(QTest::qWaitFor([&] { return coloursIn(first, place) > 20; }, 10000)); // it shows something
    reader->setPlace(larger);
    EXPECT_TRUE(QTest::qWaitFor([&] { return placeIn(first) == larger; }));

    xcb_destroy_window(x, first); // and the reader's with it
    EXPECT_FALSE(placeIn(first).isValid());
    reader->setPlace(place);
    ASSERT_TRUE(reader->showIn(second, place));
    EXPECT_TRUE(
        QTest::qWaitFor([&] { return placeIn(second) == place && coloursIn(second, place) > 20; }, 10000));
}

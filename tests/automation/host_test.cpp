// A program with the reader control in its window, on a display.
#include <QTest>

#include "tests/automation/display.h"

// Runs reader-host on a private X display and checks from outside, through the X window tree, that
// the reader's window fills the control's at several sizes. SetUp waits until findReader has met
// three nested windows and stored their ids, which isFilled and the test then use.
class HostWindow : public testing::Test {
protected:
    void SetUp() override
    {
        QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
        environment.insert("DISPLAY", display.name);
        environment.insert("QT_QPA_PLATFORM", "xcb");
        host.setProcessEnvironment(environment);
        host.start(qEnvironmentVariable("KW_INST") + "/bin/reader-host", QStringList());
        ASSERT_TRUE(QTest::qWaitFor([this] { return findReader(); }, 20000));
    }
    void TearDown() override
    {
        host.kill();
        host.waitForFinished();
    }
    // The host's window holds that of the control, and this one that of the reader's program.
    bool findReader()
    {
        for (const xcb_window_t top : display.windowsIn(display.root())) {
            for (const xcb_window_t part : display.windowsIn(top)) {
                window = top;
                control = part;
                // value(0) gives 0 where there is no child, so the search goes on to the next
                // candidate.
                reader = display.windowsIn(part).value(0);
                if (reader)
                    return true;
            }
        }
        return false;
    }
    bool isFilled() const
    {
        // X gives a position relative to the parent, so a filling window lies at 0,0 with its
        // parent's size.
        return display.placeOf(reader) == QRect(QPoint(), display.placeOf(control).size());
    }

    const TestDisplay display;
    QProcess host;
    xcb_window_t window = 0, control = 0, reader = 0;
};

TEST_F(HostWindow, IsFilledByTheReaderAtAnySize)
{
    EXPECT_TRUE(QTest::qWaitFor([this] { return isFilled(); }));
    for (const uint32_t width : { 700u, 500u, 900u }) {
        const uint32_t size[] = { width, 600 };
        xcb_configure_window(display.x, window, XCB_CONFIG_WINDOW_WIDTH | XCB_CONFIG_WINDOW_HEIGHT, size);
        xcb_flush(display.x);
        // At 700 the control must be 651 to 699 wide. The ranges for the three widths do not
        // overlap, so a size left from the step before cannot pass.
        const int inside = int(width) - 50;
        EXPECT_TRUE(QTest::qWaitFor([&] {
            const int now = display.placeOf(control).width();
            return now > inside && now < int(width) && isFilled();
        })) << width;
    }
}

// An X11 display of the tests' own, and what lies on it.
#ifndef TESTS_AUTOMATION_DISPLAY_H
#define TESTS_AUTOMATION_DISPLAY_H

#include <cstdlib>

#include <QProcess>
#include <QRect>
#include <QVector>
#include <gtest/gtest.h>
#include <xcb/xcb.h>

// Starts an Xvfb server on a free display number, connects to it over xcb, and answers questions
// about the window tree and window geometry. The constructor must read the server's reply before
// it can connect, and the destructor disconnects before it kills the server.
class TestDisplay {
public:
    TestDisplay()
    {
        // With -displayfd 1 the server picks the number and writes it to standard output once it
        // accepts clients; -noreset keeps it from resetting when its last client leaves.
        m_server.start("Xvfb",
            { "-displayfd", "1", "-noreset", "-screen", "0", "1200x900x24", "+extension", "SECURITY" });
        EXPECT_TRUE(m_server.waitForReadyRead(20000)) << "no Xvfb";
        name = ':' + m_server.readLine().trimmed();
        x = xcb_connect(name.constData(), nullptr);
        EXPECT_FALSE(xcb_connection_has_error(x));
    }
    ~TestDisplay()
    {
        xcb_disconnect(x);
        m_server.kill();
        m_server.waitForFinished();
    }

    xcb_window_t root() const { return xcb_setup_roots_iterator(xcb_get_setup(x)).data->root; }
    QVector<xcb_window_t> windowsIn(xcb_window_t window) const
    {
        QVector<xcb_window_t> found;
        xcb_query_tree_reply_t *tree = xcb_query_tree_reply(x, xcb_query_tree(x, window), nullptr);
        // A window that has gone yields a null tree, and so an empty list.
        for (int i = 0; tree && i < xcb_query_tree_children_length(tree); ++i)
            found.append(xcb_query_tree_children(tree)[i]);
        free(tree);
        return found;
    }
    QRect placeOf(xcb_window_t window) const
    {
        xcb_get_geometry_reply_t *at = xcb_get_geometry_reply(x, xcb_get_geometry(x, window), nullptr);
        const QRect place = at ? QRect(at->x, at->y, at->width, at->height) : QRect();
        free(at);
        return place;
    }

    QByteArray name;
    xcb_connection_t *x = nullptr;

private:
    QProcess m_server;
};

#endif

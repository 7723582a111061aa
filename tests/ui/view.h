// A document in a page view, for tests.
#ifndef TESTS_UI_VIEW_H
#define TESTS_UI_VIEW_H

#include <functional>
#include <memory>

#include <gtest/gtest.h>

#include <QApplication>
#include <QScrollBar>
#include <QTemporaryDir>
#include <QTest>
#include <QWheelEvent>

#include "document/IKWDocManager.h"
#include "document/IKWDocument.h"
#include "tests/document/sample_files.h"
#include "ui/view/KWDocViewScene.h"
#include "ui/window/SharedLayers.h"

inline IKWDocManager *manager()
{
    void *manager = nullptr;
    KW_CreateDocInstane(&manager, nullptr);
    return static_cast<IKWDocManager *>(manager);
}

// A view of 800 x 600 on a document that is written for it.
class View : public KWDocViewScene {
public:
    // The order matters: the layers are there before the document comes, and the size is set
    // before pages are laid out. A document that does not open throws, which gtest reports as a
    // failure; the destructor then does not run, so no null document is closed.
    explicit View(const QByteArray &file, const QString &suffix = "pdf")
        : KWDocViewScene(nullptr, nullptr)
    {
        addSharedLayers(this);
        // One counter for the whole process, so the files are called 1.pdf, 2.ofd and so on.
        static int number = 0;
        QFile source(m_folder.filePath(QString("%1.%2").arg(++number).arg(suffix)));
        source.open(QIODevice::WriteOnly);
        source.write(file);
        // Flushes the bytes, since the document is opened by its name next.
        source.close();
        doc = manager()->open(source.fileName(), nullptr);
        if (!doc)
            throw std::runtime_error("the test's document does not open");
        resize(800, 600);
        setDocument(doc);
        renderVisiblePages();
        show();
        QApplication::setActiveWindow(this);
        setFocus();
    }
    // The view lets go of the document before it is closed. The folder is a member and is removed
    // after this body, when nothing reads the file any more.
    ~View() override
    {
        setDocument(nullptr);
        manager()->close(doc);
    }

    // Renders the viewport at once, without waiting for a paint event. The fixed format makes
    // pixels comparable with opaque QRgb values.
    QImage seen() { return viewport()->grab().toImage().convertToFormat(QImage::Format_RGB32); }

    // Opened and closed by this view; a test may change it but must not close it.
    IKWDocument *doc;

private:
    QTemporaryDir m_folder;
};

// Texts for pages counted from 1. The third line bears no number, so it is the same on each page.
inline QStringList pages(int count)
{
    QStringList texts;
    for (int i = 1; i <= count; ++i)
        texts << QString("first line of %1\nsecond line of %1\nthird line").arg(i);
    return texts;
}

// The moves are built by hand to carry the left button as held down. The stop halfway gives the
// view a real path rather than one leap.
inline void drag(View *view, QPoint from, QPoint to)
{
    QTest::mousePress(view->viewport(), Qt::LeftButton, {}, from);
    for (QPoint place : { (from + to) / 2, to }) {
        QMouseEvent move(QEvent::MouseMove, place, Qt::NoButton, Qt::LeftButton, {});
        QApplication::sendEvent(view->viewport(), &move);
    }
    QTest::mouseRelease(view->viewport(), Qt::LeftButton, {}, to);
}

// The angle is in eighths of a degree: 120 is one notch away from the user, -120 one towards him.
inline void turnWheel(View *view, QPoint place, int angle, Qt::KeyboardModifiers keys)
{
    QWheelEvent event(place, view->viewport()->mapToGlobal(place), QPoint(), QPoint(0, angle), Qt::NoButton,
        keys, Qt::NoScrollPhase, false);
    QApplication::sendEvent(view->viewport(), &event);
}

#endif

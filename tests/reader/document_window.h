// Documents in the reader's real window, for tests.
#ifndef TESTS_READER_DOCUMENT_WINDOW_H
#define TESTS_READER_DOCUMENT_WINDOW_H

#include <memory>

#include <QAbstractButton>
#include <QApplication>
#include <QFile>
#include <QLabel>
#include <QPointer>
#include <QPushButton>
#include <QTemporaryDir>
#include <QTest>
#include <QTimer>
#include <gtest/gtest.h>

#include "document/IKWDocument.h"
#include "reader/mainframe/KWMainFrameApi.h"
#include "tests/document/sample_files.h"
#include "ui/frame/IKWFixedChildFrame.h"
#include "ui/frame/IKWMainWindow.h"
#include "ui/ribbon/KWRibbonBar.h"
#include "ui/ribbon/KWRibbonControl.h"
#include "ui/view/KWDocViewScene.h"
#include "ui/widgets/KWMessageBox.h"

// Each test gets its own window and temporary folder. Members are destroyed in reverse order, so
// the window and its open documents go before the folder with their files; keep folder declared
// above window.
class DocumentWindow : public testing::Test {
protected:
    DocumentWindow()
    {
        IKWMainWindow *made = nullptr;
        KWMainFrame_CreateMainWindow(nullptr, false, nullptr, &made);
        window.reset(made);
        window->resize(1200, 800);
        window->show();
    }

    QString write(const QString &name, const QByteArray &data)
    {
        const QString path = folder.filePath(name);
        QFile file(path);
        EXPECT_TRUE(file.open(QIODevice::WriteOnly) && file.write(data) == data.size());
        return path;
    }
    IKWFixedChildFrame *open(const QString &path)
    {
        EXPECT_TRUE(window->openFile(path));
        auto *frame = qobject_cast<IKWFixedChildFrame *>(window->currentChildFrame());
        // A null frame skips the wait, fails the check and is still returned, since EXPECT does
        // not leave the function.
        EXPECT_TRUE(frame && QTest::qWaitFor([=] { return frame->getView()->document() != nullptr; }));
        QCoreApplication::processEvents();
        return frame;
    }
    // The end of the name picks the format: "pdf" gives a PDF, all else an OFD. Page n holds the
    // text "page n".
    IKWFixedChildFrame *openPages(int count = 3, const QString &name = "a.ofd")
    {
        QStringList pages;
        for (int i = 1; i <= count; ++i)
            pages << QString("page %1").arg(i);
        return open(write(name, name.endsWith("pdf") ? pdfOf(pages) : ofdOf(pages)));
    }

    // Clicks a button of the message box that comes next, and keeps what it said.
    void answerNext(const char *button)
    {
        // Call this before the step that opens the box: a modal box blocks its caller, but the
        // timer still runs inside its loop. Until a message box with that button is active, it
        // arms itself again every 5 ms; the window as context ends this when the window goes.
        QTimer::singleShot(5, window.get(), [this, button] {
            auto *box = qobject_cast<KWMessageBox *>(QApplication::activeModalWidget());
            auto *wanted = box ? box->findChild<QPushButton *>(button) : nullptr;
            if (!wanted)
                return answerNext(button);
            // Read before the click, which may destroy the box. Texts of later boxes are appended.
            for (QLabel *label : box->findChildren<QLabel *>())
                said += label->text();
            wanted->click();
            ++answered;
        });
    }
    bool answersCame(int count)
    {
        // Compared exactly, so one answer too many fails as well, once the wait runs out.
        return QTest::qWaitFor([=] { return answered == count; });
    }
    bool goes(const QPointer<IKWFixedChildFrame> &frame)
    {
        return QTest::qWaitFor([&] { return frame.isNull(); });
    }
    bool enabled(IKWFixedChildFrame *frame, const char *id)
    {
        // An unknown id counts as disabled.
        QWidget *control = frame->ribbonBar()->findChild<QWidget *>(id);
        auto *ribbonControl = qobject_cast<KWRibbonControl *>(control);
        return control && (ribbonControl ? ribbonControl->widget() : control)->isEnabled();
    }
    void click(IKWFixedChildFrame *frame, const char *id)
    {
        auto *control = frame->ribbonBar()->findChild<KWRibbonControl *>(id);
        // A missing control ends only this helper; the calling test runs on.
        ASSERT_TRUE(control) << id;
        qobject_cast<QAbstractButton *>(control->widget())->click();
    }

    QTemporaryDir folder;
    std::unique_ptr<IKWMainWindow> window;
    QString said;
    int answered = 0;
};

#endif

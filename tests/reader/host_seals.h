// Hosts that seal documents in a window, with the soft seal and a store of its own.
#ifndef TESTS_READER_HOST_SEALS_H
#define TESTS_READER_HOST_SEALS_H

#include <memory>

#include <QApplication>
#include <QProcess>
#include <QTemporaryDir>
#include <QTest>
#include <QTimer>
#include <gtest/gtest.h>

#include "base/IKWGlobalManager.h"
#include "base/IKWOESManager.h"
#include "document/IKWDocument.h"
#include "reader/mainframe/KWMainFrameApi.h"
#include "tests/document/sample_files.h"
#include "ui/frame/IKWFixedChildFrame.h"
#include "ui/frame/IKWMainWindow.h"
#include "ui/widgets/KWMessageBox.h"

// The constructor sets up a store, a provider and a window in that order, and the destructor
// undoes them in reverse, so the window goes while its provider is still chosen.
class HostSeals : public testing::Test {
protected:
    HostSeals()
    {
        // softseal is started below as a child process and inherits the environment, so the
        // variable has to be set before start().
        qputenv("SOFTSEAL_STORE", folder.filePath("store").toUtf8());
        QProcess maker;
        maker.start(qEnvironmentVariable("KW_INST") + "/bin/softseal", QStringList());
        maker.write("123456\n");
        maker.closeWriteChannel();
        EXPECT_TRUE(maker.waitForFinished() && maker.exitCode() == 0) << maker.readAllStandardError().data();

        IKWOESManager *manager = kwGlobal()->oesManager();
        // The choice of provider is global to the process, so the old index is kept for the
        // destructor.
        before = manager->providers().indexOf(manager->currentProvider());
        manager->setCurrentProviderIndex(manager->providers().size() - 1);
        IKWMainWindow *made = nullptr;
        KWMainFrame_CreateMainWindow(nullptr, false, nullptr, &made);
        window.reset(made);
        window->show();
        // What a host does wrong is told to the user.
        answering.start(20);
        // A modal box runs an event loop of its own, so this timer still fires while a call sits
        // in one. Rejecting the box lets that call return.
        QObject::connect(&answering, &QTimer::timeout, [this] {
            if (auto *box = qobject_cast<KWMessageBox *>(QApplication::activeModalWidget())) {
                ++told;
                box->reject();
            }
        });
    }
    ~HostSeals() override
    {
        window.reset();
        kwGlobal()->oesManager()->setCurrentProviderIndex(before);
        qunsetenv("SOFTSEAL_STORE");
    }

    // Replaces a file of that name if there is one. The wait runs the event loop for 100 ms; the
    // result is null if the current child is no IKWFixedChildFrame.
    IKWFixedChildFrame *open(const QString &name, const QByteArray &content)
    {
        QFile file(folder.filePath(name));
        EXPECT_TRUE(file.open(QIODevice::WriteOnly) && file.write(content) == content.size());
        file.close();
        window->openFile(file.fileName());
        QTest::qWait(100);
        return qobject_cast<IKWFixedChildFrame *>(window->currentChildFrame());
    }

    QTemporaryDir folder;
    std::unique_ptr<IKWMainWindow> window;
    QTimer answering;
    int before, told = 0;
};

#endif

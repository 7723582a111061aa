/*
 * Turns an accepted document into a tab of the main window. Derived classes decide through
 * accepts() and build through createWindow(); createChildFrame() does the rest: it adds the tab,
 * marks it with a lock and enters the file in the recent list.
 */
#include "ui/frame/KWAbstractFrame.h"

#include <QFileInfo>

#include "base/IKWGlobalManager.h"
#include "base/IKWRecentFileManager.h"
#include "document/IKWDocEncryptManager.h"
#include "document/IKWDocument.h"
#include "ui/frame/IKWChildFrame.h"
#include "ui/frame/IKWMainWindow.h"
#include "ui/widgets/Attendance.h"

KWAbstractFrame::KWAbstractFrame(IKWMainWindow *window)
    : m_window(window)
{
}

QString KWAbstractFrame::version() { return QStringLiteral("1.0"); }

// What the lock on a document's tab stands for: 1 a permission password, 2 protection.
static int tabFlags(IKWDocument *document)
{
    // Cloud files and documents whose rights cannot be set carry no lock.
    if (document->isCloudFile() || !document->can(KWDocAbility::SetRights))
        return 0;
    IKWDocEncryptManager *protection = document->encryptManager();
    // The two bits add up: protection and a permission password together give 3.
    return (protection && protection->docEncryptArea() != 0 ? 2 : 0)
        | (document->checkDocPassword(QString()) != 2 ? 1 : 0);
}

bool KWAbstractFrame::createChildFrame(IKWDocument *document, bool creationFlag)
{
    if (!document || !m_window || !accepts(document->docType()))
        return false;
    IKWChildFrame *frame = createWindow(m_window, document, creationFlag);
    m_window->addChildFrame(frame, true);
    // Only after addChildFrame(), since flags need a tab to go to.
    if (const int flags = tabFlags(document))
        m_window->addTabFlags(frame, flags);
    if (!creationFlag && !isUnattended(frame)) { // else it is no document of the user's
        const QString name = frame->infoText(BareFileName);
        // The kind is stored in lower case, so "A.OFD" is listed as "ofd".
        m_window->globalManager()->recentFileManager()->addRecentFile(
            name, frame->infoText(PlainFilePath), QFileInfo(name).suffix().toLower());
    }
    return true;
}

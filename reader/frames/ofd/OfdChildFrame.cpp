#include "reader/frames/ofd/OfdChildFrame.h"

#include <QJsonArray>
#include <QJsonDocument>

#include "document/IKWDocBookmark.h"
#include "document/IKWDocBookmarkManager.h"
#include "document/IKWDocument.h"
#include "reader/frames/ofd/KWFixedDocViewScene.h"

KWDocViewScene *OfdChildFrame::createView()
{
    return new KWFixedDocViewScene(mainWindow(), this, centralWidget());
}

// {"BookMarks":[{"Parent":"","BookMark":"name"},...]}, in this order.
static QString bookmarks(KWFixedChildFrame *frame)
{
    IKWDocBookmarkManager *manager = frame->getDoc() ? frame->getDoc()->bookmarkManager() : nullptr;
    if (!manager)
        return {};
    QStringList entries;
    for (int i = 0; i < manager->bookmarkCount(); ++i) {
        IKWDocBookmark *bookmark = manager->bookmark(i);
        if (!bookmark)
            continue;
        const QByteArray name = QJsonDocument(QJsonArray{ bookmark->name() }).toJson(QJsonDocument::Compact);
        entries.append(QStringLiteral("{\"Parent\":\"\",\"BookMark\":%1}")
                           .arg(QString::fromUtf8(name.mid(1, name.size() - 2))));
    }
    return QStringLiteral("{\"BookMarks\":[%1]}").arg(entries.join(QLatin1Char(',')));
}

const KWCommandTable *OfdChildFrame::ownCommands() const
{
    static const KWCommandTable table = { { "GetBookMarks", command(&bookmarks) } };
    return &table;
}

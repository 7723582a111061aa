#include "reader/frames/ofd/OfdChildFrame.h"

#include <QJsonArray>
#include <QJsonDocument>

#include "document/IKWDocBookmark.h"
#include "document/IKWDocBookmarkManager.h"
#include "document/IKWDocument.h"
#include "reader/frames/ofd/KWFixedDocViewScene.h"

// {"BookMarks":[{"Parent":"","BookMark":"name"},...]}, in this order.
static QString bookmarks(IKWFixedChildFrame *frame)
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

namespace {

class OfdCommands : public KWFrameFeature { // that only OFD documents have
public:
    using KWFrameFeature::KWFrameFeature;

    KWCommandTable commands() override { return { { "GetBookMarks", command(frame(), &bookmarks) } }; }
};

} // namespace

OfdChildFrame::OfdChildFrame(IKWMainWindow *window, bool creationFlag)
    : KWFixedChildFrame(window, creationFlag)
{
    addFeature(new OfdCommands(this));
}

KWDocViewScene *OfdChildFrame::createView()
{
    return new KWFixedDocViewScene(mainWindow(), this, centralWidget());
}

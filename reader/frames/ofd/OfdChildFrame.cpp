/*
 * Builds the window of an OFD document out of features. The constructor adds two that are defined
 * here, one with a table of commands found by name and one that treats masks as annotations, and
 * then the features for editing objects, text and pictures. Commands reach the document, the view
 * and other features through the frame. Appending a file changes the pages, so that command also
 * refreshes the view, the navigation panel and the ribbon.
 */
#include "reader/frames/ofd/OfdChildFrame.h"

#include <QJsonArray>
#include <QJsonDocument>

#include "base/KWLog.h"
#include "document/IKWDocAnnotManager.h"
#include "document/IKWDocBookmark.h"
#include "document/IKWDocBookmarkManager.h"
#include "document/IKWDocument.h"
#include "ui/annot/KWAnnotFeature.h"
#include "ui/annot/KWMaskFeature.h"
#include "ui/edit/KWObjectEditFeature.h"
#include "ui/edit/KWPictureFeature.h"
#include "ui/edit/KWTextEditFeature.h"
#include "ui/frame/EditGate.h"
#include "ui/jobs/KWExportFeature.h"
#include "ui/panel/KWBookMarkView.h"
#include "ui/panel/KWNaviPanel.h"
#include "ui/ribbon/KWFrameRibbon.h"
#include "ui/ribbon/KWRibbonGeneratorUI.h"
#include "ui/signing/SealProviders.h"
#include "ui/stamp/KWMarksFeature.h"
#include "ui/view/KWDocViewScene.h"
#include "ui/widgets/Attendance.h"

// {"BookMarks":[{"Parent":"","BookMark":"name"},...]}, in this order.
static QString bookmarks(IKWFixedChildFrame *frame)
{
    IKWDocBookmarkManager *manager = frame->getDoc() ? frame->getDoc()->bookmarkManager() : nullptr;
    if (!manager)
        return {};
    QStringList entries;
    for (int i = 0; i < manager->bookmarkCount(); ++i) {
        IKWDocBookmark *bookmark = manager->bookmark(i);
        // A null bookmark is left out, so there may be fewer entries than bookmarkCount says. With
        // no entries the result is {"BookMarks":[]}, while a missing manager gives an empty text.
        if (!bookmark)
            continue;
        // QJsonDocument writes whole arrays or objects, so the name goes in as the one element of
        // an array and the brackets are cut off again: for the name a"b, ["a\"b"] becomes "a\"b",
        // already quoted and escaped.
        const QByteArray name = QJsonDocument(QJsonArray{ bookmark->name() }).toJson(QJsonDocument::Compact);
        entries.append(QStringLiteral("{\"Parent\":\"\",\"BookMark\":%1}")
                           .arg(QString::fromUtf8(name.mid(1, name.size() - 2))));
    }
    return QStringLiteral("{\"BookMarks\":[%1]}").arg(entries.join(QLatin1Char(',')));
}

static bool appendFile(IKWFixedChildFrame *frame, const QString &path, const QString &pages)
{
    KW_INFO(KWLogCommand, QStringLiteral("appendFileInOfd: %1").arg(path));
    // A refused append leaves the view and panel as they were and tells the host the document's
    // last error. Without a document there is no error to ask for, so the answer is just false.
    if (!frame->getDoc() || !frame->getDoc()->appendDocument(path, pages)) {
        if (frame->getDoc())
            tellHost(frame, frame->getDoc()->lastError());
        return false;
    }
    // The number and sizes of the pages may be different now, so the view takes the sizes anew
    // before the panel and the page controls are refreshed.
    frame->getView()->reloadPageSizes();
    frame->naviPanel()->refreshPanel();
    frame->updateRibbons(Controls::Pages);
    return true;
}

namespace {

class OfdCommands : public KWFrameFeature { // that only OFD documents have
public:
    using KWFrameFeature::KWFrameFeature;

    KWCommandTable commands() override
    {
        // The calls of feature() run while this table is built, so what they find then is what
        // those commands keep. The lambdas look for the panel and the ribbon at each call instead,
        // as either may be null.
        return {
            { "GetBookMarks", command(KWRight::None, frame(), &bookmarks) },
            { "SelectedBookMarkName",
                command(KWRight::None,
                    [this] {
                        KWBookMarkView *view = panel() ? panel()->bookmarkView() : nullptr;
                        return view ? view->currentBookmarkName() : QString();
                    }) },
            { "getUILoad",
                commandWithAny(KWRight::None,
                    [this] { return frame()->ribbon() ? frame()->ribbon()->generator() : nullptr; }) },
            { "SetPostilPenWidth",
                command(KWRight::None, frame()->feature<KWAnnotFeature>(), &KWAnnotFeature::setPenWidth) },
            { "SetDisplaySignName",
                command(KWRight::None,
                    [](const QString &name) {
                        sealProviders()->setDisplaySignName(name);
                        return true;
                    }) },
            { "antiFake",
                command(KWRight::None, frame()->feature<KWMarksFeature>(), &KWMarksFeature::antiFake) },
            { "appendFileInOfd", command(KWRight::Edits, frame(), &appendFile) },
            { "insertHandWriting",
                command(KWRight::Annotates, frame()->feature<KWAnnotFeature>(),
                    &KWAnnotFeature::insertHandWriting) },
        };
    }
};

// Here masks are annotations, and what leaves the document lacks what they cover. The document itself has it,
// and on paper they cover nothing.
class OfdMasks : public KWMaskFeature {
public:
    using KWMaskFeature::KWMaskFeature;

    void partsMade() override
    {
        // Listening to the annotation manager instead of a tool catches display and keyword masks
        // whichever way they were added; other types are ignored.
        const auto note = [this](int, int type) {
            if (type == AnnotDisplayMask || type == AnnotKeywordMask)
                maskAdded();
        };
        if (document()->annotManager())
            connect(document()->annotManager(), &IKWDocAnnotManager::addAnnotSuccess, this, note);
    }
    bool mayReadFile(const QString &verb) override
    {
        // Masks are part of the document here, so with nothing unsaved, or with no document,
        // reading is allowed at once. Only a modified document goes on to the check of the base
        // class.
        return !document() || !document()->isModified() || KWMaskFeature::mayReadFile(verb);
    }

protected:
    bool hasMasks() override
    {
        return document()->annotManager() && document()->annotManager()->hasDisplayMasks();
    }
    QString whatMasksAre() const override
    {
        return QStringLiteral("遮罩只遮住显示。\n文件中和打印后，仍能看到被遮住的内容。\n"
                              "要交给他人，请另存带遮罩的副本。");
    }
    bool writeMaskedCopy(const QString &path) override
    {
        return frame()->feature<KWExportFeature>()->exportFile(path, 0, QStringLiteral("all"));
    }
};

} // namespace

OfdChildFrame::OfdChildFrame(IKWMainWindow *window, bool creationFlag)
    : KWFixedChildFrame(window, creationFlag)
{
    addFeature(new OfdCommands(this));
    addFeature(new OfdMasks(this));
    addFeature(new KWObjectEditFeature(this));
    addFeature(new KWTextEditFeature(this));
    addFeature(new KWPictureFeature(this));
}

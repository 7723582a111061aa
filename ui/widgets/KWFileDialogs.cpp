// The questions for a file's name.
#include <QAction>
#include <QFileDialog>
#include <QGuiApplication>
#include <QHeaderView>
#include <QRegularExpression>
#include <QScreen>
#include <QShortcut>
#include <QSplitter>
#include <QStandardPaths>
#include <QTreeView>

#include "ui/widgets/Attendance.h"
#include "ui/widgets/KWDialog.h"
#include "ui/widgets/KWTools.h"

// An empty folder or the root counts as no choice: then it is the documents folder, or the home
// folder if that one does not exist.
QString startFolder(const QString &folder)
{
    if (!folder.isEmpty() && folder != QLatin1String("/"))
        return folder;
    const QString documents = QStandardPaths::writableLocation(QStandardPaths::DocumentsLocation);
    return QFileInfo(documents).isDir() ? documents : QDir::homePath();
}

namespace {

QString firstSuffix(const QString &filter)
{
    // The first pattern counts: "Images (*.png *.jpg)" gives "png", "*.tar.gz" gives "tar.gz", and
    // "All (*)" gives an empty string, with which no suffix is added.
    static const QRegularExpression pattern(QStringLiteral("\\*\\.([A-Za-z0-9.]+)"));
    return pattern.match(filter).captured(1);
}

// The desktop's own dialog where it has one; what is set here is for Qt's.
class FileDialog : public QFileDialog {
public:
    // The filters come by value because replace() changes them: "A (*.a)\nB (*.b)" becomes "A
    // (*.a);;B (*.b)", the form that Qt separates filters by.
    FileDialog(QWidget *parent, const QString &title, const QString &folder, QString filters)
        : QFileDialog(
            dialogParent(parent), title, startFolder(folder), filters.replace('\n', QStringLiteral(";;")))
    {
        QList<QUrl> places;
        for (auto place : { QStandardPaths::HomeLocation, QStandardPaths::DesktopLocation,
                 QStandardPaths::DocumentsLocation, QStandardPaths::DownloadLocation }) {
            const QUrl url = QUrl::fromLocalFile(QStandardPaths::writableLocation(place));
            // Locations can fall together, for example in the home folder, or name a folder that
            // does not exist.
            if (!places.contains(url) && QFileInfo(url.toLocalFile()).isDir())
                places.append(url);
        }
        // Desktops mount a stick that was plugged in below one of these.
        const QString user = QFileInfo(QDir::homePath()).owner();
        for (const char *mounts : { "/media/", "/run/media/" }) {
            // A folder that is missing lists nothing, so neither place has to be there.
            for (const QFileInfo &stick :
                QDir(mounts + user).entryInfoList(QDir::Dirs | QDir::NoDotAndDotDot))
                places.append(QUrl::fromLocalFile(stick.filePath()));
        }
        setSidebarUrls(places);
        setViewMode(Detail);
        const QScreen *screen = parent ? parent->screen() : QGuiApplication::primaryScreen();
        const QSize framed(dpiScaled(20), dpiScaled(50)); // by the window manager
        // The frame is not part of the size, so its share is taken off the room first. Were
        // dpiScaled to leave numbers as they are, a room of 1024x560 would leave 1004x510, and the
        // dialog would open with 860x510.
        resize(QSize(dpiScaled(860), dpiScaled(540)).boundedTo(screen->availableSize() - framed));
        // Shrinks before it moves, since the new place is worked out from the frame's size. The
        // frame's share is captured by value, as the constructor is long over when this runs.
        onScreenResized(this, [this, framed](const QRect &room) {
            resize(size().boundedTo(room.size() - framed));
            move(keptWithin(frameGeometry(), room).topLeft());
        });
        // Looked up by the object names in Qt's own dialog; where its widgets do not exist the
        // pointer is null and the step is left out.
        if (auto *files = findChild<QTreeView *>(QStringLiteral("treeView"))) {
            files->header()->setSectionResizeMode(QHeaderView::ResizeToContents);
            files->header()->setSectionResizeMode(0, QHeaderView::Stretch);
        }
        if (auto *parts = findChild<QSplitter *>(QStringLiteral("splitter")))
            parts->setSizes({ dpiScaled(150), dpiScaled(700) });
        // It would remove whole folders for good, while the user looks for a file.
        for (QShortcut *keys : findChildren<QShortcut *>()) {
            // Only the shortcut is switched off here; the action in the context menu is a separate
            // object and is hidden below.
            if (keys->key() == QKeySequence(Qt::Key_Delete))
                keys->setEnabled(false);
        }
        if (auto *remove = findChild<QAction *>(QStringLiteral("qt_delete_action")))
            remove->setVisible(false);
        loadStyleSheet(this, QStringLiteral("dialog/dialog.qss"));
        setAcceptMode(AcceptOpen); // makes the buttons anew, without pictures as the sheet says
    }
    int exec() override
    {
        // Answers like a cancelled dialog without opening one, so callers need no case of their
        // own.
        return goesUnheard(parentWidget(), windowTitle()) ? int(Rejected) : QFileDialog::exec();
    }
};

} // namespace

// The chosen filter goes both ways: it preselects one on entry and receives the user's choice, but
// only when a file was accepted. Cancelling gives a null string and leaves it as it was.
QString getSaveFileNameWithSuffix(QWidget *parent, const QString &title, const QString &startPath,
    const QString &filters, QString *chosenFilter)
{
    const QFileInfo start(startPath);
    // For an existing folder no name is proposed; "/home/u/a.pdf" opens /home/u with "a.pdf"
    // filled in.
    const bool folderOnly = start.isDir();
    const QString folder = folderOnly ? startPath : start.path();
    // A folder that can't be written to, or does not exist, is passed on as empty, and
    // startFolder() picks another.
    FileDialog dialog(parent, title, QFileInfo(folder).isWritable() ? folder : QString(), filters);
    dialog.setAcceptMode(QFileDialog::AcceptSave);
    dialog.setFileMode(QFileDialog::AnyFile);
    if (!folderOnly)
        dialog.selectFile(start.fileName());
    if (chosenFilter && !chosenFilter->isEmpty())
        dialog.selectNameFilter(*chosenFilter);
    const auto useSuffix = [&dialog](const QString &filter) { dialog.setDefaultSuffix(firstSuffix(filter)); };
    QObject::connect(&dialog, &QFileDialog::filterSelected, &dialog, useSuffix);
    // The signal tells only of later changes, so the suffix of the first filter is set by hand,
    // after the preselection above.
    useSuffix(dialog.selectedNameFilter());
    // Declared after the dialog and therefore destroyed before it; it has to exist before exec()
    // starts.
    const OutlivesParent outlives(&dialog);
    if (dialog.exec() != QDialog::Accepted || dialog.selectedFiles().isEmpty())
        return QString();
    if (chosenFilter)
        *chosenFilter = dialog.selectedNameFilter();
    return dialog.selectedFiles().first();
}

// The common end of the three questions below. The dialog belongs to the caller, and an empty list
// means that nothing was chosen.
static QStringList choose(FileDialog *dialog, QFileDialog::FileMode mode)
{
    dialog->setFileMode(mode);
    const OutlivesParent outlives(dialog);
    return dialog->exec() == QDialog::Accepted ? dialog->selectedFiles() : QStringList();
}

QString getOpenFileName(QWidget *parent, const QString &title, const QString &folder, const QString &filters)
{
    FileDialog dialog(parent, title, folder, filters);
    // value(0) gives a null string for an empty list, where first() would not be allowed.
    return choose(&dialog, QFileDialog::ExistingFile).value(0);
}

QStringList getOpenFileNames(
    QWidget *parent, const QString &title, const QString &folder, const QString &filters)
{
    FileDialog dialog(parent, title, folder, filters);
    return choose(&dialog, QFileDialog::ExistingFiles);
}

QString getFolder(QWidget *parent, const QString &title, const QString &folder)
{
    FileDialog dialog(parent, title, folder, QString());
    // Goes with the Directory mode set in choose(): files are not offered.
    dialog.setOption(QFileDialog::ShowDirsOnly);
    return choose(&dialog, QFileDialog::Directory).value(0);
}

/*
 * Makes a program the desktop's default for a file suffix. A program with an install prefix needs
 * only the call of xdg-mime; for others a desktop entry is written into the user's data folder,
 * and a MIME package too if the type is unknown. The files must be there before the update tools
 * read them, and xdg-mime comes last because it refers to the entry by name.
 */
#include <QDir>
#include <QFileInfo>
#include <QMimeDatabase>
#include <QProcess>
#include <QStandardPaths>

#include "base/KWFile.h"
#include "base/KWPaths.h"
#include "ui/widgets/KWTools.h"

namespace {

bool writeFile(const QString &path, const QString &text)
{
    return QDir().mkpath(QFileInfo(path).path()) && replaceFile(path, text.toUtf8());
}

// As the value of Exec in a desktop entry: quoted, with both layers of escapes and the percent sign doubled.
QString quotedProgram(const QString &path)
{
    QString quoted;
    for (const QChar c : path) {
        // Two layers are read back one after the other: \\$ becomes \$ and then $. A backslash
        // gets two in front and is doubled below, four in all.
        if (QStringLiteral("\"`$\\").contains(c))
            quoted += QStringLiteral("\\\\");
        if (c == '\\' || c == '%')
            quoted += c;
        quoted += c;
    }
    return '"' + quoted + '"';
}

bool run(const QString &program, const QStringList &arguments)
{
    QProcess process;
    process.start(program, arguments);
    // False also when the program can't be started or takes longer than ten seconds.
    return process.waitForFinished(10000) && process.exitStatus() == QProcess::NormalExit
        && process.exitCode() == 0;
}

} // namespace

bool registerFileAssociation(
    const QString &suffix, const QString &progId, const QString &iconPath, const QString &programPath)
{
    if ((progId + iconPath + programPath).contains('\n')) // would add lines of its own to the entry
        return false;
    // Both ".PDF" and "pdf" give "pdf", and so the type application/pdf.
    const QString name = suffix.mid(suffix.startsWith('.') ? 1 : 0).toLower();
    const QString type = "application/" + name;
    const auto makeDefault = [&](const QString &entry) {
        return run(QStringLiteral("xdg-mime"), { "default", entry, type });
    };
    if (!installPrefix(programPath).isEmpty()) // and with it an entry for all users
        return makeDefault(QStringLiteral("quorelreader.desktop"));

    const QString dataFolder = QStandardPaths::writableLocation(QStandardPaths::GenericDataLocation);
    // All four values go in with one arg() call, so that a %1 inside a path is not taken for a
    // placeholder; %F is none and stays.
    const QString entry = QStringLiteral("[Desktop Entry]\nType=Application\nName=%1\nExec=%2 %F\nIcon=%3\n"
                                         "MimeType=%4;\nNoDisplay=true\nTerminal=false\n")
                              .arg(QFileInfo(programPath).fileName(), quotedProgram(programPath), iconPath,
                                  type);
    if (!writeFile(dataFolder + "/applications/" + progId + ".desktop", entry))
        return false;

    if (!QMimeDatabase().mimeTypeForName(type).isValid()) {
        const QString package = QStringLiteral(
            "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n"
            "<mime-info xmlns=\"http://www.freedesktop.org/standards/shared-mime-info\">\n"
            "  <mime-type type=\"%1\"><comment>%2</comment><glob pattern=\"*.%3\"/></mime-type>\n"
            "</mime-info>\n")
                                    .arg(type, name.toUpper() + QStringLiteral(" 文档"), name);
        if (!writeFile(dataFolder + "/mime/packages/" + progId + ".xml", package))
            return false;
        // The results of the two update tools are not looked at; the answer is that of xdg-mime.
        run(QStringLiteral("update-mime-database"), { dataFolder + "/mime" });
    }
    run(QStringLiteral("update-desktop-database"), { dataFolder + "/applications" });
    return makeDefault(progId + ".desktop");
}

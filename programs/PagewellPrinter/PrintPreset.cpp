/*
 * Looks for a preset file, whose place another settings file may name, reads printer and copies
 * from it and removes it.
 */
#include "programs/PagewellPrinter/PrintPreset.h"

#include <QFile>
#include <QStringList>

#include "base/IKWGlobalManager.h"

// Of plain lines "key=value", which nobody has quoted.
static QStringList valuesOf(const QString &key, const QString &path)
{
    QStringList values;
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly | QIODevice::Text))
        return values;
    for (const QString &line : QString::fromUtf8(file.readAll()).split(QLatin1Char('\n'))) {
        // "copyNum=3" has its sign at 7 and yields "3". A line without a sign, or starting with
        // one, is skipped; spaces around the key don't count, those in the value stay.
        const int sign = line.indexOf(QLatin1Char('='));
        if (sign > 0 && line.left(sign).trimmed() == key)
            values.append(line.mid(sign + 1));
    }
    return values;
}

std::optional<PrintPreset> takePrintPreset()
{
    const QStringList places = valuesOf(
        QStringLiteral("printCfgPath"), kwGlobal()->userConfigFile(QStringLiteral("deflautCfg.ini")));
    const QString path = places.isEmpty() ? kwGlobal()->userConfigFile(QStringLiteral("printCfg.ini"))
                                          : places.first();
    if (!QFile::exists(path))
        return {};
    const QStringList printers = valuesOf(QStringLiteral("printName"), path);
    const QStringList copies = valuesOf(QStringLiteral("copyNum"), path);
    // Only after both reads, as valuesOf opens the file anew for each key.
    QFile::remove(path);
    PrintPreset preset;
    if (!printers.isEmpty())
        preset.printer = printers.last();
    // The last line wins; text that is no number reads as 0 and becomes one copy.
    if (!copies.isEmpty())
        preset.copies = qMax(1, copies.last().toInt());
    return preset;
}

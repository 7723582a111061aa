/*
 * Maps rights to their names and back through one table, and reads the times of a period.
 */
#include "document/KWRight.h"

static const struct {
    KWRight right;
    const char *name;
} names[] = {
    { KWRight::Edits, "PermsEdit" },
    { KWRight::Annotates, "PermsAnnot" },
    { KWRight::Signs, "PermsSignature" },
    { KWRight::Marks, "PermsWatermark" },
    { KWRight::Exports, "PermsExport" },
    { KWRight::Prints, "PermsPrint" },
    { KWRight::PrintsScreen, "PrintScreen" },
    { KWRight::Assembles, "PermsAssemble" },
};

QDateTime timeOfPeriod(const QString &text)
{
    const QDateTime time = QDateTime::fromString(text.trimmed(), Qt::ISODate);
    // A time that cannot be read falls back to its first ten characters: "2024-03-01 xx" gives the
    // start of that day. Without a date there, the result is invalid.
    return time.isValid() ? time : QDate::fromString(text.trimmed().left(10), Qt::ISODate).startOfDay();
}

QString rightName(KWRight right)
{
    for (const auto &one : names)
        if (one.right == right)
            return QString::fromLatin1(one.name);
    return {};
}

KWRight rightNamed(const QString &name)
{
    for (const auto &one : names)
        if (name == QLatin1String(one.name))
            return one.right;
    // None has no entry in the table, so it can stand for unknown names. Case matters in the
    // comparison.
    return KWRight::None;
}

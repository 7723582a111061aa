// What a document may forbid its reader. Everything asks IKWDocument::grants().
#ifndef DOCUMENT_KWRIGHT_H
#define DOCUMENT_KWRIGHT_H

#include <QDateTime>
#include <QString>

#include "base/KWExport.h"

enum class KWRight {
    None, // granted wherever the document may change at all
    Edits,
    Annotates,
    Signs,
    Marks, // with watermarks
    Exports,
    Prints,
    PrintsScreen,
    Assembles,
    // Of these only a window knows: its host grants them, too.
    Protects,
    Saves,
    SavesCopies,
};

enum class KWRightAsked {
    ByUser, // with every right that this one needs
    ByHost, // the same; that a host has made the document read-only binds the user alone
    Alone,  // without those that it needs: where rights are listed
    InFile, // alone, and whatever password the user has given
};

struct KWValidPeriod { // on these days a document may be read; an end without a date is open
    QDate first, last;

    bool holds(const QDate &day = QDate::currentDate()) const
    {
        return !(first.isValid() && first > day) && !(last.isValid() && last < day);
    }
};

// As a document writes its ends; a date may have a time zone: "2027-12-31+08:00". Invalid: there is no such
// end.
KW_EXPORT QDateTime timeOfPeriod(const QString &text);

// What hosts call it: "PermsEdit". None is empty, and what is no right is None.
KW_EXPORT QString rightName(KWRight right);
KW_EXPORT KWRight rightNamed(const QString &name);

#endif

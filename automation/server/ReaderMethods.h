// What other programs may call, and where it leads.
#ifndef AUTOMATION_SERVER_READERMETHODS_H
#define AUTOMATION_SERVER_READERMETHODS_H

#include <QList>
#include <QString>
#include <QVariant>

struct ReaderMethod {
    enum Document {
        Means,   // the one that was opened last
        Names,   // by its first argument, else the user does, and opens it
        Saves,   // as Means, but where the user says or in the file that was to open: whichever shows
        GivesUp, // whichever shows
    };
    QString declaration;
    // The operation of the main window, or else the command of the document that shows, which answers. Empty:
    // QuorelReaderAPI has a function of the method's own name.
    QString target = {};
    QVariantList before = {}; // arguments that go there before those of the caller
    // Answered when no document shows, or one that can't do it; invalid: 0, false or empty.
    QVariant without = {};
    Document document = Means;
};

const QList<ReaderMethod> &readerMethods();
const QList<ReaderMethod> &innerMethods(); // for callers in this process alone

#endif

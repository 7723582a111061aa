// A program that serves a component class to other programs of the same user.
#ifndef AUTOMATION_COMPONENT_KWCOMPONENTSERVER_H
#define AUTOMATION_COMPONENT_KWCOMPONENTSERVER_H

#include <functional>

#include <QWidget>

#include "automation/component/KWComponentClass.h"
#include "base/KWExport.h"

// What a user gets: a widget, which he may show in a window of his own.
class KW_EXPORT KWServedObject : public QWidget {
    Q_OBJECT
    Q_PROPERTY(bool seen READ isSeen) // by a person, who could answer a question
public:
    using QWidget::QWidget;
    bool isSeen() const { return !seenBy || seenBy(); }
    std::function<bool()> seenBy; // asked anew each time: the user's window may close without a word
    // A method of the class, with arguments of the declared types. The answer is converted; an invalid one is
    // 0, false or empty.
    virtual QVariant call(const QString &method, const QVariantList &arguments) = 0;
    // Somebody else has a window open in which he waits for the user.
    virtual bool asksElsewhere() { return false; }
    // Its user has gone. What waits for anybody else returns without an answer.
    virtual void giveUp() { }
};

struct KWComponentFactory {
    KWComponentClass type;
    QString text;                             // what it is, for people
    QString libraryId;                        // of its type library
    std::function<KWServedObject *()> create; // for each user; no parent
};

// The whole main function. Options, each with a leading "-" or "/":
//   embedding    serves in the background: ends as soon as users can connect, and prints the socket for them;
//                prints that of the running server when there is one
//   activex      the same in the foreground
//   connection   serves the one user who is connected to descriptor 3; the server starts it so
//   regserver, unregserver [user]   register the class for the machine or for this user, remove it
//   dumpidl <file> [version <x.y.z>]   writes the description of the class
KW_EXPORT int kwComponentMain(int argc, char **argv, const KWComponentFactory &factory);

#endif

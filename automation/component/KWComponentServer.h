// A program that serves a component class to other programs of the same user.
#ifndef AUTOMATION_COMPONENT_KWCOMPONENTSERVER_H
#define AUTOMATION_COMPONENT_KWCOMPONENTSERVER_H

#include <functional>

#include <QWidget>

#include "base/KWExport.h"

struct KWComponentFactory {
    const QMetaObject *type;           // of the class that is served, see KWComponentClass::of
    QString text;                      // what it is, for people
    std::function<QWidget *()> create; // for each user; no parent
};

// The whole main function. Options, each with a leading "-" or "/":
//   embedding    serves in the background: ends as soon as users can connect, and prints the socket for them;
//                prints that of the running server when there is one
//   activex      the same in the foreground
//   regserver, unregserver   add the class to this user's registry, remove it
//   dumpidl <file> [version <x.y.z>]   writes the description of the class
KW_EXPORT int kwComponentMain(int argc, char **argv, const KWComponentFactory &factory);

#endif

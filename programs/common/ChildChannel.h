// What the programs have in common that the seal platform runs: it names a channel in their arguments, sends
// one request over it and waits for the reply.
#ifndef PROGRAMS_COMMON_CHILDCHANNEL_H
#define PROGRAMS_COMMON_CHILDCHANNEL_H

#include <QByteArray>

struct ChildChannel {
    QByteArray mode; // "-pipe" or "-shm"
    QByteArray name;
    bool isNamed() const { return !mode.isEmpty() && !name.isEmpty(); }
};

// Of several the last one counts; words that are none of this are passed over.
ChildChannel channelOf(int argc, char **argv);

#endif

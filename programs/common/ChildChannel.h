// What the programs have in common that the seal platform runs: it names a channel in their arguments, sends
// one request over it and waits for the reply.
#ifndef PROGRAMS_COMMON_CHILDCHANNEL_H
#define PROGRAMS_COMMON_CHILDCHANNEL_H

#include <memory>

#include <QByteArray>

#include "base/SubProcess.h"

class ChildChannel {
public:
    // Of several the last one counts; words that are none of this are passed over.
    ChildChannel(int argc, char **argv);

    bool isNamed() const { return !m_mode.isEmpty() && !m_name.isEmpty(); }
    QByteArray request(); // waits for it; empty without a channel
    void reply(const QByteArray &message);
    bool isOver() const { return m_client && m_client->isOver(); } // its caller wants no more

private:
    QByteArray m_mode; // "-pipe" or "-shm"
    QByteArray m_name;
    std::unique_ptr<SubProcessClient> m_client; // once the channel is open
};

#endif

/*
 * Finds the channel's name in the arguments, opens the channel when the request is read and keeps
 * it for the reply.
 */
#include "programs/common/ChildChannel.h"

ChildChannel::ChildChannel(int argc, char **argv)
{
    for (int i = 1; i < argc; ++i) {
        const QByteArray word = argv[i];
        if (word == "-pipe" || word == "-shm") {
            m_mode = word;
            // Steps over the name, so it isn't taken for an option itself. An option at the very
            // end leaves the name empty, and isNamed is false.
            m_name = ++i < argc ? argv[i] : "";
        }
    }
}

QByteArray ChildChannel::request()
{
    QByteArray message;
    if (!isNamed())
        return message;
    m_client = std::make_unique<SubProcessClient>(m_mode, m_name);
    // A client that didn't start is dropped, which makes a later reply do nothing.
    if (m_client->start())
        m_client->read(&message);
    else
        m_client.reset();
    return message;
}

void ChildChannel::reply(const QByteArray &message)
{
    if (m_client)
        m_client->write(message);
}

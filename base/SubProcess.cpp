/*
 * Binds both ends of a child-process channel to a transport that the mode picks, and finds out
 * whether the process at the other end has ended. Client and server own their transport and pass
 * calls straight on, naming themselves Child or Parent. The child's side knows its peer from the
 * start; the parent's learns it by setChild(), and until then the peer never counts as gone.
 */
#include "base/SubProcess.h"

#include <csignal>
#include <sys/wait.h>
#include <unistd.h>

#include "base/SubProcessTransport.h"

const char SubProcessTransport::Magic[4] = { '\xfe', '\xff', '\xfe', '\xff' };

SubProcessTransport::SubProcessTransport(const QByteArray &channel, Side side)
    : m_channel(channel)
    , m_side(side)
    , m_peer(side == Child ? getppid() : 0)
{
}

bool SubProcessTransport::isPeerGone() const
{
    // A child whose parent has ended gets another parent, so the number kept at construction no
    // longer fits.
    if (m_side == Child)
        return getppid() != m_peer;
    if (m_peer <= 0)
        return false;
    // A child that ended stays a process until somebody has waited for it.
    siginfo_t info = {};
    // WNOWAIT leaves an ended child to be collected by whoever waits for it later. While it runs,
    // si_pid stays 0.
    if (waitid(P_PID, id_t(m_peer), &info, WEXITED | WNOHANG | WNOWAIT) == 0)
        return info.si_pid != 0;
    // No child of this process, or already waited for: signal 0 only asks whether it exists.
    return kill(pid_t(m_peer), 0) != 0;
}

std::unique_ptr<SubProcessTransport> SubProcessTransport::create(
    const QByteArray &mode, const QByteArray &channel, Side side)
{
    return mode == "-pipe" ? newPipeTransport(channel, side) : newShmTransport(channel, side);
}

SubProcessClient::SubProcessClient(const QByteArray &mode, const QByteArray &channel)
    : m_transport(SubProcessTransport::create(mode, channel, SubProcessTransport::Child))
{
}

SubProcessClient::~SubProcessClient() { stop(); }
bool SubProcessClient::start() { return m_transport->open(); }
int SubProcessClient::read(QByteArray *message) { return m_transport->read(message); }
int SubProcessClient::write(const QByteArray &message) { return m_transport->write(message); }
bool SubProcessClient::isOver() { return m_transport->isOver(); }
void SubProcessClient::stop() { m_transport->close(); }

SubProcessServer::SubProcessServer(const QByteArray &mode, const QByteArray &channel)
    : m_transport(SubProcessTransport::create(mode, channel, SubProcessTransport::Parent))
{
}

SubProcessServer::~SubProcessServer() { stop(); }
bool SubProcessServer::start() { return m_transport->open(); }
void SubProcessServer::setChild(qint64 pid) { m_transport->setPeer(pid); }
int SubProcessServer::read(QByteArray *message) { return m_transport->read(message); }
int SubProcessServer::write(const QByteArray &message) { return m_transport->write(message); }
void SubProcessServer::stop() { m_transport->close(); }

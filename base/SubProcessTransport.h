// How messages travel between the two ends of a child-process channel.
#ifndef BASE_SUBPROCESSTRANSPORT_H
#define BASE_SUBPROCESSTRANSPORT_H

#include <cstdint>
#include <memory>

#include <QByteArray>

class SubProcessTransport {
public:
    enum Side { Parent, Child };

    // The mode "-pipe" gives the socket, any other the shared memory.
    static std::unique_ptr<SubProcessTransport> create(
        const QByteArray &mode, const QByteArray &channel, Side side);
    virtual ~SubProcessTransport() = default;

    virtual bool open() = 0; // all of it, or nothing stays open
    virtual int read(QByteArray *message) = 0;
    virtual int write(const QByteArray &message) = 0;
    virtual void close() = 0;
    virtual bool isOver() { return isPeerGone(); } // nobody listens at the other end any more
    void setPeer(qint64 pid) { m_peer = pid; }

protected:
    SubProcessTransport(const QByteArray &channel, Side side);

    static constexpr int SliceMs = 100; // between two looks at the other process
    static constexpr int OpenMs = 5000;
    static constexpr uint32_t MaxMessage = 512u << 20; // a longer one is a broken one
    static const char Magic[4];

    bool isPeerGone() const;

    const QByteArray m_channel;
    const Side m_side;

private:
    qint64 m_peer; // 0: unknown
};

std::unique_ptr<SubProcessTransport> newPipeTransport(
    const QByteArray &channel, SubProcessTransport::Side side);
std::unique_ptr<SubProcessTransport> newShmTransport(
    const QByteArray &channel, SubProcessTransport::Side side);

#endif

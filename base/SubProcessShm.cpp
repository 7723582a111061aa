// Messages as blocks through one shared memory that four semaphores guard. The first block begins with the
// magic and the text's length (32 bits, little-endian); unused bytes are zeros.
#include <cerrno>
#include <cstring>
#include <ctime>
#include <fcntl.h>
#include <semaphore.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <QElapsedTimer>
#include <QtEndian>

#include "base/SubProcessTransport.h"

static const int BlockSize = 409600;
static const int HeaderSize = 8;

// To send, the child waits for WriteB, fills the block and posts ReadA; the parent waits for
// ReadA, copies and posts WriteB. The other direction uses WriteA and ReadB. Both share the same
// memory, and their semaphores don't exclude each other, so the two ends must take turns in
// writing.
class ShmTransport : public SubProcessTransport {
public:
    ShmTransport(const QByteArray &channel, Side side)
        : SubProcessTransport(channel, side)
    {
    }
    ~ShmTransport() override { ShmTransport::close(); }

    bool open() override;
    int read(QByteArray *message) override;
    int write(const QByteArray &message) override;
    void close() override;

private:
    // The parent waits for readA and writeA, the child for readB and writeB.
    enum Semaphore { ReadA, WriteA, ReadB, WriteB, Count };

    QByteArray semaphoreName(int index) const;
    bool openAll(int flags);
    bool wait(Semaphore semaphore);
    Semaphore ours(Semaphore a, Semaphore b) const { return m_side == Parent ? a : b; }

    char *m_view = nullptr;
    sem_t *m_semaphores[Count] = {};
    // This end has created the memory, so close() removes the names, too.
    bool m_made = false;
};

QByteArray ShmTransport::semaphoreName(int index) const
{
    static const char *const suffixes[] = { "_readA", "_writeA", "_readB", "_writeB" };
    return '/' + m_channel + suffixes[index];
}

bool ShmTransport::openAll(int flags)
{
    const int memory = shm_open(('/' + m_channel).constData(), flags | O_RDWR, 0600);
    if (memory < 0)
        return false;
    // Set as soon as the memory exists, so that close() cleans up after any later failure. When
    // O_EXCL finds the name taken, it stays false and the other owner's memory is kept.
    m_made = flags & O_CREAT;
    struct stat info;
    // A child may come between the parent's shm_open() and ftruncate(). It then finds 0 bytes,
    // fails here and tries again; touching such a mapping would end it with SIGBUS.
    const bool fits = (!m_made || ftruncate(memory, BlockSize) == 0) && fstat(memory, &info) == 0
        && info.st_uid == getuid() && info.st_size >= BlockSize;
    void *view = fits ? mmap(nullptr, BlockSize, PROT_READ | PROT_WRITE, MAP_SHARED, memory, 0) : MAP_FAILED;
    ::close(memory);
    if (view == MAP_FAILED)
        return false;
    m_view = static_cast<char *>(view);
    for (int i = 0; i < Count; ++i) {
        // At first there is nothing to read, and either side may write one block.
        const unsigned start = i == WriteA || i == WriteB ? 1 : 0;
        m_semaphores[i] = sem_open(semaphoreName(i).constData(), flags, 0600, start);
        if (m_semaphores[i] == SEM_FAILED) {
            m_semaphores[i] = nullptr;
            return false;
        }
    }
    return true;
}

bool ShmTransport::open()
{
    close();
    // The channel becomes part of names that begin with a slash and may have no other.
    if (m_channel.isEmpty() || m_channel.contains('/'))
        return false;
    QElapsedTimer timer;
    timer.start();
    // The parent tries once. The child repeats until memory and all four semaphores are there, and
    // close() gives back what a half-done attempt has opened.
    while (!openAll(m_side == Parent ? O_CREAT | O_EXCL : 0)) {
        close();
        if (m_side == Parent || timer.elapsed() >= OpenMs)
            return false;
        usleep(20 * 1000);
    }
    return true;
}

void ShmTransport::close()
{
    for (int i = 0; i < Count; ++i) {
        if (m_semaphores[i]) {
            sem_close(m_semaphores[i]);
            // Removing a name doesn't disturb a child that has the object open already.
            if (m_made)
                sem_unlink(semaphoreName(i).constData());
        }
        m_semaphores[i] = nullptr;
    }
    if (m_view)
        munmap(m_view, BlockSize);
    m_view = nullptr;
    if (m_made)
        shm_unlink(('/' + m_channel).constData());
    m_made = false;
}

bool ShmTransport::wait(Semaphore semaphore)
{
    for (;;) {
        timespec until;
        clock_gettime(CLOCK_MONOTONIC, &until);
        until.tv_nsec += SliceMs * 1000000L;
        // The carry has to be added before the remainder is taken: 5 s and 950000000 ns plus 100
        // ms become 6 s and 50000000 ns.
        until.tv_sec += until.tv_nsec / 1000000000L;
        until.tv_nsec %= 1000000000L;
        if (sem_clockwait(m_semaphores[semaphore], CLOCK_MONOTONIC, &until) == 0)
            return true;
        if (errno == EINTR)
            continue;
        // What the other side posted before its end still counts.
        if (errno != ETIMEDOUT || isPeerGone())
            return sem_trywait(m_semaphores[semaphore]) == 0;
    }
}

int ShmTransport::read(QByteArray *message)
{
    if (!m_view)
        return -1;
    QByteArray text;
    // No text has this size, so even an empty message waits for its first block.
    int expected = -1;
    while (text.size() != expected) {
        if (!wait(ours(ReadA, ReadB)))
            return -1;
        int skip = 0;
        bool broken = false;
        if (expected < 0) {
            const uint32_t length = qFromLittleEndian<uint32_t>(m_view + 4);
            broken = memcmp(m_view, Magic, 4) != 0 || length > MaxMessage;
            // With 0 nothing is copied, but the block is still handed back below, so that the
            // writer doesn't wait for it in vain.
            expected = broken ? 0 : int(length);
            skip = HeaderSize;
        }
        // Of 500000 bytes the first block brings 409600 - 8 = 409592, the second the remaining
        // 90408.
        text.append(m_view + skip, qMin(BlockSize - skip, expected - text.size()));
        sem_post(m_semaphores[ours(WriteB, WriteA)]);
        if (broken)
            return -1;
    }
    *message = text;
    return text.size();
}

int ShmTransport::write(const QByteArray &message)
{
    if (!m_view || uint32_t(message.size()) > MaxMessage)
        return -1;
    int placed = 0;
    // The header forces a first round, so an empty message is sent as one block with length 0.
    for (int skip = HeaderSize; skip > 0 || placed < message.size(); skip = 0) {
        if (!wait(ours(WriteA, WriteB)))
            return -1;
        const int count = qMin(BlockSize - skip, message.size() - placed);
        memset(m_view, 0, BlockSize);
        if (skip > 0) {
            memcpy(m_view, Magic, 4);
            qToLittleEndian(uint32_t(message.size()), m_view + 4);
        }
        memcpy(m_view + skip, message.constData() + placed, size_t(count));
        // Posted after the copying, since the reader may take the block from this moment on.
        sem_post(m_semaphores[ours(ReadB, ReadA)]);
        placed += count;
    }
    return placed;
}

std::unique_ptr<SubProcessTransport> newShmTransport(
    const QByteArray &channel, SubProcessTransport::Side side)
{
    return std::make_unique<ShmTransport>(channel, side);
}

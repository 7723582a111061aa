// Copies of secrets, which leave nothing behind in memory.
#ifndef BASE_KWSECRET_H
#define BASE_KWSECRET_H

#include <cstring>
#include <string>

#include <QByteArray>
#include <QString>

// What other copies share stays as it is for them.
inline void wipeSecret(QByteArray *secret)
{
    if (!secret->isEmpty())
        explicit_bzero(secret->data(), size_t(secret->size()));
    secret->clear();
}

inline void wipeSecret(std::string *secret)
{
    explicit_bzero(&(*secret)[0], secret->size());
    secret->clear();
}

// A secret as UTF-8 for as long as this lives.
class KWSecret {
public:
    explicit KWSecret(const QString &text)
        : m_bytes(text.toUtf8())
    {
    }
    explicit KWSecret(QByteArray &&bytes)
        : m_bytes(std::move(bytes))
    {
    }
    ~KWSecret() { wipeSecret(&m_bytes); }
    KWSecret(const KWSecret &) = delete;
    KWSecret &operator=(const KWSecret &) = delete;

    const QByteArray &bytes() const { return m_bytes; }

private:
    QByteArray m_bytes;
};

#endif

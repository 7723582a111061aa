// A provider's entries hand data back in two calls: the first tells the lengths, the second fills the
// buffers.
#ifndef UI_PROVIDERS_OESCALLS_H
#define UI_PROVIDERS_OESCALLS_H

#include <array>

#include <QByteArray>
#include <QList>
#include <QPair>

// call(buffers, lengths) makes the entry's call; its code is answered, 0 for success.
template <typename Byte, size_t Count, typename Call>
int fetchOes(std::array<QByteArray, Count> *out, Call call)
{
    const int MaxLength = 256 << 20;
    std::array<Byte *, Count> buffers{};
    std::array<int, Count> lengths{};
    int code = call(buffers, lengths);
    if (code != 0)
        return code;
    std::array<QByteArray, Count> data;
    for (size_t i = 0; i < Count; ++i) {
        if (lengths[i] < 0 || lengths[i] > MaxLength)
            return -1;
        data[i] = QByteArray(lengths[i] + 1, '\0');
        buffers[i] = reinterpret_cast<Byte *>(data[i].data());
    }
    code = call(buffers, lengths);
    if (code != 0)
        return code;
    for (size_t i = 0; i < Count; ++i) // the true lengths are never larger
        data[i].truncate(qBound(0, lengths[i], data[i].size() - 1));
    *out = data;
    return 0;
}

// One buffer.
template <typename Byte, typename Call> int fetchOes(QByteArray *out, Call call)
{
    std::array<QByteArray, 1> data;
    const int code = fetchOes<Byte>(
        &data, [&](auto &buffers, auto &lengths) { return call(buffers[0], &lengths[0]); });
    if (code == 0)
        *out = data[0];
    return code;
}

inline const unsigned char *oesBytes(const QByteArray &bytes)
{
    return reinterpret_cast<const unsigned char *>(bytes.constData());
}

// "id 0 name 0 id 0 name 0 0"
inline QList<QPair<QByteArray, QByteArray>> oesPairs(const QByteArray &list)
{
    QList<QPair<QByteArray, QByteArray>> pairs;
    const QList<QByteArray> texts = list.split('\0');
    for (int i = 0; i + 1 < texts.size() && !texts[i].isEmpty(); i += 2)
        pairs.append({ texts[i], texts[i + 1] });
    return pairs;
}

#endif

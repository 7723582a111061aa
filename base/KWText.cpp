/*
 * Texts from outside are brought into a usable form here: addresses, times, file names, bytes of
 * unknown encoding and Base64. takeHeaders() builds on withoutQueryItems() to move request headers
 * out of an address. withoutLogin() drops the same item together with the login, and namesApart()
 * goes through it so that neither gets into a name.
 */
#include "base/KWText.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include <QByteArray>
#include <QDateTime>
#include <QLocale>
#include <QRegularExpression>
#include <QTextCodec>
#include <QUrl>
#include <QUrlQuery>

bool isWebUrl(const QString &text)
{
    return text.startsWith(QLatin1String("http:"), Qt::CaseInsensitive)
        || text.startsWith(QLatin1String("https:"), Qt::CaseInsensitive);
}

QString withoutQueryItems(const QString &name, const QStringList &keys, QString *value)
{
    // A file's own name may hold a "?" too, an address has none before its query.
    const int mark = isWebUrl(name) ? name.indexOf(QLatin1Char('?')) : name.lastIndexOf(QLatin1Char('?'));
    if (mark < 0)
        return name;
    QStringList kept;
    // With the key "header", "a?x=1&header=b=c" leaves "a?x=1" and the value "b=c". When a key
    // comes twice, the last value stays.
    for (const QString &item : name.mid(mark + 1).split(QLatin1Char('&'), Qt::SkipEmptyParts)) {
        if (!keys.contains(item.section(QLatin1Char('='), 0, 0)))
            kept.append(item);
        else if (value)
            *value = item.section(QLatin1Char('='), 1);
    }
    return name.left(mark) + (kept.isEmpty() ? QString() : QLatin1Char('?') + kept.join(QLatin1Char('&')));
}

static const QString s_header = QStringLiteral("header");

QList<QPair<QString, QString>> takeHeaders(QString *address)
{
    QString text;
    *address = withoutQueryItems(*address, { s_header }, &text);
    QList<QPair<QString, QString>> headers;
    for (const QString &part : text.split(QLatin1Char(';'))) {
        // Decoding comes after the split, so an encoded ";" (%3B) can be part of a value.
        // "header=A,1;B,2" gives the pairs A, 1 and B, 2.
        const QString header = QUrl::fromPercentEncoding(part.toUtf8());
        const int comma = header.indexOf(QLatin1Char(','));
        // A header needs a name before its comma. A line break in it would begin another header in
        // the request.
        if (comma > 0 && !header.contains(QRegularExpression(QStringLiteral("[\\r\\n]"))))
            headers.append({ header.left(comma), header.mid(comma + 1) });
    }
    return headers;
}

QString withoutLogin(const QString &address)
{
    if (!isWebUrl(address))
        return address;
    QUrl url(address);
    QUrlQuery query(url);
    // An address with nothing to hide goes back as it came, because QUrl may write it differently.
    if (url.userInfo().isEmpty() && !query.hasQueryItem(s_header))
        return address;
    query.removeAllQueryItems(s_header);
    // A null query takes the "?" away as well; an empty one would leave it.
    url.setQuery(query.isEmpty() ? QString() : query.toString());
    return url.toDisplayString(QUrl::RemoveUserInfo);
}

QString timeToText(const QDateTime &time, const char *format)
{
    // The C locale keeps names of months and days in English, whatever the user's language.
    return QLocale::c().toString(time, QString::fromUtf8(format));
}

QString zoneOf(const QDateTime &time)
{
    // -210 minutes become "UTC-03:30". Hours and minutes are taken from the absolute value, since
    // the remainder would be negative too.
    const int minutes = time.offsetFromUtc() / 60;
    const auto twoDigits = [](int number) {
        return QStringLiteral("%1").arg(number, 2, 10, QLatin1Char('0'));
    };
    return QStringLiteral("UTC%1%2:%3")
        .arg(minutes < 0 ? QLatin1Char('-') : QLatin1Char('+'))
        .arg(twoDigits(qAbs(minutes) / 60), twoDigits(qAbs(minutes) % 60));
}

QDateTime timeFromText(const QString &text)
{
    // The text is read as local time; one of another form gives an invalid time.
    return QDateTime::fromString(text, QStringLiteral("yyyy-MM-dd hh:mm:ss"));
}

QStringList namesApart(const QList<QPair<QString, QString>> &files)
{
    const auto partsOf = [](const QString &path) { // the file's own name first
        QStringList parts = withoutLogin(path).section('?', 0, 0).split('/', Qt::SkipEmptyParts);
        std::reverse(parts.begin(), parts.end());
        return parts;
    };
    QStringList names;
    for (const auto &[name, path] : files) {
        const QStringList parts = partsOf(path);
        QList<QStringList> others;
        for (const auto &[otherName, otherPath] : files)
            if (otherName == name && otherPath != path)
                others.append(partsOf(otherPath));
        // The whole address serves when no single part tells the file from all others. The same
        // path listed twice needs no addition.
        QString apart = others.isEmpty() ? QString() : withoutLogin(path);
        // This runs from the topmost folder down to the file, and the last hit stays, so the
        // nearest folder wins: "/x/1/a.pdf" beside "/y/2/a.pdf" is called "a.pdf（1）".
        for (int i = parts.size() - 1; i >= 0 && !others.isEmpty(); --i)
            if (std::none_of(others.begin(), others.end(),
                    [&](const QStringList &other) { return other.value(i) == parts[i]; }))
                apart = parts[i];
        names.append(apart.isEmpty() ? name : QStringLiteral("%1（%2）").arg(name, apart));
    }
    return names;
}

QString safeFileName(const QString &name)
{
    QString safe = name.section(QRegularExpression(QStringLiteral("[/\\\\]")), -1);
    // A name of nothing but points and spaces ends up empty, so callers must expect an empty
    // result.
    safe.remove(QRegularExpression(QStringLiteral("^[.\\s]+|[\\x00-\\x1f\\x7f]")));
    safe = safe.trimmed();
    const int most = 220; // bytes; a disk takes 255, and a number or an ending may follow
    const int point = safe.lastIndexOf(QLatin1Char('.'));
    // An ending has at most 15 characters with its point; anything longer is shortened like the
    // rest of the name.
    const QString ending = point > 0 && safe.size() - point < 16 ? safe.mid(point) : QString();
    // Only the part before the ending gets shorter. A hundred Chinese characters of three bytes
    // each and ".pdf" make 304 bytes; 72 of them stay, as 216 + 4 = 220.
    for (safe.chop(ending.size()); (safe + ending).toUtf8().size() > most;)
        safe.chop(safe.size() > 1 && safe.at(safe.size() - 1).isLowSurrogate() ? 2 : 1);
    return safe + ending;
}

QString textFromUtf8OrGbk(const QByteArray &bytes)
{
    QTextCodec::ConverterState state(QTextCodec::IgnoreHeader);
    const QString text = QTextCodec::codecForName("UTF-8")->toUnicode(
        bytes.constData(), bytes.size(), &state);
    // remainingChars counts a character that is cut off at the end, which also speaks against
    // UTF-8.
    return state.invalidChars || state.remainingChars ? QTextCodec::codecForName("GB18030")->toUnicode(bytes)
                                                      : text;
}

static char *copyWithZero(const QByteArray &bytes)
{
    // The memory comes from malloc(), so whoever gets it releases it with free().
    char *copy = static_cast<char *>(malloc(size_t(bytes.size()) + 1));
    if (copy) {
        memcpy(copy, bytes.constData(), size_t(bytes.size()));
        copy[bytes.size()] = 0;
    }
    return copy;
}

unsigned char *Base64Decode(const char *text, int *length)
{
    // This doesn't copy the text; a null pointer becomes an empty array and is refused below.
    const QByteArray encoded = QByteArray::fromRawData(text, text ? int(strlen(text)) : 0);
    const auto decoded = QByteArray::fromBase64Encoding(encoded, QByteArray::AbortOnBase64DecodingErrors);
    // The length must be a multiple of four: "QWI=" is taken, "QWI" is not. An empty text gives a
    // buffer with the final zero alone, not null.
    if (!text || encoded.size() % 4 != 0 || !decoded)
        return nullptr;
    if (length)
        *length = decoded.decoded.size();
    return reinterpret_cast<unsigned char *>(copyWithZero(decoded.decoded));
}

#include "base/KWText.h"

#include <cstdlib>
#include <cstring>

#include <QByteArray>
#include <QDateTime>
#include <QRegularExpression>
#include <QTextCodec>
#include <QUrl>
#include <QUrlQuery>

bool isWebUrl(const QString &text)
{
    return text.startsWith(QLatin1String("http:"), Qt::CaseInsensitive)
        || text.startsWith(QLatin1String("https:"), Qt::CaseInsensitive);
}

QString withoutLogin(const QString &address)
{
    if (!isWebUrl(address))
        return address;
    QUrl url(address);
    QUrlQuery query(url);
    const QString headers = QStringLiteral("header");
    if (url.userInfo().isEmpty() && !query.hasQueryItem(headers))
        return address;
    query.removeAllQueryItems(headers);
    url.setQuery(query.isEmpty() ? QString() : query.toString());
    return url.toDisplayString(QUrl::RemoveUserInfo);
}

static const QString timeFormat = QStringLiteral("yyyy-MM-dd hh:mm:ss");

QString timeToText(const QDateTime &time) { return time.toString(timeFormat); }

QDateTime timeFromText(const QString &text) { return QDateTime::fromString(text, timeFormat); }

QString safeFileName(const QString &name)
{
    QString safe = name.section(QRegularExpression(QStringLiteral("[/\\\\]")), -1);
    safe.remove(QRegularExpression(QStringLiteral("^[.\\s]+|[\\x00-\\x1f\\x7f]")));
    return safe.trimmed();
}

QString textFromUtf8OrGbk(const QByteArray &bytes)
{
    QTextCodec::ConverterState state(QTextCodec::IgnoreHeader);
    const QString text = QTextCodec::codecForName("UTF-8")->toUnicode(
        bytes.constData(), bytes.size(), &state);
    return state.invalidChars || state.remainingChars ? QTextCodec::codecForName("GB18030")->toUnicode(bytes)
                                                      : text;
}

static char *copyWithZero(const QByteArray &bytes)
{
    char *copy = static_cast<char *>(malloc(size_t(bytes.size()) + 1));
    if (copy) {
        memcpy(copy, bytes.constData(), size_t(bytes.size()));
        copy[bytes.size()] = 0;
    }
    return copy;
}

unsigned char *Base64Decode(const char *text, int *length)
{
    const QByteArray encoded = QByteArray::fromRawData(text, text ? int(strlen(text)) : 0);
    const auto decoded = QByteArray::fromBase64Encoding(encoded, QByteArray::AbortOnBase64DecodingErrors);
    if (!text || encoded.size() % 4 != 0 || !decoded)
        return nullptr;
    if (length)
        *length = decoded.decoded.size();
    return reinterpret_cast<unsigned char *>(copyWithZero(decoded.decoded));
}

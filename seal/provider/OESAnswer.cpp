#include "seal/provider/OESAnswer.h"

#include "base/KWText.h"

std::string toBase64(const std::string &bytes)
{
    return QByteArray::fromStdString(bytes).toBase64().toStdString();
}

std::string fromBase64(const char *text) { return QByteArray::fromBase64(text).toStdString(); }

OESAnswer &OESAnswer::text(const char *key, const std::string &value)
{
    m_json.Add(key, value);
    return *this;
}

OESAnswer &OESAnswer::number(const char *key, int value)
{
    m_json.Add(key, value);
    return *this;
}

OESAnswer &OESAnswer::decimal(const char *key, int value) { return text(key, std::to_string(value)); }

OESAnswer &OESAnswer::base64(const char *key, const std::string &bytes) { return text(key, toBase64(bytes)); }

OESAnswer &OESAnswer::time(const char *key, const QDateTime &value)
{
    return text(key, timeToText(value).toStdString());
}

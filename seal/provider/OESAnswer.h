// A good answer: {"oes_code":0,…} with its keys in the order in which they are added.
#ifndef SEAL_PROVIDER_OESANSWER_H
#define SEAL_PROVIDER_OESANSWER_H

#include "base/CJsonObject.h"

class QDateTime;

std::string toBase64(const std::string &bytes);
std::string fromBase64(const char *text); // skips what is no digit

class OESAnswer {
public:
    OESAnswer() { m_json.Add("oes_code", 0); }

    OESAnswer &text(const char *key, const std::string &value);
    OESAnswer &number(const char *key, int value);
    OESAnswer &decimal(const char *key, int value); // a number as text
    OESAnswer &base64(const char *key, const std::string &bytes);
    OESAnswer &time(const char *key, const QDateTime &value);

    std::string json() const { return m_json.ToString(); }

private:
    neb::CJsonObject m_json;
};

#endif

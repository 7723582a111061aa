/*
 * Keeps one ordered JSON tree, which the object owns, and reports failures through a stored
 * message. Parse() checks the nesting before the parser runs, and lookups by key go through
 * findMember(). Elements from operator[] are separate copies kept beside the tree, so a change to
 * one doesn't show in ToString() of its parent. Add() with a key leads to addValue(), without one
 * to append(); on an empty value the first of them decides between object and array.
 */
#include "base/CJsonObject.h"

#include <cmath>

#include <QByteArray>
#include <nlohmann/json.hpp>

#include "base/KWSecret.h"

namespace neb {

using Json = nlohmann::ordered_json;

// ToString() and wipe() go one call deeper per level, so this bounds their stack for parsed text.
// 64 open brackets pass, the 65th is refused.
static const size_t MaxDepth = 64;

// Where the text nests deeper than we follow; npos when it does not.
static size_t tooDeepAt(const std::string &json)
{
    size_t depth = 0;
    bool inText = false;
    for (size_t i = 0; i < json.size(); ++i) {
        const char c = json[i];
        if (inText) {
            // The character after a backslash is skipped, so an escaped quote doesn't end the
            // text. Brackets inside a text don't count: {"a":"[["} has depth 1.
            if (c == '\\')
                ++i;
            else if (c == '"')
                inText = false;
        } else if (c == '"') {
            inText = true;
        } else if (c == '{' || c == '[') {
            if (++depth > MaxDepth)
                return i;
        } else if ((c == '}' || c == ']') && depth > 0) {
            --depth;
        }
    }
    return std::string::npos;
}

static const Json *findMember(const Json *value, const std::string &key)
{
    if (!value || !value->is_object())
        return nullptr;
    // The first match wins: parsed text may hold both "Id" and "ID", and then the earlier one
    // answers.
    for (const auto &member : value->items()) {
        if (qstricmp(member.key().c_str(), key.c_str()) == 0)
            return &member.value();
    }
    return nullptr;
}

CJsonObject::CJsonObject() = default;

CJsonObject::CJsonObject(const std::string &json) { Parse(json); }

CJsonObject::CJsonObject(std::initializer_list<std::pair<const char *, std::string>> members)
    : m_value(new Json(Json::object()))
{
    for (const auto &member : members)
        (*m_value)[member.first] = member.second;
}

CJsonObject::CJsonObject(const CJsonObject &other)
    : m_value(other.m_value ? new Json(*other.m_value) : nullptr)
    , m_error(other.m_error)
{
}

CJsonObject::CJsonObject(CJsonObject &&other) = default;

CJsonObject &CJsonObject::operator=(const CJsonObject &other)
{
    if (this == &other)
        return *this;
    // The other one may be an element of ours: copy before anything is let go.
    std::unique_ptr<Json> value(other.m_value ? new Json(*other.m_value) : nullptr);
    m_error = std::string(other.m_error);
    m_value = std::move(value);
    // Last, because this destroys the other object when it is one of these elements.
    m_elements.clear();
    return *this;
}

CJsonObject::~CJsonObject() = default;

bool CJsonObject::Parse(const std::string &json)
{
    m_value.reset();
    m_elements.clear();
    m_error.clear();
    size_t errorAt = tooDeepAt(json);
    if (errorAt == std::string::npos) {
        try {
            m_value.reset(new Json(Json::parse(json)));
            return true;
        } catch (const Json::parse_error &error) {
            // The parser counts bytes from 1: in {"a":x} it stops at byte 6, which is index 5, and
            // the message ends in x}.
            errorAt = error.byte > 0 ? error.byte - 1 : 0;
        } catch (const Json::exception &) { // a number beyond all bounds
            errorAt = 0;
        }
    }
    // substr() throws for a position past the end, hence the limit. The message repeats the input
    // from the error on.
    m_error = "prase json string error at " + json.substr(std::min(errorAt, json.size()));
    return false;
}

std::string CJsonObject::ToString() const
{
    // Invalid UTF-8, which Add() takes unchecked, becomes U+FFFD here; the default handler would
    // throw.
    return m_value ? m_value->dump(-1, ' ', false, Json::error_handler_t::replace) : std::string();
}

std::string CJsonObject::Text() const
{
    return m_value && m_value->is_string() ? m_value->get<std::string>() : ToString();
}

// Overwrites string values at every depth; member names and numbers stay as they are.
static void wipe(Json *value)
{
    if (value->is_string())
        wipeSecret(&value->get_ref<std::string &>());
    else if (value->is_structured()) {
        for (Json &each : *value)
            wipe(&each);
    }
}

void CJsonObject::Wipe()
{
    if (m_value)
        wipe(m_value.get());
    // Elements hold copies of their own, which wiping the tree doesn't reach. All overwriting has
    // to come before the assignment that frees the memory.
    for (auto &element : m_elements)
        element.second->Wipe();
    wipeSecret(&m_error); // it tells what could not be read
    *this = CJsonObject();
}

std::string CJsonObject::operator()(const std::string &key) const
{
    const Json *member = findMember(m_value.get(), key);
    if (!member)
        return {};
    switch (member->type()) {
    case Json::value_t::string:
        return member->get_ref<const std::string &>();
    case Json::value_t::boolean:
    case Json::value_t::number_integer:
    case Json::value_t::number_unsigned:
        return member->dump();
    case Json::value_t::number_float: {
        const double real = member->get<double>();
        const double size = std::fabs(real);
        // Fixed notation from 1e-6 to 1e9, else an exponent, with six decimals either way: 0.5
        // gives "0.500000", 2.5e9 gives "2.500000e+09".
        const bool plain = size == 0 || (size >= 1e-6 && size <= 1e9);
        return QByteArray::number(real, plain ? 'f' : 'e', 6).toStdString();
    }
    default:
        return {};
    }
}

bool CJsonObject::Get(const std::string &key, CJsonObject &target) const
{
    const Json *member = findMember(m_value.get(), key);
    if (!member)
        return false;
    std::unique_ptr<Json> copy(new Json(*member)); // target may be this object
    // The old elements must go too, or operator[] would keep answering from them.
    target.m_elements.clear();
    target.m_error.clear();
    target.m_value = std::move(copy);
    return true;
}

bool CJsonObject::IsObject() const { return m_value && m_value->is_object(); }

bool CJsonObject::IsArray() const { return m_value && m_value->is_array(); }

int CJsonObject::GetArraySize() const { return IsArray() ? int(m_value->size()) : 0; }

CJsonObject &CJsonObject::operator[](unsigned int index)
{
    std::unique_ptr<CJsonObject> &element = m_elements[index];
    if (!element)
        element.reset(new CJsonObject);
    // Filled on first use, or later if the index was past the end before: an empty element for [2]
    // gets its value once the array has three. One with content is kept.
    if (!element->m_value && IsArray() && index < m_value->size())
        element->m_value.reset(new Json((*m_value)[index]));
    return *element;
}

bool CJsonObject::addValue(const std::string &key, Json value)
{
    m_error.clear();
    if (!m_value)
        m_value.reset(new Json(Json::object()));
    // A refused member leaves the value as it was. The check ignores case, so "ID" is refused
    // beside "Id".
    if (!m_value->is_object())
        m_error = "not a json object! json array?";
    else if (findMember(m_value.get(), key))
        m_error = "key exists!";
    else
        (*m_value)[key] = std::move(value);
    return m_error.empty();
}

bool CJsonObject::Add(const std::string &key, const std::string &value) { return addValue(key, value); }

bool CJsonObject::Add(const std::string &key, const char *value) { return addValue(key, value ? value : ""); }

bool CJsonObject::Add(const std::string &key, int value) { return addValue(key, value); }

bool CJsonObject::Add(const std::string &key, unsigned int value) { return addValue(key, value); }

bool CJsonObject::Add(const std::string &key, const CJsonObject &value)
{
    if (!value.m_value) {
        m_error = "json data is null!";
        return false;
    }
    return addValue(key, *value.m_value);
}

bool CJsonObject::append(Json value)
{
    m_error.clear();
    if (!m_value)
        m_value.reset(new Json(Json::array()));
    if (!m_value->is_array()) {
        m_error = "not a json array! json object?";
        return false;
    }
    m_value->push_back(std::move(value));
    return true;
}

bool CJsonObject::Add(const std::string &text) { return append(text); }

bool CJsonObject::Add(const char *text) { return append(text ? text : ""); }

bool CJsonObject::Add(int number) { return append(number); }

bool CJsonObject::Add(unsigned int number) { return append(number); }

bool CJsonObject::Add(const CJsonObject &value)
{
    if (value.m_value)
        return append(*value.m_value);
    m_error = "json data is null!";
    return false;
}

std::string CJsonObject::GetErrMsg() const { return m_error; }

} // namespace neb

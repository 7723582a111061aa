// A small face over a JSON value for requests, replies and settings.
#ifndef BASE_CJSONOBJECT_H
#define BASE_CJSONOBJECT_H

#include <initializer_list>
#include <map>
#include <memory>
#include <string>
#include <utility>

#include <nlohmann/json_fwd.hpp>

#include "base/KWExport.h"

namespace neb {

// Empty, a JSON object, an array or a scalar. Members keep their order; a key is found whatever its ASCII
// letter case. Text is UTF-8.
class KW_EXPORT CJsonObject {
public:
    CJsonObject();
    explicit CJsonObject(const std::string &json);
    CJsonObject(std::initializer_list<std::pair<const char *, std::string>> members); // an object of texts
    CJsonObject(const CJsonObject &other);
    CJsonObject(CJsonObject &&other);
    CJsonObject &operator=(const CJsonObject &other);
    ~CJsonObject();

    bool Parse(const std::string &json); // false: empty, and GetErrMsg() tells where
    std::string ToString() const;        // compact; "" when empty
    std::string Text() const;            // a text as it is, everything else as ToString()
    void Wipe();                         // overwrites the texts, which may be secrets, and is empty

    // A member as text; "" for null, objects, arrays and a missing key.
    std::string operator()(const std::string &key) const;
    bool Get(const std::string &key, CJsonObject &target) const; // a copy; false: target stays

    bool IsObject() const;
    bool IsArray() const;
    int GetArraySize() const;
    // An element, owned by this object until it is parsed or assigned anew; an empty one when there is none.
    CJsonObject &operator[](unsigned int index);

    bool Add(const std::string &key, const std::string &value);
    bool Add(const std::string &key, const char *value);
    bool Add(const std::string &key, int value);
    bool Add(const std::string &key, unsigned int value);
    bool Add(const std::string &key, const CJsonObject &value);
    bool Add(const std::string &text); // appends to an array, as do those below
    bool Add(const char *text);
    bool Add(int number);
    bool Add(unsigned int number);
    bool Add(const CJsonObject &value);

    std::string GetErrMsg() const; // of the last failure

private:
    bool addValue(const std::string &key, nlohmann::ordered_json value);
    bool append(nlohmann::ordered_json value);

    std::unique_ptr<nlohmann::ordered_json> m_value;                 // null when empty
    std::map<unsigned int, std::unique_ptr<CJsonObject>> m_elements; // handed out by operator[]
    std::string m_error;
};

} // namespace neb

#endif

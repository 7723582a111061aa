// A small face over a JSON value for requests, replies and settings.
#ifndef BASE_CJSONOBJECT_H
#define BASE_CJSONOBJECT_H

#include <map>
#include <memory>
#include <string>

#include <nlohmann/json_fwd.hpp>

#include "base/KWExport.h"

namespace neb {

// Empty, a JSON object, an array or a scalar. Members keep their order; a key is found whatever its ASCII
// letter case. Text is UTF-8.
class KW_EXPORT CJsonObject {
public:
    CJsonObject();
    explicit CJsonObject(const std::string &json);
    CJsonObject(const CJsonObject &other);
    CJsonObject &operator=(const CJsonObject &other);
    ~CJsonObject();

    bool Parse(const std::string &json); // false: empty, and GetErrMsg() tells where
    std::string ToString() const;        // compact; "" when empty

    // A member as text; "" for null, objects, arrays and a missing key.
    std::string operator()(const std::string &key) const;
    bool Get(const std::string &key, CJsonObject &target) const; // a copy; false: target stays

    bool IsArray() const;
    int GetArraySize() const;
    // An element, owned by this object until it is parsed or assigned anew; an empty one when there is none.
    CJsonObject &operator[](unsigned int index);

    bool Add(const std::string &key, const std::string &value);
    bool Add(const std::string &key, const char *value);
    bool Add(const std::string &key, int value);
    bool Add(const std::string &key, unsigned int value);
    bool Add(const std::string &key, const CJsonObject &value);
    bool Add(const std::string &text); // appends to an array

    std::string GetErrMsg() const; // of the last failure

private:
    bool addValue(const std::string &key, nlohmann::ordered_json value);

    std::unique_ptr<nlohmann::ordered_json> m_value;                 // null when empty
    std::map<unsigned int, std::unique_ptr<CJsonObject>> m_elements; // handed out by operator[]
    std::string m_error;
};

} // namespace neb

#endif

// What the driver's commands share.
#ifndef TESTS_DRIVER_DRIVER_H
#define TESTS_DRIVER_DRIVER_H

#include "engine/table/kwpw_ops.h"

#include <nlohmann/json.hpp>

#include <string>
#include <vector>

using Json = nlohmann::ordered_json;
using Arguments = std::vector<std::string>;

extern kwpw_ops *ops;

[[noreturn]] void fail(const std::string &reason);
std::string message(kwpw_document *doc, kwpw_result code);
int toNumber(const std::string &text);
void print(const Json &json);

// An open document, closed at the end. Who does with it what it does not permit is refused, as in the reader.
class Document {
public:
    using Right = int (*kwpw_ops::*)(kwpw_document *);

    explicit Document(const std::string &name, Right right = nullptr, bool may_be_locked = false);
    ~Document() { ops->close_document(handle); }
    Document(const Document &) = delete;
    Document &operator=(const Document &) = delete;

    operator kwpw_document *() const { return handle; }
    void check(kwpw_result result) const
    {
        if (result != KWPW_OK)
            fail(message(handle, result));
    }

private:
    kwpw_document *handle = nullptr;
};

void seals(const Arguments &arguments);
void useSealJudge(); // before pages are drawn: else nobody says whose seals are to be trusted
void sign(const Arguments &arguments);
void verify(const Arguments &arguments);

#endif

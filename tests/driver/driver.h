// What the driver's commands share.
#ifndef TESTS_DRIVER_DRIVER_H
#define TESTS_DRIVER_DRIVER_H

#include "engine/table/kwpw_ops.h"

#include <QByteArray>
#include <nlohmann/json.hpp>

#include <stdexcept>
#include <string>
#include <vector>

using Json = nlohmann::ordered_json;
using Arguments = std::vector<std::string>;

extern kwpw_ops *ops;

// What scripts go by; the usage lists them.
enum ExitCode {
    Done,
    Failed,
    BadUsage,
    Doubtful,
    Wrong,
    Unsigned,
    Unreadable,
    PinRefused,
    NoRoom,
    NoPlace,
    Overtaken,
    WouldBreakSeals,
    Incomplete,
};

struct Failure : std::runtime_error {
    Failure(const std::string &reason, ExitCode code)
        : std::runtime_error(reason)
        , code(code)
    {
    }
    const ExitCode code;
};
// Without a code the reason tells whether it was the disk or the place.
[[noreturn]] void fail(const std::string &reason, ExitCode code = Failed);
std::string message(kwpw_document *doc, kwpw_result code);
int toNumber(const std::string &text);
void checkFolder(const std::string &file);           // into which it is to be written
void checkPages(const std::string &text, int count); // that each of them is there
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
            fail(message(handle, result), result == KWPW_INCOMPLETE ? Incomplete : Failed);
    }
    void checkWhole() const; // when all is done that can be
    // There, or in its own file unless another program has written that since.
    void saveAs(const std::string &path) const;

private:
    kwpw_document *handle = nullptr;
    const std::string name;
    const QByteArray version; // of the file
};

bool holds(const Document &doc, const std::string &words); // on a page
void seals(const Arguments &arguments);
void useSealJudge(); // before pages are drawn: else nobody says whose seals are to be trusted
void sign(const Arguments &arguments);
ExitCode verify(const Arguments &arguments);

#endif

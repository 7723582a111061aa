// Makes and frees the table of operations, each under the lock of the document that its first argument
// belongs to. A thread that stays out of a document does without an answer rather than wait for it. No C++
// exception leaves the table: callers know none, and one would end their program.
#include "engine/mupdf/time_limit.h"
#include "engine/pdf/whole_page.h"
#include "engine/table/handles.h"

#include <algorithm>
#include <exception>
#include <locale.h>
#include <mutex>
#include <new>

namespace {

thread_local std::vector<const kwpw_document *> stayingOut; // once for each time that it was told to

// It waits as briefly as nobody notices. One event may ask many questions: after one that stayed without an
// answer, the next ones don't wait at all.
thread_local std::chrono::steady_clock::time_point refusedAt;
std::chrono::milliseconds patience()
{
    const std::chrono::milliseconds none(0), briefly(20), oneEvent(300);
    return std::chrono::steady_clock::now() - refusedAt < oneEvent ? none : briefly;
}
kwpw_result refuse()
{
    if (patience().count())
        refusedAt = std::chrono::steady_clock::now();
    return KWPW_TRY_LATER;
}

// Operations that must not wait: the first two end a lock, the next ones reach a drawing that runs, and
// sign_digest_ahead takes the lock itself where it needs it. The text of a page never changes once it is
// loaded, and a window asks it wherever the pointer moves.
constexpr bool needsNoLock(const char *name)
{
    const std::string_view operation(name);
    for (const char *free : { "close_document", "sheets_end", "stay_out", "sign_digest_ahead",
             "page_set_cookie", "page_get_cookie", "page_drop_text", "text_count_glyphs", "text_get_glyph",
             "text_next_glyph", "text_glyph_geometry", "text_glyph_turn", "text_point_on_text", "text_select",
             "search_drop_hits" })
        if (operation == free)
            return true;
    return false;
}

template <class T> auto ownerOf(T handle, int) -> decltype(kwpw_owner(handle)) { return kwpw_owner(handle); }
template <class T> kwpw_document *ownerOf(T, long) { return nullptr; }
kwpw_document *firstOwner() { return nullptr; }
template <class First, class... Rest> kwpw_document *firstOwner(First first, Rest...)
{
    return ownerOf(first, 0);
}

// The data among the arguments. They count as much as those of the document's own file.
int64_t givenBytes() { return 0; }
template <class First, class... Rest> int64_t givenBytes(First first, Rest... rest);
template <class... Rest> int64_t givenBytes(const void *data, int length, Rest... rest)
{
    return (data && length > 0 ? length : 0) + givenBytes(rest...);
}
template <class First, class... Rest> int64_t givenBytes(First, Rest... rest) { return givenBytes(rest...); }

// What an operation is asked, but for places and for texts that may have no end.
uint64_t questionOf(uint64_t question) { return question; }
template <class First, class... Rest> uint64_t questionOf(uint64_t question, First first, Rest... rest);
template <class... Rest> uint64_t questionOf(uint64_t question, const char *, int length, Rest... rest)
{
    return questionOf(question, length, rest...);
}
template <class First, class... Rest> uint64_t questionOf(uint64_t question, First first, Rest... rest)
{
    uint64_t part = 0;
    if constexpr (std::is_integral_v<First>)
        part = uint64_t(first);
    else if constexpr (std::is_same_v<First, const char *>)
        part = std::hash<std::string_view>()(first ? first : "");
    else if constexpr (std::is_same_v<First, kwpw_page *>)
        part = first ? uint64_t(kw_page_number(first->page)) : 0;
    return questionOf((question ^ part) * 1099511628211u, rest...);
}

template <class Result> Result without(kwpw_result reason)
{
    if constexpr (std::is_same_v<Result, kwpw_result>)
        return reason;
    else
        return Result();
}

// In a handler. What the exception went past has ended none of its limits.
kwpw_result caught(const char *what)
{
    if (kwpw_has_time_limit())
        kwpw_end_time_limit();
    fprintf(stderr, "[KWPW] an operation ended early: %s\n", what);
    return KWPW_FAILED;
}

// What asks no document, such as the list of fonts, may take what it takes. An exception leaves open what the
// operation has opened within.
class Budget {
public:
    explicit Budget(kwpw_document *doc)
        : before(doc ? kw_open_budget(&doc->costs, doc->ctx) : kw_current_budget())
    {
    }
    ~Budget() { kw_close_budget(before); }
    Budget(const Budget &) = delete;
    Budget &operator=(const Budget &) = delete;

private:
    const kw_budget before;
};

// An exception leaves the engine's own tries open that it goes past.
class Tries {
public:
    explicit Tries(kwpw_document *doc)
        : doc(doc && doc->ctx ? doc : nullptr)
        , top(this->doc ? doc->ctx->error.top : nullptr)
    {
    }
    ~Tries()
    {
        if (doc)
            doc->ctx->error.top = top;
    }

private:
    kwpw_document *const doc;
    fz_error_stack_slot *const top;
};

template <class Result, class... Arguments>
Result carryOut(Result (*operation)(Arguments...), Arguments... arguments)
{
    try {
        return operation(arguments...);
    } catch (const std::bad_alloc &failure) {
        caught(failure.what());
        return without<Result>(KWPW_NO_MEMORY);
    } catch (const std::exception &failure) {
        return without<Result>(caught(failure.what()));
    }
}

// Numbers in documents have a point. The program that has loaded the engine may write them with a comma, and
// so would the C library here.
class PlainNumbers {
public:
    PlainNumbers()
        : before(uselocale(plain()))
    {
    }
    ~PlainNumbers() { uselocale(before); }
    PlainNumbers(const PlainNumbers &) = delete;
    PlainNumbers &operator=(const PlainNumbers &) = delete;

private:
    static locale_t plain() // the program's own in all else
    {
        static const locale_t made = newlocale(LC_NUMERIC_MASK, "C", duplocale(LC_GLOBAL_LOCALE));
        return made;
    }
    const locale_t before;
};

template <auto operation, bool locks> struct kwpw_entry;
template <class Result, class... Arguments, Result (*operation)(Arguments...), bool locks>
struct kwpw_entry<operation, locks> {
    static Result call(Arguments... arguments)
    {
        if constexpr (!locks) {
            return carryOut(operation, arguments...);
        } else {
            kwpw_document *doc = firstOwner(arguments...);
            const bool waits = std::find(stayingOut.begin(), stayingOut.end(), doc) == stayingOut.end();
            const kwpw_lock lock = waits ? kwpw_lock(doc) : kwpw_lock(doc, patience());
            if (!lock)
                return without<Result>(refuse());
            if (doc) {
                doc->costs.read += givenBytes(arguments...);
                if (!kw_current_budget().most)
                    doc->costs.asked = questionOf(reinterpret_cast<uint64_t>(&call), arguments...);
            }
            const Budget budget(doc);
            const Tries tries(doc);
            const PlainNumbers numbers;
            return carryOut(operation, arguments...);
        }
    }
};

std::mutex tableMutex;
kwpw_ops *table;

} // namespace

kwpw_result kwpw_stay_out(kwpw_document *doc, int on)
{
    const auto known = std::find(stayingOut.begin(), stayingOut.end(), doc);
    if (on)
        stayingOut.push_back(doc);
    else if (known != stayingOut.end())
        stayingOut.erase(known);
    return KWPW_OK;
}

int kwpw_load(kwpw_ops **out)
{
    std::lock_guard<std::mutex> guard(tableMutex);
    if (!table) {
        table = new kwpw_ops;
#define KWPW_OP(slot, name, result, arguments)                                                               \
    table->name = kwpw_entry<kwpw_##name, !needsNoLock(#name)>::call;
#define KWPW_GAP(slot, answer) table->gap_##slot = []() -> kwpw_result { return answer; };
#include "engine/table/kwpw_ops.def"
#undef KWPW_OP
#undef KWPW_GAP
    }
    if (out)
        *out = table;
    return 0;
}

int kwpw_unload()
{
    std::lock_guard<std::mutex> guard(tableMutex);
    delete table;
    table = nullptr;
    return 0;
}

// Makes and frees the table of operations, each under the lock of the document that its first argument
// belongs to. A thread that stays out of a document does without an answer rather than wait for it.
#include "engine/table/handles.h"

#include <algorithm>
#include <locale.h>
#include <mutex>

namespace {

thread_local std::vector<const kwpw_document *> stayingOut; // once for each time that it was told to

// Operations that must not wait: the first two end a lock, the next ones reach a drawing that runs, and
// sign_digest_ahead takes the lock itself where it needs it. The text of a page never changes once it is
// loaded, and a window asks it wherever the pointer moves.
constexpr bool needsNoLock(const char *name)
{
    const std::string_view operation(name);
    for (const char *free :
        { "close_document", "sheets_end", "stay_out", "sign_digest_ahead", "page_set_cookie",
            "page_get_cookie", "page_drop_text", "text_count_glyphs", "text_get_glyph", "text_next_glyph",
            "text_glyph_geometry", "text_point_on_text", "text_select", "search_drop_hits" })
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

template <class Result> Result later()
{
    if constexpr (std::is_same_v<Result, kwpw_result>)
        return KWPW_TRY_LATER;
    else
        return Result();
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

template <auto operation> struct kwpw_locked;
template <class Result, class... Arguments, Result (*operation)(Arguments...)> struct kwpw_locked<operation> {
    static Result call(Arguments... arguments)
    {
        kwpw_document *doc = firstOwner(arguments...);
        const bool waits = std::find(stayingOut.begin(), stayingOut.end(), doc) == stayingOut.end();
        const kwpw_lock lock(doc, waits);
        const PlainNumbers numbers;
        return lock ? operation(arguments...) : later<Result>();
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
    table->name = needsNoLock(#name) ? kwpw_##name : kwpw_locked<kwpw_##name>::call;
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

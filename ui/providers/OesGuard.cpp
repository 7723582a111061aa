/*
 * Swaps the functions in a provider's table for ones with the same signatures that run the
 * original on the provider's OesThread. A guarded function packs its arguments into an EntryCall,
 * lets the thread run it, and copies the results back to the caller. The caller's buffers are
 * touched only on the caller's side, before and after the call, so a provider that answers late
 * writes into the call's own copies. The original entries stay in s_providers, where the slot
 * number compiled into the function finds them.
 */
#include "ui/providers/OesGuard.h"

#include <cstring>
#include <list>
#include <tuple>
#include <type_traits>
#include <utility>

#include "ui/providers/OesThread.h"

namespace {

// A caller's buffer of 10 bytes becomes one of 26 here, of which 10 go back.
const int slack = 16; // providers close a text with a zero that they don't count

// Holds the entries as they were before guard() replaced them.
struct Provider {
    ofd_sign_interface entries;
    OesThread thread;
};
// Slots are filled from the front and not emptied again, since guarded functions go on using
// theirs.
Provider *s_providers[8];

// The caller's arguments, and copies of all that they point to. Lengths follow their buffers.
template <typename Result, typename... Args> class EntryCall : public OesCall {
    using Arguments = std::tuple<Args...>;
    using Indices = std::index_sequence_for<Args...>;

public:
    // The entry's address opens the question, so that two entries called with equal arguments
    // don't share an answer. m_own starts with the caller's pointers; keepAll() then turns them to
    // the copies, and null ones stay null.
    EntryCall(const void *place, Result (*entry)(Args...), Args... args)
        : m_entry(entry)
        , m_own(args...)
    {
        ask(&place, sizeof place);
        keepAll(Arguments(args...), Indices());
    }
    // explicit_bzero, because a plain memset just before the memory is freed may be optimised
    // away. The question repeats the input bytes and is wiped as well.
    ~EntryCall() override
    {
        for (std::string &bytes : m_bytes) // there are PINs among them
            explicit_bzero(bytes.data(), bytes.size());
        explicit_bzero(question.data(), question.size());
    }
    void run() override { m_result = std::apply(m_entry, m_own); }
    // The arguments may come from a later call than the one that built this object. Equal
    // questions mean equal lengths, so the kept buffers are large enough for them.
    Result answer(Args... args) const
    {
        giveAll(Arguments(args...), Indices());
        return m_result;
    }

private:
    template <size_t I> using Type = std::tuple_element_t<I, Arguments>;
    // Pointers to non-const characters are output; the const ones are input and are copied before
    // the call.
    template <size_t I>
    static constexpr bool isBuffer = std::is_same_v<Type<I>,
                                         unsigned char *> || std::is_same_v<Type<I>, char *>;
    template <size_t I>
    static constexpr bool isValue = std::is_same_v<Type<I>, int *> || std::is_same_v<Type<I>, void **>;

    // The length in front keeps neighbours apart: "ab" and "c" ask something else than "a" and
    // "bc".
    void ask(const void *bytes, size_t length)
    {
        question.append(reinterpret_cast<const char *>(&length), sizeof length);
        question.append(static_cast<const char *>(bytes), length);
    }
    char *keep(const void *bytes, size_t length)
    {
        m_bytes.emplace_back(static_cast<const char *>(bytes), length);
        ask(bytes, length);
        return m_bytes.back().data();
    }

    // The type alone decides how an argument is kept. Plain values and void * handles pass
    // unchanged, and their value is part of the question.
    template <size_t I> void keepOne(const Arguments &given)
    {
        const Type<I> value = std::get<I>(given);
        Type<I> &own = std::get<I>(m_own);
        if constexpr (!std::is_pointer_v<Type<I>> || std::is_same_v<Type<I>, void *>) {
            ask(&value, sizeof value);
        } else if (!value) {
            ask("", 0);
        } else if constexpr (std::is_same_v<Type<I>, const unsigned char *>) {
            // An entry with a byte pointer must have its length as the next argument. A negative
            // length copies nothing.
            const int length = std::get<I + 1>(given);
            own = reinterpret_cast<const unsigned char *>(keep(value, size_t(length > 0 ? length : 0)));
        } else if constexpr (std::is_same_v<Type<I>, const char *>) {
            // strlen leaves out the closing zero; the std::string that holds the copy supplies it
            // again.
            own = keep(value, strlen(value));
        } else if constexpr (isBuffer<I>) {
            const int *length = std::get<I + 1>(given);
            m_bytes.emplace_back(size_t(length && *length > 0 ? *length : 0) + slack, '\0');
            // What the buffer holds before the call doesn't matter, so only its presence is asked.
            // Its size enters the question with the length that follows.
            ask("room", 4);
            own = reinterpret_cast<Type<I>>(m_bytes.back().data());
        } else {
            static_assert(isValue<I>);
            ask(value, sizeof *value);
            if constexpr (std::is_same_v<Type<I>, int *>)
                own = &m_numbers.emplace_back(*value);
            else
                own = &m_handles.emplace_back(*value);
        }
    }
    template <size_t... I> void keepAll(const Arguments &given, std::index_sequence<I...>)
    {
        (keepOne<I>(given), ...);
    }

    // Buffers first: their lengths still tell the room in them.
    template <size_t I> void giveBuffer(const Arguments &given) const
    {
        if constexpr (isBuffer<I>) {
            // Copies the full room that the caller announced, not just the length that the
            // provider reports.
            const int *room = std::get<I + 1>(given);
            if (std::get<I>(given) && room && *room > 0)
                memcpy(std::get<I>(given), std::get<I>(m_own), size_t(*room));
        }
    }
    template <size_t I> void giveValue(const Arguments &given) const
    {
        if constexpr (isValue<I>) {
            if (std::get<I>(given))
                *std::get<I>(given) = *std::get<I>(m_own);
        }
    }
    // The first line ends for all arguments before the second begins. With room for 100 and a
    // reported length of 200, the other order would copy 200 bytes into the caller's 100.
    template <size_t... I> void giveAll(const Arguments &given, std::index_sequence<I...>) const
    {
        (giveBuffer<I>(given), ...);
        (giveValue<I>(given), ...);
    }

    Result (*const m_entry)(Args...);
    Result m_result{};
    Arguments m_own;
    std::list<std::string> m_bytes; // lists: what is in them stays in its place
    std::list<int> m_numbers;
    std::list<void *> m_handles;
};

template <typename Result> Result noAnswer()
{
    if constexpr (std::is_same_v<Result, int>)
        return OES_NO_ANSWER;
    else
        return nullptr;
}

// The thread may hand back an earlier call. The cast holds because an equal question includes the
// same entry address, and with it the same signature.
template <typename Result, typename... Args>
Result ask(OesThread *thread, Result (*entry)(Args...), Args... args)
{
    using Call = EntryCall<Result, Args...>;
    const auto place = reinterpret_cast<const void *>(entry);
    const auto call = thread->ask(std::make_shared<Call>(place, entry, args...));
    return call ? static_cast<const Call &>(*call).answer(args...) : noAnswer<Result>();
}

// Entries have no room for a context, so each provider gets functions of its own.
template <int Slot, auto Entry> struct Guarded;
template <int Slot, typename Result, typename... Args, Result (*ofd_sign_interface::*Entry)(Args...)>
struct Guarded<Slot, Entry> {
    static Result call(Args... args)
    {
        Provider *provider = s_providers[Slot];
        return ask<Result, Args...>(&provider->thread, provider->entries.*Entry, args...);
    }
};

// Entries that the provider lacks stay null, so callers can still test for them.
template <int Slot> void guard(ofd_sign_interface *entries)
{
#define OES_ENTRY(type, name, args)                                                                          \
    if (entries->name)                                                                                       \
        entries->name = Guarded<Slot, &ofd_sign_interface::name>::call;
#include "engine/table/oes_entries.def"
#undef OES_ENTRY
}

// The slot is known only at run time but Guarded needs a constant, so it is compared with each
// possible one and the match is used.
template <int... Slot>
void guardIn(int slot, ofd_sign_interface *entries, std::integer_sequence<int, Slot...>)
{
    ((slot == Slot ? guard<Slot>(entries) : void()), ...);
}

} // namespace

OesThread *guardProvider(ofd_sign_interface *entries)
{
    const int count = int(std::size(s_providers));
    for (int slot = 0; slot < count; ++slot) {
        if (s_providers[slot])
            continue;
        // The copy has to be made before guardIn() overwrites the table, else the guarded
        // functions would call themselves.
        s_providers[slot] = new Provider{ *entries, {} };
        guardIn(slot, entries, std::make_integer_sequence<int, count>());
        return &s_providers[slot]->thread;
    }
    return nullptr;
}

// A seal provider is called on a thread of its own: one that hangs holds neither the window nor a document.
#ifndef UI_PROVIDERS_OESTHREAD_H
#define UI_PROVIDERS_OESTHREAD_H

#include <functional>
#include <memory>
#include <string>

// One call of an entry. It keeps all that the provider reads and writes, for a provider that answers when
// nobody waits any more.
class OesCall {
public:
    virtual ~OesCall() = default;
    virtual void run() = 0;

    std::string question;                             // calls with the same one get the same answer
    bool done = false, givenUp = false, used = false; // OesThread's
};

class OesThread {
public:
    OesThread();
    ~OesThread(); // what hangs goes on hanging

    // The call with its answer, or an earlier one with the same question. Null: there is none.
    std::shared_ptr<OesCall> ask(std::shared_ptr<OesCall> call);
    // Closes the window in which the provider asks the user. Without one all who wait get no answer, nor does
    // who asks before the provider is back.
    void giveUp();
    bool asksUser(); // in such a window

    // For operations that hold a document while they ask. An answer that takes long ends the operation; on a
    // worker it begins again when the answer has come, unless the worker shall end.
    static void askBriefly(const std::function<void()> &operation);

private:
    struct State;

    static void serve(const std::shared_ptr<State> &state);
    std::shared_ptr<OesCall> earlierAnswer(const std::string &question);

    static thread_local std::shared_ptr<State> s_missed, s_reused; // by the brief operation of this thread
    const std::shared_ptr<State> m_state;
};

#endif

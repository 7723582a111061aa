// Commands by name: a row of the table names what runs, and the arguments follow from its signature.
//
//     { "jumpToPage", command(&KWFixedChildFrame::jumpToPage) },
//     { "isOpen", command([](KWFixedChildFrame *frame) { return frame->getDoc() != nullptr; }) },
//
// A name may have several rows, one for each number of arguments.
#ifndef UI_WINDOW_KWCOMMANDTABLE_H
#define UI_WINDOW_KWCOMMANDTABLE_H

#include <functional>
#include <type_traits>
#include <utility>

#include <QMultiHash>
#include <QVariant>

class KWFixedChildFrame;

struct KWCommand {
    int count = -1; // of the arguments; -1: any, they are not looked at
    std::function<QVariant(KWFixedChildFrame *, const QVariantList &)> run;
};
using KWCommandTable = QMultiHash<QString, KWCommand>;

namespace commands {

template <class T> T argument(const QVariant &value)
{
    if constexpr (std::is_same_v<T, QVariant>)
        return value;
    else
        return value.value<T>(); // converts; a conversion that fails gives 0, false or an empty text
}

template <class T> QVariant answer(const T &value)
{
    if constexpr (std::is_pointer_v<T>)
        return QVariant::fromValue(static_cast<void *>(value));
    else
        return QVariant::fromValue(value);
}

template <class Result, class... Args, class Function, std::size_t... Index>
KWCommand make(Function function, std::index_sequence<Index...>)
{
    return { int(sizeof...(Args)),
        [function](KWFixedChildFrame *frame, const QVariantList &args) -> QVariant {
            Q_UNUSED(args)
            if constexpr (std::is_void_v<Result>) {
                std::invoke(function, frame, argument<std::decay_t<Args>>(args[Index])...);
                return QVariant();
            } else {
                return answer(std::invoke(function, frame, argument<std::decay_t<Args>>(args[Index])...));
            }
        } };
}

template <class Function, class Result, class Frame, class... Args>
KWCommand ofLambda(Function function, Result (Function::*)(Frame, Args...) const)
{
    return make<Result, Args...>(function, std::index_sequence_for<Args...>());
}

} // namespace commands

template <class Result, class Frame, class... Args> KWCommand command(Result (Frame::*function)(Args...))
{
    return commands::make<Result, Args...>(function, std::index_sequence_for<Args...>());
}

template <class Result, class... Args> KWCommand command(Result (*function)(KWFixedChildFrame *, Args...))
{
    return commands::make<Result, Args...>(function, std::index_sequence_for<Args...>());
}

template <class Function> KWCommand command(Function function)
{
    return commands::ofLambda(function, &Function::operator());
}

template <class Function> KWCommand commandWithAny(Function function)
{
    KWCommand made = command(function);
    made.count = -1;
    return made;
}

#endif

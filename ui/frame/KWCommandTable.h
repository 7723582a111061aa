// Commands by name: a row names what runs, and the arguments follow from its signature.
//
//     { "FindNext", command(KWRight::None, this, &KWTextFeature::FindNext) },   a function of an object
//     { "setViewRotate", command(KWRight::None, frame(), &setRotation) },       one that takes it first
//     { "FileSize", command(KWRight::None, [this] { return uint(file().size()); }) },
//     { "ContentText", command(KWRight::Exports, this, &KWTextFeature::contentText) },
//
// Each says first which right it takes: what a document must not let out or have done to it needs one, and
// the window looks at it. None: it does neither, or looks at the rights itself, since the user's controls run
// it, too, or it has to look at more before.
//
// A name may have several rows, one for each number of arguments.
#ifndef UI_FRAME_KWCOMMANDTABLE_H
#define UI_FRAME_KWCOMMANDTABLE_H

#include <functional>
#include <type_traits>
#include <utility>

#include <QMultiHash>
#include <QVariant>

#include "document/KWRight.h"

struct KWCommand {
    int count = -1; // of the arguments; -1: any, they are not looked at
    std::function<QVariant(const QVariantList &)> run;
    QVariant refused = {};         // what the host gets where the document lacks the right
    KWRight right = KWRight::None; // that the document must grant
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
KWCommand make(KWRight right, Function function, std::index_sequence<Index...>)
{
    KWCommand made;
    made.right = right;
    made.count = int(sizeof...(Args));
    made.run = [function](const QVariantList &args) -> QVariant {
        Q_UNUSED(args)
        if constexpr (std::is_void_v<Result>) {
            function(argument<std::decay_t<Args>>(args[Index])...);
            return QVariant();
        } else {
            return answer(function(argument<std::decay_t<Args>>(args[Index])...));
        }
    };
    if constexpr (!std::is_void_v<Result>)
        made.refused = answer(Result());
    return made;
}

template <class Function, class Result, class... Args>
KWCommand ofLambda(KWRight right, Function function, Result (Function::*)(Args...) const)
{
    return make<Result, Args...>(right, function, std::index_sequence_for<Args...>());
}

} // namespace commands

template <class Object, class Class, class Result, class... Args>
KWCommand command(KWRight right, Object *object, Result (Class::*function)(Args...))
{
    return commands::make<Result, Args...>(
        right, [object, function](const std::decay_t<Args> &...args) { return (object->*function)(args...); },
        std::index_sequence_for<Args...>());
}

template <class Object, class First, class Result, class... Args>
KWCommand command(KWRight right, Object *object, Result (*function)(First *, Args...))
{
    return commands::make<Result, Args...>(
        right, [object, function](const std::decay_t<Args> &...args) { return function(object, args...); },
        std::index_sequence_for<Args...>());
}

template <class Function> KWCommand command(KWRight right, Function function)
{
    return commands::ofLambda(right, function, &Function::operator());
}

template <class Function> KWCommand commandWithAny(KWRight right, Function function)
{
    KWCommand made = command(right, function);
    made.count = -1;
    return made;
}

// The rows of `with` take the place of all that have the same names.
template <class Table> void replaceRows(Table &table, const Table &with)
{
    for (const QString &name : with.keys())
        table.remove(name);
    for (auto row = with.cbegin(); row != with.cend(); ++row)
        table.insert(row.key(), row.value());
}

#endif

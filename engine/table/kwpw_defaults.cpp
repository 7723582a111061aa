// What an operation answers while no family defines it. Weak, so that the real function wins at link time.

#include "engine/table/kwpw_functions.h"

#include <type_traits>

namespace {

template <class Result> Result notProvided()
{
    if constexpr (std::is_same_v<Result, kwpw_result>)
        return KWPW_NOT_PROVIDED;
    else
        return Result();
}

} // namespace

#pragma GCC diagnostic ignored "-Wunused-parameter"
#define KWPW_OP(slot, name, result, arguments) \
    __attribute__((weak)) result kwpw_##name arguments { return notProvided<result>(); }
#define KWPW_GAP(slot, answer)
#include "engine/table/kwpw_ops.def"
#undef KWPW_OP
#undef KWPW_GAP

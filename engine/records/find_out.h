// Runs a check of a signature. One that fails has found nothing, neither good nor bad: it leaves a doubt, and
// the user reads why.
#ifndef ENGINE_RECORDS_FIND_OUT_H
#define ENGINE_RECORDS_FIND_OUT_H

#include "engine/fitz/errors.h"

#include <string>

template <class Value> struct kw_finding {
    Value value;
    const char *untold; // why nobody can tell, for the user; null when the check came to its end
};

// For the caught error, in words that follow "因".
inline const char *kw_why_untold(fz_context *ctx)
{
    switch (ofd_caught(ctx)) {
    case FZ_ERROR_MEMORY:
        return "内存不足";
    case OFD_ERROR_RESOURCE:
    case OFD_ERROR_SLOW_PAGE:
        return "检查用时过长";
    case OFD_ERROR_TRY_LATER:
        return "文件尚未下载完";
    case OFD_ERROR_FILE_CHANGED:
        return "文件已被其他程序改动";
    default:
        return "文件中有无法读取的内容";
    }
}

// `what` names the check in the log. The value of a check that fails is `none`.
template <class Value, class Check>
kw_finding<Value> kw_find_out(fz_context *ctx, const char *what, Value none, const Check &check)
{
    kw_finding<Value> found = { none, nullptr };
    fz_var(found);
    fz_try(ctx) found.value = check();
    fz_catch(ctx)
    {
        fz_warn(ctx, "cannot tell %s: %s", what, fz_caught_message(ctx));
        found = { none, kw_why_untold(ctx) };
    }
    return found;
}

// "签章有效，但因内存不足，无法确定打印的内容与屏幕上显示的是否相同。"
inline std::string kw_untold_text(const char *why, const char *question)
{
    return std::string("签章有效，但因") + why + "，无法确定" + question + "。";
}

#endif

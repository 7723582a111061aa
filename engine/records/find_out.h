// Runs a check of a signature. One that fails has found nothing, neither good nor bad: it leaves a doubt, and
// the user reads why.
#ifndef ENGINE_RECORDS_FIND_OUT_H
#define ENGINE_RECORDS_FIND_OUT_H

#include "engine/fitz/errors.h"
#include "engine/records/findings.h"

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

// That a check could not answer this question, which follows "无法确定".
inline kw_found kw_untold(const char *why, const std::string &question)
{
    return { UNTOLD, std::string("因") + why + "，无法确定" + question };
}

// The same of a check that adds to the list itself.
template <class Check>
void kw_find_out(fz_context *ctx, kw_findings *found, const char *question, const Check &check)
{
    const char *untold = nullptr;
    fz_var(untold);
    fz_try(ctx) check();
    fz_catch(ctx)
    {
        fz_warn(ctx, "cannot tell %s: %s", question, fz_caught_message(ctx));
        untold = kw_why_untold(ctx);
    }
    if (untold)
        found->push_back(kw_untold(untold, question));
}

#endif

// Operations on a file that nobody has opened.
#ifndef ENGINE_TABLE_ON_FILE_H
#define ENGINE_TABLE_ON_FILE_H

#include "engine/table/guard.h"
#include "engine/table/whole.h"

// Answers what `steps(doc)` does, or why the file cannot be opened.
template <class Steps> kwpw_result kwpw_with_file(const char *path, const Steps &steps)
{
    kwpw_document *doc = nullptr;
    kwpw_result result = kwpw_open_document(path, &doc, 0);
    if (result == KWPW_OK) {
        result = steps(doc);
        kwpw_close_document(doc);
    }
    return result;
}

// Saves to dst, or in place when that is null: but a damaged file is evidence, which nobody replaces unasked.
// Nothing is written unless `change` answers 0.
template <class Change> kwpw_result kwpw_change_file(const char *src, const char *dst, const Change &change)
{
    return kwpw_with_file(src, [&](kwpw_document *doc) {
        const std::string damage = dst ? "" : kwpw_damage(doc);
        const kwpw_result result = damage.empty() ? change(doc)
                                                  : kwpw_fail(doc, KWPW_DAMAGED, "文件已损坏：" + damage);
        if (result != KWPW_OK)
            return result;
        return dst ? kwpw_save_document_as(doc, dst) : kwpw_save_document(doc);
    });
}

#endif

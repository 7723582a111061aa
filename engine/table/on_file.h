// Operations that open a file, change it and save it.
#ifndef ENGINE_TABLE_ON_FILE_H
#define ENGINE_TABLE_ON_FILE_H

#include "engine/table/kwpw_functions.h"

// Saves to dst, or in place when that is null. Nothing is written unless `change` answers 0.
template <class Change> kwpw_result kwpw_change_file(const char *src, const char *dst, const Change &change)
{
    if (!src)
        return KWPW_BAD_ARGUMENT;
    kwpw_document *doc = nullptr;
    kwpw_result result = kwpw_open_document(src, &doc, 0);
    if (result != KWPW_OK)
        return result;
    result = change(doc);
    if (result == KWPW_OK)
        result = dst ? kwpw_save_document_as(doc, dst) : kwpw_save_document(doc);
    kwpw_close_document(doc);
    return result;
}

#endif

// What every document of the process shares: the log sink, the library record, and the switches that hold for
// documents opened afterwards.
#ifndef ENGINE_TABLE_LIBRARY_H
#define ENGINE_TABLE_LIBRARY_H

#include "engine/fitz/mupdf.h"

#include <string>

// A context for one document: log sink, system fonts and all kinds of documents. Null without memory.
fz_context *kwpw_new_context();
// One line for the log sink, where no document is there to log through.
void kwpw_log(const char *format, ...) __attribute__((format(printf, 1, 2)));

struct kwpw_defaults {
    std::string hide_keyword;
    bool hide_annots = false;
};
// Of documents opened from now on.
kwpw_defaults kwpw_get_defaults();
void kwpw_set_default_keyword(const char *keyword); // null: none
void kwpw_set_default_hide_annots(bool hide);

// How the conversion options want new packages to be made (ofd_making).
int kwpw_making();

#endif

// The elements of GB/T 33190.
//
// New elements go where the schema of GB/T 33190 wants them: strict readers refuse a part that has them in
// another order. None of these functions raises.
#ifndef ENGINE_OFD_READ_ELEMENTS_H
#define ENGINE_OFD_READ_ELEMENTS_H

#include "engine/ofd/package.h"

#include <set>

// A new element, behind those of its name; null without a parent. Takes the attributes over.
ofd_xml *ofd_add_element(fz_context *ctx, ofd_xml *parent, const char *name, ofd_xml_attr *attributes);
// The first element of that name below the parent, made when missing.
ofd_xml *ofd_ensure_element(fz_context *ctx, ofd_xml *parent, const char *name);
// The same with that text; false when it cannot be written.
bool ofd_set_child_text(fz_context *ctx, ofd_xml *parent, const char *name, const char *text);
// The first element of that name, or the first one of all: some programs call it otherwise.
ofd_xml *ofd_named_or_first(ofd_xml *parent, const char *name);
// Removes the element, and the list that it leaves empty where there is none without entries.
void ofd_remove_entry(fz_context *ctx, ofd_xml *element);

// By the schema of GB/T 33190; see kw_xml_schema. Two of them are looked for.
enum { XML_HAS_PAGE_RES = 0x100, XML_HAS_COMMON_DATA = 0x200 };
extern const kw_xml_schema ofd_schema;
// What this thread has read by it.
struct ofd_noted_values {
    int matrix = 0,
        place = 0; // how many digits the longest numbers had before their point; place: all others
    std::set<std::pair<std::string, int>> colors; // their space, "" for the usual one, with the number of
                                                  // values, or -1 less the Index
    bool substitutes = false;                     // printers or other programs may show something else of it
    bool is_one_sided = false;                    // an annotation is for one of screen and paper
};
inline thread_local ofd_noted_values ofd_noted;

#endif

// Values in the texts of elements and attributes. Reading never fails; what is missing keeps its default.
#ifndef ENGINE_OFD_READ_VALUES_H
#define ENGINE_OFD_READ_VALUES_H

#include "engine/ofd/package.h"

inline std::string ofd_text(const char *text) { return text ? text : ""; }
// The number at the text's start, after white space; *end is behind it, or the text itself when there is
// none. Independent of the locale, never infinite.
float ofd_parse_float(const char *text, const char **end);
// An attribute as a number, or the fallback when it is missing.
float ofd_float_attribute(ofd_xml *element, const char *name, float fallback);
int ofd_int_attribute(ofd_xml *element, const char *name, int fallback);
// Stands for an identifier that may be a word: the number that it is, else one that other words don't have.
int ofd_name_number(const char *name);
std::string ofd_plain_id(const char *id); // "05" names what "5" does

fz_matrix ofd_parse_ctm(const char *text);                    // missing numbers, or a null text: identity
const char *ofd_parse_point(const char *text, fz_point *out); // answers what follows the point

// Whether the text is that word, whatever its letter case and the blanks around it.
bool ofd_is_word(const char *text, const char *word);
// "true" and "false" as XML writes them.
bool ofd_is_true(const char *text);
bool ofd_is_false(const char *text);

#endif

// The values of an attribute in all of a part, found in its bytes. Where every part of a large package is
// asked, parsing them would take many times as long.
#ifndef ENGINE_OFD_READ_ATTRIBUTES_H
#define ENGINE_OFD_READ_ATTRIBUTES_H

#include "engine/fitz/xml.h"

#include <cstring>
#include <string>
#include <string_view>
#include <unordered_set>

// Those that name a resource or a template.
inline const char *const ofd_resource_attributes[] = { "ResourceID", "Substitution", "ImageMask", "Thumbnail",
    "TemplateID", "Font", "DrawParam", "Relative", "ColorSpace" };

// Calls `take(value)` for each; values in character references are given as they are written.
template <class Take> void ofd_scan_attribute(std::string_view part, std::string_view name, const Take &take)
{
    const char *const blanks = " \t\r\n";
    for (size_t at = part.find(name); at != part.npos; at = part.find(name, at)) {
        const bool begins = at > 0 && strchr(blanks, part[at - 1]);
        const size_t equals = part.find_first_not_of(blanks, at += name.size());
        if (!begins || equals == part.npos || part[equals] != '=')
            continue;
        const size_t quote = part.find_first_not_of(blanks, equals + 1);
        const size_t end = quote == part.npos ? quote : part.find(part[quote], quote + 1);
        if (end == part.npos)
            return;
        take(part.substr(quote + 1, end - quote - 1));
        at = end;
    }
}

// Adds the IDs of all resources and templates that the part names, or the element with what lies in it.
inline void ofd_add_used_ids(std::string_view part, std::unordered_set<std::string> *ids)
{
    for (const char *name : ofd_resource_attributes)
        ofd_scan_attribute(part, name, [ids](std::string_view id) { ids->emplace(id); });
}
inline void ofd_add_used_ids(ofd_xml *element, std::unordered_set<std::string> *ids)
{
    for (const char *name : ofd_resource_attributes)
        if (const char *id = fz_xml_att(element, name))
            ids->insert(id);
    for (ofd_xml *child = fz_xml_down(element); child; child = fz_xml_next(child))
        ofd_add_used_ids(child, ids);
}

#endif

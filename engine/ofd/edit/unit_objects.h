// The objects within a composite graphic unit, for editing them as those of a page.
#ifndef ENGINE_OFD_EDIT_UNIT_OBJECTS_H
#define ENGINE_OFD_EDIT_UNIT_OBJECTS_H

#include "engine/ofd/edit/objects.h"

// A page's own copy of the unit that one of its objects shows, with all places in millimetres of the page. It
// is no part of the document until one of its objects changes.
struct ofd_own_unit {
    ofd_xml *holder; // the CompositeObject
    std::string holder_part;
    ofd_xml *element;
    std::string part;    // the resource file for it
    ofd_xml *original;   // that it was made of, and that the page shows
    fz_rect seen;        // what the holder lets through
    ofd_own_unit *outer; // the holder stands in; null: on the page or on a template
    bool used = false;   // until this one stands in its place
};

// Null when no such unit can be read, or nothing of it is seen.
ofd_own_unit *ofd_new_own_unit(fz_context *ctx, ofd_page *page, ofd_xml *composite,
    const std::string &composite_part, ofd_own_unit *outer);
void ofd_drop_own_unit(ofd_own_unit *unit);

// The content of the page, or of the template, that shows the object.
const std::string &ofd_showing_part(const kwpw_object *object);
// Before the object changes: other places that show the unit keep what they have.
void ofd_use_own_unit(fz_context *ctx, const kwpw_object *object);

#endif

// What a page shows, piece by piece, for editing it in place. A block is a line of text or one other object.
// Blocks and objects hold until an object is added or deleted.
#ifndef ENGINE_OFD_EDIT_OBJECTS_H
#define ENGINE_OFD_EDIT_OBJECTS_H

#include "engine/ofd/package.h"

struct kwpw_block;
struct ofd_own_unit; // unit_objects.h

struct kwpw_object {
    ofd_page *page;
    kwpw_block *block;
    int kind, id;
    ofd_xml *element;
    std::string part;    // that holds the element: the page's content, a template's, or a resource file
    fz_rect box;         // its Boundary, in millimetres of the page
    fz_rect seen = {};   // what it fills of that: some programs give every object the whole page
    float turned = 0;    // degrees clockwise
    float size = 0;      // of its letters, in millimetres
    bool shaped = false; // its font places them: kw_changes_shape
    bool unseen = false; // they show nothing: ofd_is_unseen_text
    int opaque = -1;     // its picture; -1 until somebody asks
    int covers = -1;     // whether it may hide what lies below; likewise
    ofd_own_unit *unit = nullptr; // that it stands in
    ofd_xml *drawn = nullptr;     // the same in the unit that the page shows until this one is used
};

struct kwpw_block {
    ofd_page *page;
    fz_rect box;
    std::vector<kwpw_object *> objects;
    size_t last = 0;
    fz_rect line = {}; // of a text, as if it ran level; without signs that are much taller, as a formula may
                       // have
    bool column = false; // its letters stand below each other: nothing beside them belongs to it
    int vertical = 0;    // number of the vertical line that it is a piece of, with turned words and numbers
};

// How its text stands: quarters of a circle, clockwise. 0 for slanted text, too.
int ofd_object_turn(const kwpw_object *object);

struct ofd_page_objects {
    std::vector<kwpw_block *> blocks; // in reading order
    size_t last = 0;                  // the one that was asked for
    std::vector<ofd_own_unit *> units;
    long long state = 0;       // another one after each change, and on no other page
    fz_matrix px_to_page = {}; // at that time
};

// Read when first asked for; they belong to the page.
ofd_page_objects *ofd_page_load_objects(fz_context *ctx, ofd_page *page);
// A new object in the page's own content, or null for a kind that cannot be made.
kwpw_object *ofd_create_object(fz_context *ctx, ofd_page *page, int kind);
// The same object once more, in its block: right above `behind`, if that stands beside it, else below itself.
kwpw_object *ofd_copy_object(fz_context *ctx, kwpw_object *object, kwpw_object *behind);
int ofd_delete_object(fz_context *ctx, kwpw_object *object);
// Conceals the objects of a block in place of what was concealed. Null: nothing, and the page's objects are
// put in order anew.
void ofd_conceal(ofd_page *page, const kwpw_block *block);
// Under a point in millimetres of the page.
kwpw_object *ofd_object_at_point(fz_context *ctx, ofd_page *page, fz_point point);

// Those of the page are others than before, or look different.
void ofd_note_objects_changed(ofd_page_objects *objects);
// After an edit of its element: the page is drawn anew, and saved.
int ofd_object_changed(fz_context *ctx, kwpw_object *object);

#endif

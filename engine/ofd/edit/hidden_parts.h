// Where pictures and filled rectangles let nothing be seen of the texts and pictures that they lie on.
#ifndef ENGINE_OFD_EDIT_HIDDEN_PARTS_H
#define ENGINE_OFD_EDIT_HIDDEN_PARTS_H

#include "engine/ofd/edit/objects.h"

#include <unordered_map>

struct ofd_hidden_part {
    kwpw_object *object; // the first one of its block
    fz_rect place;
};

struct ofd_hidden_parts {
    std::vector<ofd_hidden_part> found;

    struct cover {
        kwpw_object *object;
        int order, first_row;
        bool known;
        fz_rect place;
    };
    std::unordered_map<ofd_xml *, int> order;       // in which the page's objects are drawn
    std::unordered_map<ofd_xml *, ofd_xml *> units; // by the objects that show them
    std::vector<cover> covers;
    std::vector<std::vector<size_t>> rows; // the covers that reach into each strip of the page
};

// Among the page's own objects. An object that many others hide has some of these places.
void ofd_find_hidden_parts(fz_context *ctx, ofd_page *page, ofd_hidden_parts *parts);

#endif

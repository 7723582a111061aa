// What a click on a page or on an entry of the outline does, and what happens when a document opens.
#ifndef ENGINE_RECORDS_ACTION_H
#define ENGINE_RECORDS_ACTION_H

#include "engine/fitz/mupdf.h"
#include "engine/table/kwpw_ops.h"

#include <string>
#include <vector>

struct ofd_page;

// A place in the document: a page with its fit and a rectangle in device units, or the name of a bookmark.
struct ofd_dest {
    std::string type;
    int page_id = 0;
    float left = 0, top = 0, right = 0, bottom = 0, zoom = 0;
    std::string bookmark;
};

struct ofd_action {
    int kind = KWPW_ACTION_NONE, event = KWPW_EVENT_OTHER;
    ofd_page *page = nullptr;      // that holds it; not kept
    fz_rect area = { 0, 0, 0, 0 }; // of the object, in device units
    std::vector<fz_rect> regions;  // parts of it that count; none: all of it
    ofd_dest dest;                 // Goto
    int attach_id = 0;             // GotoA
    bool new_window = true;
    std::string uri;     // URI
    int resource_id = 0; // Sound, Movie, Vector3D
    int volume = 100;
    bool repeat = false, synchronous = false;
    std::string play_operator;
    std::string location;       // of the media file, once it was fetched
    fz_buffer *media = nullptr; // its bytes
    ofd_action *next = nullptr;
};

void ofd_drop_actions(fz_context *ctx, ofd_action *first);

#endif

// What happens on a click, or when a page or the document opens: jumps, addresses, attachments and media.
#ifndef ENGINE_OFD_READ_ACTIONS_H
#define ENGINE_OFD_READ_ACTIONS_H

#include "engine/ofd/package.h"

enum ofd_action_kind {
    ACTION_NONE = 0,
    ACTION_GOTO = 1,
    ACTION_GOTOA = 2,
    ACTION_URI = 3,
    ACTION_SOUND = 4,
    ACTION_MOVIE = 5,
    ACTION_VECTOR3D = 6,
};
enum ofd_action_event { EVENT_OTHER = 0, EVENT_DO = 1, EVENT_PO = 2, EVENT_CLICK = 3 };

// A place in the document: a page with its fit and a rectangle in device units, or the name of a bookmark.
struct ofd_dest {
    std::string type;
    int page_id = 0;
    float left = 0, top = 0, right = 0, bottom = 0, zoom = 0;
    std::string bookmark;
};

struct ofd_action {
    int kind = ACTION_NONE, event = EVENT_OTHER;
    ofd_page *page = nullptr;      // that holds it; not kept
    fz_rect area = { 0, 0, 0, 0 }; // of the object, in device units
    std::vector<fz_rect> regions;  // parts of it that count; none: all of it
    ofd_dest dest;                 // Goto
    int attach_id = 0;             // GotoA
    bool new_window = true;
    std::string uri, base; // URI
    int resource_id = 0;   // Sound, Movie, Vector3D
    int volume = 100;
    bool repeat = false, synchronous = false;
    std::string play_operator;
    std::string location;       // of the media file, once it was fetched
    fz_buffer *media = nullptr; // its bytes
    ofd_action *next = nullptr;
};

struct ofd_actions_chain {
    ofd_action *first = nullptr, *last = nullptr;
};

// A new chain of the actions with that event ("CLICK" when null), or null. An action that cannot be read is
// left out. run gives the place of an object that is being run; null elsewhere.
ofd_action *ofd_parse_actions(
    fz_context *ctx, ofd_document *doc, ofd_run_context *run, ofd_xml *actions, const char *event);
ofd_dest ofd_parse_dest(const ofd_document *doc, ofd_xml *dest);
void ofd_drop_actions(fz_context *ctx, ofd_action *first);

// New chains; the caller drops them.
ofd_action *ofd_get_DO_actions(fz_context *ctx, ofd_document *doc);
ofd_action *ofd_page_PO_action(fz_context *ctx, ofd_page *page);
// The click actions of all the page's objects, found when first asked for. They belong to the page.
ofd_action *ofd_page_actions(fz_context *ctx, ofd_page *page);
void ofd_drop_page_actions(fz_context *ctx, ofd_page *page); // after its content changed, too

// Adds the click actions of an object that is being run to the page's.
void ofd_collect_click_actions(
    fz_context *ctx, ofd_document *doc, ofd_page *page, ofd_run_context *run, ofd_xml *element);

// Reads the file of a Sound, Movie or Vector3D into media and location. False when it is missing.
bool ofd_fetch_media(fz_context *ctx, ofd_document *doc, ofd_action *action);
// Writes a model into the folder, unpacked when it is a zip file; name gets the name of the file or folder
// made there. False when nothing was written.
bool ofd_unzip_vector3d(
    fz_context *ctx, ofd_document *doc, ofd_action *action, const char *folder, char *name, size_t size);

#endif

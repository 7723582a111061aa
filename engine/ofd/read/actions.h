// What happens on a click, or when a page or the document opens: jumps, addresses, attachments and media.
#ifndef ENGINE_OFD_READ_ACTIONS_H
#define ENGINE_OFD_READ_ACTIONS_H

#include "engine/ofd/package.h"
#include "engine/records/action.h"

struct ofd_actions_chain {
    ofd_action *first = nullptr, *last = nullptr;
};

// A new chain of the actions with that event ("CLICK" when null), or null. An action that cannot be read is
// left out. run gives the place of an object that is being run; null elsewhere.
ofd_action *ofd_parse_actions(
    fz_context *ctx, ofd_document *doc, ofd_run_context *run, ofd_xml *actions, const char *event);
ofd_dest ofd_parse_dest(const ofd_document *doc, ofd_xml *dest);

// New chains; the caller drops them.
ofd_action *ofd_get_DO_actions(fz_context *ctx, ofd_document *doc);
ofd_action *ofd_page_PO_action(fz_context *ctx, ofd_page *page);
ofd_action *ofd_page_actions(fz_context *ctx, ofd_page *page); // clicks on the page's objects and annotations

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

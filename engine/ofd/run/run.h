// Runs page content: templates, layers, blocks and objects.
#ifndef ENGINE_OFD_RUN_RUN_H
#define ENGINE_OFD_RUN_RUN_H

#include "engine/ofd/run/context.h"

enum ofd_page_part {
    PART_LAYERS = 1,    // the page's own content
    PART_TEMPLATES = 2, // template pages
};

// Draws the content of a page or template page (its root element) into the current state: first all that
// lies in the background, then the body, then the foreground.
void ofd_run_content(
    fz_context *ctx, ofd_document *doc, ofd_page *page, ofd_run_context *run, ofd_xml *root, int parts);

// Draws one element with what it holds. A broken object is left out; only what has not arrived yet raises.
void ofd_parse_element(
    fz_context *ctx, ofd_document *doc, ofd_page *page, ofd_run_context *run, ofd_xml *element);
void ofd_parse_children(
    fz_context *ctx, ofd_document *doc, ofd_page *page, ofd_run_context *run, ofd_xml *parent);

#endif

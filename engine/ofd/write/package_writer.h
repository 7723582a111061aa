// Writes a new package page by page. Contents, pictures and fonts go to the file as soon as they are
// complete, so memory does not grow with the number of pages.
//
//     ofd_package_writer *writer = ofd_new_package_writer(ctx, out, embed_installed);
//     fz_device *device = ofd_begin_page(ctx, writer, width, height, id, false);   // millimetres
//     ... run a page into it ...
//     ofd_end_page(ctx, writer, 1);
//     ofd_close_package_writer(ctx, writer);
//     ofd_drop_package_writer(ctx, writer);
#ifndef ENGINE_OFD_WRITE_PACKAGE_WRITER_H
#define ENGINE_OFD_WRITE_PACKAGE_WRITER_H

#include "engine/ofd/read/actions.h"
#include "engine/records/covered_text.h"

struct ofd_package_writer;
struct ofd_resource_writer;
struct ofd_written_font;
struct ofd_tagged_object;

// The output stays the caller's. With `embed_installed` fonts that the source lacks, and took from this
// machine, come along; without, the reader's own are used. Raises.
ofd_package_writer *ofd_new_package_writer(fz_context *ctx, fz_output *out, bool embed_installed);
void ofd_drop_package_writer(fz_context *ctx, ofd_package_writer *writer);
// PDF documents lose the stored form of one kind of picture, which is packed with loss.
void ofd_expect_lossy_pictures(ofd_package_writer *writer, bool expected);

// A page may be known by its ID before it is written, for links that lead to it.
int ofd_take_page_id(ofd_package_writer *writer);
// The device belongs to the writer. A page that blends with what lies below is drawn along `with_backdrop`.
fz_device *ofd_begin_page(
    fz_context *ctx, ofd_package_writer *writer, float width, float height, int id, bool with_backdrop);
// Whether the page has to begin again, with a backdrop.
bool ofd_page_wants_backdrop(const ofd_package_writer *writer);
// Adds an area of the page that carries out the action on a click; its destination is a page's ID.
void ofd_add_page_action(fz_context *ctx, ofd_package_writer *writer, const ofd_action &action);
// Answers how many objects could not be written. Raises when memory or room ran out; the error names the page
// by the number that users know.
int ofd_end_page(fz_context *ctx, ofd_package_writer *writer, int number);

// What an annotation says of itself. Texts may be null.
struct ofd_written_annot {
    int kind;    // as in read/annots.h
    fz_rect box; // millimetres of the page
    const char *creator, *remark;
    int64_t changed; // seconds since 1970
    bool print;
    bool multiply;                   // lets the page shine through, else it covers that
    const char *seal_id, *seal_name; // the place is kept for that seal; null: for none
};
// The device is run as that of the page, after its content, and ended before the page is.
fz_device *ofd_begin_annot(fz_context *ctx, ofd_package_writer *writer, const ofd_written_annot &annot);
void ofd_end_annot(fz_context *ctx, ofd_package_writer *writer);

// What was written of the objects that custom tags refer to (write/resource_writer.h), since somebody emptied
// the list.
std::vector<ofd_tagged_object> &ofd_tagged_objects(ofd_package_writer *writer);

// As the package will list them (write/resource_writer.h).
std::vector<ofd_written_font *> &ofd_written_fonts(ofd_package_writer *writer);

// What masks covered on the written pages: nothing else in the package may repeat it.
kw_covered_text &ofd_covered_text(ofd_package_writer *writer);

int ofd_count_written_pages(const ofd_package_writer *writer);
// Takes the pages behind the first `count` out of the document again.
void ofd_leave_out_pages(fz_context *ctx, ofd_package_writer *writer, int count);

// All else of the package, to be filled in by the functions for open documents: its information, attachments
// and outline. It has no pages.
ofd_document *ofd_written_document(ofd_package_writer *writer);

void ofd_close_package_writer(fz_context *ctx, ofd_package_writer *writer);

#endif

// Writes zip files: new entries deflated, entries of another zip file copied with their compressed bytes.
#ifndef ENGINE_FITZ_ZIP_WRITER_H
#define ENGINE_FITZ_ZIP_WRITER_H

#include "engine/fitz/errors.h"
#include "engine/fitz/zip_reader.h"

struct ofd_zip_writer;

ofd_zip_writer *ofd_new_zip_writer(
    fz_context *ctx, fz_output *out); // keeps using the output, does not own it
// For files that are written once and read often: packs the entries from here on tighter.
void ofd_pack_zip_tighter(ofd_zip_writer *zip);
// Gives the next entry's local header a fixed time by which a sorted package is known.
void ofd_stamp_next_zip_entry(ofd_zip_writer *zip);
// A leading "/" of a name is dropped.
void ofd_write_zip_entry(fz_context *ctx, ofd_zip_writer *zip, const char *name, fz_buffer *bytes);
// Under the name and date it had. Parts of a folder are deflated.
void ofd_copy_zip_entry_raw(
    fz_context *ctx, ofd_zip_writer *zip, fz_archive *source, const ofd_zip_entry *entry);
void ofd_close_zip_writer(fz_context *ctx, ofd_zip_writer *zip, const char *comment); // null: "KWPW"
void ofd_drop_zip_writer(fz_context *ctx, ofd_zip_writer *zip);

// A zip file in memory, of what `add(writer)` puts into it. It may raise.
template <class Add> fz_buffer *kw_new_zip(fz_context *ctx, const Add &add)
{
    return kw_with(ctx, fz_new_buffer(ctx, 1 << 12), fz_drop_buffer, [&](fz_buffer *bytes) {
        kw_with(ctx, fz_new_output_with_buffer(ctx, bytes), fz_drop_output, [&](fz_output *out) {
            kw_with(ctx, ofd_new_zip_writer(ctx, out), ofd_drop_zip_writer, [&](ofd_zip_writer *zip) {
                add(zip);
                ofd_close_zip_writer(ctx, zip, nullptr);
            });
            fz_close_output(ctx, out);
        });
        return fz_keep_buffer(ctx, bytes);
    });
}
fz_buffer *ofd_zip_directory_to_buffer(fz_context *ctx, const char *folder);
// Answers the size of all files. Raises, and writes nothing, when a name leads out of the folder.
size_t ofd_unzip_to_folder(fz_context *ctx, fz_buffer *zip, const char *folder);

#endif

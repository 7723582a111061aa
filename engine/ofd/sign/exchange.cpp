/*
 * Carries the three files of a signature from one document to another, as records with lengths or
 * as a zip file. Both exports begin in collect, which reads the files of one signature; both
 * imports end in add, which commits them only when all three are filled. The files stand in the
 * order of `names`, so an index means the same file everywhere. The imports take them in any order
 * and refuse names they do not know.
 */
#include "engine/ofd/sign/exchange.h"

#include "engine/fitz/errors.h"
#include "engine/fitz/zip_writer.h"
#include "engine/ofd/sign/signature_entry.h"

// The names under which the files travel, in their order.
static const char *const names[] = { "Signature.xml", "Seal.esl", "SignedValue.dat" };

// bytes[i] belongs to names[i]; an empty string means that the file has not come.
struct Files {
    std::string bytes[3];
};

static int collect(fz_context *ctx, ofd_document *doc, const ofd_signature *signature, Files *files)
{
    ofd_signature_files found;
    if (const int code = ofd_read_signature_files(ctx, doc, signature->path, &found))
        return code;
    *files = { { ofd_read_part(ctx, doc, signature->path), found.seal, found.signed_value } };
    // The files are filled before this test, so callers must go by the code and not by the
    // contents. A signature without seal or value is refused here already, as add would refuse it
    // on the other side.
    return signature->plain || found.seal.empty() || found.signed_value.empty() ? int(OFD_ERROR_GENERIC) : 0;
}

// The document is not touched until all three files are there, so a partial import changes
// nothing.
static int add(fz_context *ctx, ofd_document *doc, const Files &files)
{
    if (files.bytes[0].empty() || files.bytes[1].empty() || files.bytes[2].empty())
        return OFD_ERROR_ARGUMENT;
    ofd_signature_entry entry(ctx, doc, false);
    return entry.state() ? entry.state() : entry.commit(files.bytes[0], files.bytes[1], files.bytes[2]);
}

// Null for an unknown name, which both imports take as a failure. Letter case counts.
static std::string *fileNamed(Files *files, const std::string &name)
{
    for (int i = 0; i < 3; ++i)
        if (name == names[i])
            return &files->bytes[i];
    return nullptr;
}

// ---- records ----

static void addRecord(std::string *block, const std::string &bytes)
{
    // The lowest byte comes first: 300 bytes give 2C 01 00 00.
    for (int shift = 0; shift < 32; shift += 8)
        *block += char(bytes.size() >> shift);
    *block += bytes;
}

// Cuts one record off the front of the block. When it answers false, the block has not moved.
static bool takeRecord(der_bytes *block, std::string *bytes)
{
    if (block->size < 4)
        return false;
    const unsigned char *at = block->data;
    // The top byte is widened first, as an int shifted by 24 could reach the sign bit. 2C 01 00 00
    // reads as 44 + 1 * 256 = 300.
    const size_t length = at[0] | at[1] << 8 | at[2] << 16 | size_t(at[3]) << 24;
    // The subtraction cannot wrap, since the size is at least 4 here, whereas 4 + length could
    // where size_t has 32 bits.
    if (length > block->size - 4)
        return false;
    *bytes = der_bytes{ at + 4, length }.text();
    *block = { at + 4 + length, block->size - 4 - length };
    return true;
}

int ofd_export_signature_files(
    fz_context *ctx, ofd_document *doc, const ofd_signature *signature, std::string *block)
{
    Files files;
    const int code = collect(ctx, doc, signature, &files);
    // Appends to what the block already holds; after an error nothing is added.
    for (int i = 0; !code && i < 3; ++i) {
        addRecord(block, names[i]);
        addRecord(block, files.bytes[i]);
    }
    return code;
}

int ofd_import_signature_files(fz_context *ctx, ofd_document *doc, der_bytes block)
{
    Files files;
    // The records must use up the block exactly, as stray bytes at the end fail as a broken
    // record. A name that comes twice keeps the later data, and an empty block is refused by add.
    while (block.size) {
        std::string name;
        std::string *file = takeRecord(&block, &name) ? fileNamed(&files, name) : nullptr;
        if (!file || !takeRecord(&block, file))
            return OFD_ERROR_ARGUMENT;
    }
    return add(ctx, doc, files);
}

// ---- zip files ----

static void writeZip(fz_context *ctx, const Files *files, fz_output *out)
{
    kw_with(ctx, ofd_new_zip_writer(ctx, out), ofd_drop_zip_writer, [=](ofd_zip_writer *writer) {
        for (int i = 0; i < 3; ++i)
            kw_with(ctx, ofd_new_bytes(ctx, files->bytes[i]), fz_drop_buffer,
                [=](fz_buffer *bytes) { ofd_write_zip_entry(ctx, writer, names[i], bytes); });
        ofd_close_zip_writer(ctx, writer, nullptr);
    });
    fz_close_output(ctx, out);
}

int ofd_export_signature_zip(
    fz_context *ctx, ofd_document *doc, const ofd_signature *signature, std::string *zip)
{
    return kw_with_new<Files>(ctx, [=](Files *files) {
        const int code = collect(ctx, doc, signature, files);
        if (!code)
            kw_with(ctx, fz_new_buffer(ctx, 0), fz_drop_buffer, [=](fz_buffer *bytes) {
                kw_with(ctx, fz_new_output_with_buffer(ctx, bytes), fz_drop_output,
                    [=](fz_output *out) { writeZip(ctx, files, out); });
                // Read only when the output is closed and dropped; before that the buffer could
                // lack the end of the zip.
                zip->assign(reinterpret_cast<char *>(bytes->data), bytes->len);
            });
        return code;
    });
}

// False when there is anything else.
static bool readZip(fz_context *ctx, fz_archive *archive, Files *files)
{
    for (int i = 0; i < fz_count_archive_entries(ctx, archive); ++i) {
        const ofd_zip_entry *entry = ofd_archive_entry_at(archive, i);
        // The whole name must match, so "folder/Seal.esl" makes the zip unfit.
        std::string *file = entry ? fileNamed(files, entry->name) : nullptr;
        if (!file)
            return false;
        *file = ofd_take_content(ctx, fz_read_archive_entry(ctx, archive, entry->name.c_str()));
    }
    return true;
}

int ofd_import_signature_zip(fz_context *ctx, ofd_document *doc, der_bytes zip)
{
    return kw_with_new<Files>(ctx, [=](Files *files) {
        const bool known = kw_with(
            ctx, fz_open_memory(ctx, zip.data, zip.size), fz_drop_stream, [=](fz_stream *stream) {
                return kw_with(ctx, ofd_open_zip_archive_with_stream(ctx, stream), fz_drop_archive,
                    [=](fz_archive *archive) { return readZip(ctx, archive, files); });
            });
        // The archive and its stream are gone by now; add works from the copied strings.
        return known ? add(ctx, doc, *files) : int(OFD_ERROR_ARGUMENT);
    });
}

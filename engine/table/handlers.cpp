/*
 * Tells the kind of a document from the first bytes of its stream and from its name, and hands it
 * to the opener for that kind. kw_open_document turns a path into a stream and calls
 * kw_open_stream, which reads the head, rewinds and lets kindOf walk the table `kinds` in order.
 * Packages then go to the OFD functions, pictures to kw_open_picture and the rest to MuPDF. Only a
 * package can open while its stream is still growing.
 */
#include "engine/table/handlers.h"

#include "engine/fitz/errors.h"
#include "engine/fitz/picture_pages.h"
#include "engine/fitz/steady_file.h"
#include "engine/ofd/read/open.h"

#include <cstring>
#include <strings.h>

namespace {

const size_t headLength = 1024;

// The length is passed in because some signs hold zero bytes: strlen would count "II*\0" as 3.
bool begins(const unsigned char *head, size_t length, const char *sign, size_t signLength)
{
    return length >= signLength && memcmp(head, sign, signLength) == 0;
}

// Other bytes may stand before the sign of a PDF or zip file.
bool contains(const unsigned char *head, size_t length, const char *sign)
{
    return memmem(head, length, sign, strlen(sign)) != nullptr;
}

// A package may begin with an attached PDF file.
bool isPdf(const unsigned char *head, size_t length)
{
    return contains(head, length, "%PDF-") && !begins(head, length, "PK\x03\x04", 4);
}
// The zip entry `mimetype` comes first and is stored uncompressed, so its name and its content
// touch.
bool isEpub(const unsigned char *head, size_t length)
{
    return contains(head, length, "mimetypeapplication/epub+zip");
}
bool isZip(const unsigned char *head, size_t length) { return contains(head, length, "PK\x03\x04"); }

bool isImage(const unsigned char *head, size_t length)
{
    static const struct {
        const char *sign;
        size_t length;
    } signs[] = { { "\x89PNG\r\n\x1a\n", 8 }, { "\xff\xd8\xff", 3 }, { "GIF8", 4 }, { "BM", 2 },
        { "II*\0", 4 }, { "MM\0*", 4 }, { "\0\0\0\x0cjP  ", 8 }, { "\xff\x4f\xff\x51", 4 },
        { "\x97JB2\r\n\x1a\n", 8 }, { "II\xbc\x01", 4 } };
    for (const auto &sign : signs) {
        if (begins(head, length, sign.sign, sign.length))
            return true;
    }
    return false;
}

// The first kind whose content fits opens the file. A kind without `recognise` is known by its name alone;
// such a kind stands before the zip files, because most of these are zip files themselves.
const struct kind {
    kwpw_document_type type;
    const char *magic; // for MuPDF; null: the OFD functions open it
    const char *suffixes;
    bool (*recognise)(const unsigned char *head, size_t length);
} kinds[] = {
    { KWPW_TYPE_PDF, "pdf", " pdf ", isPdf },
    { KWPW_TYPE_IMAGE, "png", " png jpg jpeg jpe bmp gif tif tiff jp2 jpx jb2 jbig2 pnm pbm pgm ppm pam psd ",
        isImage },
    { KWPW_TYPE_OTHER, "epub", " epub ", isEpub },
    { KWPW_TYPE_OTHER, "xps", " xps oxps ", nullptr },
    { KWPW_TYPE_OTHER, "cbz", " cbz cbt ", nullptr },
    { KWPW_TYPE_OTHER, "svg", " svg ", nullptr },
    { KWPW_TYPE_OTHER, "fb2", " fb2 ", nullptr },
    { KWPW_TYPE_OTHER, "mobi", " mobi prc ", nullptr },
    { KWPW_TYPE_OTHER, "html", " html htm xhtml ", nullptr },
    { KWPW_TYPE_OFD, nullptr, " ofd ofdt ", isZip },
};

// Compares what follows the last point, ignoring case; a name without a point counts as a suffix
// itself, so "pdf" works like "a.pdf". A null name or one that ends in a point fits nothing. A
// space is refused, since "png jpg" would match across two entries of the list.
bool hasSuffix(const kind &kind, const char *name)
{
    const char *point = name ? strrchr(name, '.') : nullptr;
    const char *suffix = point ? point + 1 : name;
    const size_t length = suffix ? strlen(suffix) : 0;
    if (!length || strchr(suffix, ' '))
        return false;
    // Each entry has a space on both sides, and the one behind it must follow at once: "jp" equals
    // the start of "jpg", but then comes 'g', so it fails. The last space has nothing behind it
    // and ends the loop.
    for (const char *at = kind.suffixes; (at = strchr(at, ' ')) && at[1]; ++at) {
        if (strncasecmp(at + 1, suffix, length) == 0 && at[1 + length] == ' ')
            return true;
    }
    return false;
}

const kind *kindOf(const unsigned char *head, size_t length, const char *name)
{
    for (const kind &kind : kinds) {
        if (kind.recognise ? kind.recognise(head, length) : hasSuffix(kind, name))
            return &kind;
    }
    // Without a sign the name decides: MuPDF knows rarer pictures, and repairs a PDF file that lost its head.
    for (const kind &kind : kinds) {
        // The OFD entry has no magic and is passed over: a file called "a.ofd" without a zip sign
        // in its head gets null.
        if (kind.magic && hasSuffix(kind, name))
            return &kind;
    }
    return nullptr;
}

} // namespace

fz_document *kw_open_stream(
    fz_context *ctx, fz_stream *stream, const char *name, bool progressive, kwpw_document_type *type)
{
    unsigned char head[headLength];
    const size_t length = fz_read(ctx, stream, head, sizeof head);
    // The opener has to find the stream at its start again.
    fz_seek(ctx, stream, 0, SEEK_SET);
    const kind *kind = kindOf(head, length, name);
    // A full head that fits nothing will not fit later either, so only a shorter one is worth
    // another try.
    if (!kind && progressive && length < sizeof head)
        ofd_throw(ctx, OFD_ERROR_TRY_LATER, "too little has arrived to know the kind of document");
    // Stands apart from the test for a kind, because an empty "a.pdf" has found one by its name.
    if (!length && !progressive)
        ofd_throw(ctx, OFD_ERROR_GENERIC, "the file is empty");
    if (!kind)
        ofd_throw(ctx, OFD_ERROR_GENERIC, "cannot find document handler for file");
    if (!kind->magic) {
        *type = kind->type;
        return &ofd_open_document_with_stream(ctx, stream, progressive)->super;
    }
    if (progressive)
        ofd_throw(ctx, OFD_ERROR_TRY_LATER, "this kind of document opens when it is complete");
    *type = kind->type;
    return kind->type == KWPW_TYPE_IMAGE ? kw_open_picture(ctx, stream)
                                         : fz_open_document_with_stream(ctx, kind->magic, stream);
}

fz_document *kw_open_document(fz_context *ctx, const char *path, kwpw_document_type *type)
{
    if (strstr(path, "/OFD.xml")) { // an unpacked package
        *type = KWPW_TYPE_OFD;
        return &ofd_open_document(ctx, path)->super;
    }
    fz_document *doc = nullptr;
    fz_stream *stream = kw_open_steady_file(ctx, path);
    // `doc` is set inside fz_try, which may be left by a jump; without this its value could be
    // lost.
    fz_var(doc);
    fz_try(ctx) doc = kw_open_stream(ctx, stream, path, false, type);
    fz_always(ctx) fz_drop_stream(ctx, stream);
    fz_catch(ctx) fz_rethrow(ctx);
    // The stream did not carry the path, so the package is told here. The cast goes back from
    // `super` to the package around it.
    if (*type == KWPW_TYPE_OFD)
        reinterpret_cast<ofd_document *>(doc)->file_name = path;
    return doc;
}

/*
 * Opens OFD packages from a zip file, an unpacked folder, a stream or a buffer, and makes new
 * ones. Each way ends in openArchive, which wraps an archive in an ofd_document and reads it with
 * ofd_load_package; a progressive document stays unread until ofd_url_load_document finds its root
 * part. A new document is first written as a zip in memory and then opened like the others. The
 * callbacks set in newDocument let MuPDF use the result as one of its own documents.
 */
#include "engine/ofd/read/open.h"

#include "engine/fitz/errors.h"
#include "engine/fitz/identifiers.h"
#include "engine/fitz/util.h"
#include "engine/fitz/zip_reader.h"
#include "engine/ofd/protect/encryption.h"
#include "engine/ofd/read/bodies.h"
#include "engine/ofd/read/docinfo.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/geometry.h"
#include "engine/ofd/read/outline.h"
#include "engine/ofd/read/page.h"
#include "engine/ofd/read/paths.h"

#include <cstring>
#include <ctime>
#include <new>
#include <strings.h>

// MuPDF calls this for the last reference. The archive goes after the entries and parts read from
// it. MuPDF frees the block of memory itself, so only the destructor is called here, to match the
// placement new in newDocument.
static void dropDocument(fz_context *ctx, fz_document *super)
{
    ofd_document *doc = reinterpret_cast<ofd_document *>(super);
    ofd_history_drop(ctx, doc);
    ofd_drop_stored_letters(ctx, doc);
    ofd_drop_bodies(ctx, doc);
    ofd_drop_encryption(ctx, doc);
    ofd_drop_entry_list(ctx, doc);
    ofd_drop_known_parts(ctx, doc);
    fz_drop_font(ctx, doc->typed_face.font);
    fz_drop_archive(ctx, doc->archive);
    doc->~ofd_document();
}

static int countPages(fz_context *ctx, fz_document *super, int)
{
    return ofd_count_pages(ctx, reinterpret_cast<ofd_document *>(super));
}

// The number starts at 0 but the message counts from 1, so a failed request for number 4 says "no
// page 5".
static fz_page *loadPage(fz_context *ctx, fz_document *super, int, int number)
{
    ofd_page *page = ofd_load_page(ctx, reinterpret_cast<ofd_document *>(super), number);
    if (!page)
        ofd_throw(ctx, OFD_ERROR_ARGUMENT, "no page %d", number + 1);
    return &page->super;
}

static int lookupMetadata(fz_context *ctx, fz_document *super, const char *key, char *out, int size)
{
    return ofd_lookup_metadata(ctx, reinterpret_cast<ofd_document *>(super), key, out, size);
}

// MuPDF allocates the block and fills in super, but the C++ members need their constructor. It
// runs over the whole object, super included, so super is copied out before and put back after.
// The callbacks have to be set after that, or they would be lost.
static ofd_document *newDocument(fz_context *ctx)
{
    ofd_document *doc = fz_new_derived_document(ctx, ofd_document);
    const fz_document super = doc->super;
    new (doc) ofd_document();
    doc->super = super;
    doc->super.drop_document = dropDocument;
    doc->super.count_pages = countPages;
    doc->super.load_page = loadPage;
    doc->super.load_outline = ofd_load_outline_copy;
    doc->super.lookup_metadata = lookupMetadata;
    doc->dpi = 72;
    doc->type = 1;
    doc->max_unit_id = 1;
    doc->default_colorspace = -1;
    return doc;
}

// The drop callback serves as the mark of the type: newDocument sets it, and a document whose
// callback was replaced would no longer be recognised.
ofd_document *ofd_document_from_fz_document(fz_document *doc)
{
    return doc && doc->drop_document == dropDocument ? reinterpret_cast<ofd_document *>(doc) : nullptr;
}

int ofd_count_pages(fz_context *, ofd_document *doc) { return doc ? int(doc->pages.size()) : 0; }

// "info:Title" asks the document information for "Title". The answer for such a key counts the
// closing zero, so the value "Plan" gives 5, and it is the full length even when size cuts the
// text short. An unknown key gives -1.
int ofd_lookup_metadata(fz_context *ctx, ofd_document *doc, const char *key, char *out, int size)
{
    std::string value;
    if (!strncmp(key, "info:", 5))
        return ofd_get_doc_info(ctx, doc, key + 5, &value)
            ? int(fz_strlcpy(out, value.c_str(), size_t(size))) + 1
            : -1;
    return !strcasecmp(key, "format") ? int(fz_strlcpy(out, "ofd", size_t(size))) : -1;
}

// Every reader asks for "/OFD.xml". A package that writes the name in other letters gets it so.
static void renameRoot(fz_context *ctx, ofd_document *doc)
{
    const std::string actual = ofd_find_part(ctx, doc, "/OFD.xml");
    if (actual == "/OFD.xml")
        return;
    // The new name is added before the old one is deleted, and the old one goes only if adding
    // worked, so a failure does not lose the content.
    ofd_entry *entry = ofd_add_signed_xml(
        ctx, doc, "/OFD.xml", ofd_read_entry_buffer(ctx, doc, actual.c_str()), nullptr);
    if (entry)
        ofd_delete_entry(ctx, doc, actual.c_str());
    ofd_drop_entry(ctx, entry);
}

void ofd_load_package(fz_context *ctx, ofd_document *doc)
{
    renameRoot(ctx, doc);
    const bool encrypted = ofd_has_part(ctx, doc, "/Encryptions.xml");
    ofd_entry *root = ofd_read_entry_push(ctx, doc, nullptr, "/OFD.xml");
    const bool readable = root && root->xml;
    // Encryptions.xml marks the package as encrypted. If its root can still be read, only the
    // pages count as protected and parsing goes on; if not, nothing is parsed and that is no
    // error. An unreadable root raises only when the package is not encrypted.
    doc->encryption_state = !encrypted ? KWPW_UNPROTECTED : readable ? KWPW_PAGES_PROTECTED : KWPW_PROTECTED;
    fz_try(ctx)
    {
        if (readable) {
            ofd_parse_ofd_xml(ctx, doc, root->xml);
            ofd_parse(ctx, doc);
        } else if (!encrypted) {
            ofd_throw(ctx, OFD_ERROR_GENERIC, "OFD.xml missed!");
        }
    }
    fz_always(ctx) ofd_drop_entry(ctx, root);
    fz_catch(ctx) fz_rethrow(ctx);
}

void ofd_take_arrived(fz_context *ctx, ofd_document *doc)
{
    if (doc->progressive)
        try_ensure_zip_entries(ctx, doc->archive);
}

void ofd_url_load_document(fz_context *ctx, ofd_document *doc)
{
    ofd_take_arrived(ctx, doc);
    if (!doc->pages.empty())
        return; // the list of pages is complete; each page is read when it is loaded
    // Raised before anything is parsed, so the call can be repeated when more of the package is
    // there.
    if (!ofd_has_part(ctx, doc, "/OFD.xml"))
        ofd_throw(ctx, OFD_ERROR_TRY_LATER, "OFD.xml no ready");
    ofd_load_package(ctx, doc);
}

// Takes the archive over, also on failure.
static ofd_document *openArchive(fz_context *ctx, fz_archive *archive, bool progressive)
{
    ofd_document *doc = nullptr;
    fz_var(doc);
    fz_try(ctx)
    {
        doc = newDocument(ctx);
        // The document takes a reference of its own, since the one passed in is dropped below
        // whether opening worked or not.
        doc->archive = fz_keep_archive(ctx, archive);
        doc->progressive = progressive;
        if (!progressive)
            ofd_load_package(ctx, doc);
    }
    fz_always(ctx) fz_drop_archive(ctx, archive);
    fz_catch(ctx)
    {
        if (doc)
            fz_drop_document(ctx, &doc->super);
        fz_rethrow(ctx);
    }
    return doc;
}

ofd_document *ofd_open_document_from_folder(fz_context *ctx, const char *folder)
{
    return openArchive(ctx, ofd_open_folder_archive(ctx, folder), false);
}

ofd_document *ofd_open_document_with_stream(fz_context *ctx, fz_stream *stream, int progressive)
{
    fz_archive *archive = progressive ? ofd_open_progressive_zip(ctx, stream)
                                      : ofd_open_torn_zip(ctx, stream);
    return openArchive(ctx, archive, progressive);
}

ofd_document *ofd_open_document_with_buffer(fz_context *ctx, fz_buffer *package)
{
    fz_stream *stream = fz_open_buffer(ctx, package);
    ofd_document *doc = nullptr;
    fz_var(doc);
    fz_try(ctx) doc = ofd_open_document_with_stream(ctx, stream, 0);
    // This drops only the reference made here; the archive needs its own to read parts later.
    fz_always(ctx) fz_drop_stream(ctx, stream);
    fz_catch(ctx) fz_rethrow(ctx);
    return doc;
}

// The first match counts, and its case must fit: "/tmp/a/OFD.xml" gives 6, the length of "/tmp/a".
// The backslash form is tried only when there is no match with a slash.
size_t ofd_unpacked_folder_length(const char *file)
{
    const char *name = strstr(file, "/OFD.xml");
    if (!name)
        name = strstr(file, "\\OFD.xml");
    return name ? size_t(name - file) : 0;
}

ofd_document *ofd_open_document(fz_context *ctx, const char *file)
{
    ofd_document *doc = nullptr;
    fz_var(doc);
    const size_t length = ofd_unpacked_folder_length(file);
    if (length) {
        char *folder = fz_strdup(ctx, file);
        folder[length] = 0;
        fz_try(ctx) doc = ofd_open_document_from_folder(ctx, folder);
        fz_always(ctx) fz_free(ctx, folder);
        fz_catch(ctx) fz_rethrow(ctx);
        return doc;
    }
    doc = openArchive(ctx, ofd_open_zip_archive(ctx, file), false);
    doc->file_name = file;
    return doc;
}

// ---- a new package ----

static std::string xmlPart(const std::string &root, const std::string &attributes, const std::string &content)
{
    return "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n<ofd:" + root + " xmlns:ofd=\"" OFD_NAMESPACE "\""
        + attributes + ">" + content + "</ofd:" + root + ">\n";
}

// The text goes in unescaped so that elements can be nested; plain text passed here must not hold
// markup characters.
static std::string element(const char *name, const std::string &text)
{
    return std::string("<ofd:") + name + ">" + text + "</ofd:" + name + ">\n";
}

static fz_buffer *newPart(fz_context *ctx, int part, fz_rect mm)
{
    const std::string box = ofd_box_text({ mm.x0, mm.y0, mm.x1 - mm.x0, mm.y1 - mm.y0 });
    const std::string date = ofd_format_date(time(nullptr));
    switch (part) {
    case 0:
        return ofd_new_bytes(ctx,
            xmlPart("OFD", " DocType=\"OFD\" Version=\"1.0\"",
                element("DocBody",
                    element("DocInfo",
                        element("DocID", ofd_new_random_id(false)) + element("Author", "Administrator")
                            + element("CreationDate", date) + element("ModDate", date)
                            + element("Creator", "QuorelReader Creator")
                            + element("CreatorVersion", ofd_engine_version))
                        + element("DocRoot", "Doc_0/Document.xml"))));
    case 1:
        // The page has ID 1 and its layer ID 2, hence MaxUnitID 2. An object added to these parts
        // needs a higher ID and a higher maximum.
        return ofd_new_bytes(ctx,
            xmlPart("Document", "",
                element("CommonData",
                    element("MaxUnitID", "2") + element("PageArea", element("PhysicalBox", box))
                        + element("PublicRes", "PublicRes.xml"))
                    + "<ofd:Pages><ofd:Page ID=\"1\" BaseLoc=\"Pages/Page_0/Content.xml\">"
                      "</ofd:Page></ofd:Pages>"));
    case 2:
        return ofd_new_bytes(ctx, xmlPart("Res", " BaseLoc=\"Res\"", ""));
    default:
        return ofd_new_bytes(ctx,
            xmlPart("Page", "",
                element("Area", element("PhysicalBox", box))
                    + "<ofd:Content><ofd:Layer ID=\"2\"></ofd:Layer></ofd:Content>"));
    }
}

// The new parts as a zip file in memory: from there on the document is like any other.
static fz_buffer *newPackage(fz_context *ctx, fz_rect mm)
{
    // The order must match the cases of newPart, which gets the index.
    static const char *const names[] = { "OFD.xml", "Doc_0/Document.xml", "Doc_0/PublicRes.xml",
        "Doc_0/Pages/Page_0/Content.xml" };
    fz_buffer *package = fz_new_buffer(ctx, 4096), *part = nullptr;
    fz_output *out = nullptr;
    fz_zip_writer *zip = nullptr;
    fz_var(part);
    fz_var(out);
    fz_var(zip);
    fz_try(ctx)
    {
        out = fz_new_output_with_buffer(ctx, package);
        zip = fz_new_zip_writer_with_output(ctx, out);
        for (int i = 0; i < 4; ++i) {
            part = newPart(ctx, i, mm);
            if (!part)
                ofd_throw(ctx, OFD_ERROR_RESOURCE, "no memory for a new document");
            fz_write_zip_entry(ctx, zip, names[i], part, 1);
            fz_drop_buffer(ctx, part);
            // Without this the block below would drop the same part twice if a later step raises.
            part = nullptr;
        }
        fz_close_zip_writer(ctx, zip);
    }
    fz_always(ctx)
    {
        fz_drop_buffer(ctx, part);
        // The writer owns the output, so out is not dropped separately.
        fz_drop_zip_writer(ctx, zip);
    }
    fz_catch(ctx)
    {
        fz_drop_buffer(ctx, package);
        fz_rethrow(ctx);
    }
    return package;
}

ofd_document *ofd_new_document(fz_context *ctx, const fz_rect *page)
{
    fz_rect mm = fz_make_rect(0, 0, 210, 297);
    if (page && fz_abs(page->x1 - page->x0) >= 1e-4f && fz_abs(page->y1 - page->y0) >= 1e-4f) {
        // Points to millimetres: 612 x 792 becomes 215.9 x 279.4. If either side is shorter than
        // 0.0001 points, A4 stays.
        const float scale = 25.4f / 72;
        mm = fz_make_rect(page->x0 * scale, page->y0 * scale, page->x1 * scale, page->y1 * scale);
    }
    return kw_with(ctx, newPackage(ctx, mm), fz_drop_buffer, [=](fz_buffer *package) {
        ofd_document *const doc = ofd_open_document_with_buffer(ctx, package);
        if (doc->pages.empty()) { // it opens with what could be read
            // ofd_throw does not return, so the document has to be released first.
            fz_drop_document(ctx, &doc->super);
            ofd_throw(ctx, OFD_ERROR_RESOURCE, "there is no memory for a new document");
        }
        return doc;
    });
}

/*
 * Turns resource IDs into XML elements, and those into colour spaces and images that the document
 * keeps. A lookup by ID first asks a hash map of built objects, then searches the page's files,
 * the public ones and the document's, and lets the kind's build function make the object from the
 * element found. The map is made on first use and is shared by all pages; its keys name a page
 * only when that page has resource files of its own. Raw media bytes, draw parameters and
 * composite units go round the map and are looked up on each call.
 */
#include "engine/ofd/run/resources.h"

#include "engine/fitz/util.h"
#include "engine/fitz/zip_reader.h"
#include "engine/ofd/read/elements.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/paths.h"
#include "engine/ofd/read/values.h"
#include "engine/ofd/run/color.h"

#include <algorithm>
#include <cstring>
#include <strings.h>

struct ofd_resources {
    // Kinds are compared by address, so a kind has to be one static object; a copy of it would
    // have separate entries.
    struct Key {
        const ofd_res_kind *kind;
        std::string page; // its path; empty: of the document's files
        std::string id;   // as it is written: "50" and "050" name two elements
        bool operator==(const Key &other) const
        {
            return kind == other.kind && page == other.page && id == other.id;
        }
    };
    struct Hash {
        size_t operator()(const Key &key) const
        {
            const std::hash<std::string> hash;
            // The low four bits of the address are shifted out because alignment leaves little
            // variety in them. The page's hash gets a factor of its own, so that swapping page and
            // ID gives another sum.
            return (size_t(key.kind) >> 4) * 31 + hash(key.page) * 1000003 + hash(key.id);
        }
    };
    // An entry that is not owned points to data of the entry with the same kind and ID and an
    // empty page. Only the owner calls drop, so the data is freed once.
    struct Built {
        void *data;
        bool owned; // false: the document's own, which a page has found
    };
    std::unordered_map<Key, Built, Hash> built;
    std::string base; // of the last search's result
    // Added up as objects are built and set to 0 by the trim. Dropping a page does not lower it,
    // so it counts what was built since the last trim, not what is held now.
    size_t bytes = 0; // that can be read again at little cost
};

// More than this is forgotten after a page has run; a recorded page keeps what it shows.
static const size_t keptBytes = 64 << 20;

static ofd_resources *resourcesOf(ofd_document *doc)
{
    if (!doc->resources)
        doc->resources = new ofd_resources;
    return doc->resources;
}

// Drops what `chosen` (of a key) says.
template <class Chosen> static void dropBuilt(fz_context *ctx, ofd_document *doc, const Chosen &chosen)
{
    if (!doc->resources)
        return;
    auto &built = doc->resources->built;
    fz_defer_reap_start(ctx); // else each picture has the whole store searched for what was made of it
    // The iterator moves on either by ++ or by what erase returns, never by both. The data is
    // dropped before the erase, because the kind is read from the entry's key.
    for (auto it = built.begin(); it != built.end();) {
        if (!chosen(it->first)) {
            ++it;
            continue;
        }
        if (it->second.owned)
            it->first.kind->drop(ctx, it->second.data);
        it = built.erase(it);
    }
    fz_defer_reap_end(ctx);
}

void ofd_drop_resources(fz_context *ctx, ofd_document *doc)
{
    dropBuilt(ctx, doc, [](const ofd_resources::Key &) { return true; });
    delete doc->resources;
    // resourcesOf tests this pointer, so with null the next load starts with an empty map.
    doc->resources = nullptr;
}

// Takes a part out of the cache that nobody has changed or holds.
static void forgetPart(fz_context *ctx, ofd_document *doc, const std::string &path)
{
    ofd_entry *entry = path.empty() ? nullptr : ofd_lookup_entry(doc, path.c_str());
    const int unused = 2; // references: the cache's and ours
    // A part that has been changed, or that someone else still refers to, stays in the cache. Our
    // own reference keeps the entry alive until the drop below.
    if (entry && entry->state == ENTRY_CLEAN && entry->refs == unused)
        ofd_forget_entry(ctx, doc, entry);
    ofd_drop_entry(ctx, entry);
}

void ofd_drop_page_resources(fz_context *ctx, ofd_page *page)
{
    for (const std::string &path : page->resources)
        forgetPart(ctx, page->doc, path);
    forgetPart(ctx, page->doc, page->annotation_path);
    const std::string &path = page->fix->path;
    // Without resource files of its own a page has no entries under its path (see keyFor), and the
    // walk over the whole map is spared. What the page borrowed from the document loses only its
    // alias here; the data stays with its owner.
    if (!page->resources.empty())
        dropBuilt(ctx, page->doc, [&path](const ofd_resources::Key &key) { return key.page == path; });
}

void ofd_trim_resources(fz_context *ctx, ofd_document *doc)
{
    if (!doc->resources || doc->resources->bytes <= keptBytes)
        return;
    // An alias has the same kind as its owner, so both go in the same pass and no alias is left
    // pointing to freed data. Kinds without a size function stay.
    dropBuilt(ctx, doc, [](const ofd_resources::Key &key) { return key.kind->size != nullptr; });
    doc->resources->bytes = 0;
}

// ---- search ----

static std::string indexKey(const char *list, const char *id)
{
    // Some programs misspell the list of draw parameters.
    return kw_ascii_lower(std::string(strcmp(list, "DrawParms") ? list : "DrawParams") + " " + id);
}

// Whoever writes "05" may mean "5": as long as there is no other "05".
static std::string numbered(const char *id) { return "=" + ofd_plain_id(id); }

// The first of a file's resources that bears the ID.
static ofd_xml *findInFile(ofd_entry *file, const char *list, const char *id)
{
    // The index is made at the first search in the file. emplace keeps what is there, so the first
    // element wins: with "05" before "5", the key "=5" stays with "05", while the exact key "5"
    // leads to the second. A search for "5" thus finds the second, one for "005" the first. Keys
    // are in lower case, so case does not matter in list names or IDs.
    if (file->resources.empty()) {
        for (ofd_xml *node = fz_xml_down(file->xml); node; node = fz_xml_next(node)) {
            for (ofd_xml *item = fz_xml_down(node); item; item = fz_xml_next(item))
                if (const char *own = fz_xml_att(item, "ID")) {
                    file->resources.emplace(indexKey(fz_xml_tag(node), own), item);
                    file->resources.emplace(indexKey(fz_xml_tag(node), numbered(own).c_str()), item);
                }
        }
    }
    auto found = file->resources.find(indexKey(list, id));
    if (found == file->resources.end())
        found = file->resources.find(indexKey(list, numbered(id).c_str()));
    return found == file->resources.end() ? nullptr : found->second;
}

// The result carries a bare pointer, so the text has to live outside the search. There is one such
// string for the document, and each later hit overwrites it.
static const char *setBase(ofd_document *doc, const std::string &file, ofd_xml *root)
{
    std::string &base = resourcesOf(doc)->base;
    base = ofd_resource_base(file, root);
    return base.c_str();
}

// Ends at a file that has not arrived yet, too.
static bool searchFiles(fz_context *ctx, ofd_document *doc, const std::vector<std::string> &files,
    const char *list, const char *id, ofd_res *found)
{
    for (const std::string &file : files) {
        ofd_entry *entry = ofd_read_entry_push(ctx, doc, nullptr, file.c_str());
        ofd_drop_entry(ctx, entry); // it stays in the document's cache, whatever is raised here
        // While the document is still arriving, a file that cannot be had ends the search: it
        // comes before the others, and a hit further on might be the wrong element. Once all is
        // there, such a file is passed over.
        found->missing = !entry && doc->progressive;
        found->element = entry && entry->xml ? findInFile(entry, list, id) : nullptr;
        if (found->element)
            found->base = setBase(doc, file, entry->xml);
        if (found->element || found->missing)
            return true;
    }
    return false;
}

ofd_res ofd_look_up_res(fz_context *ctx, ofd_document *doc, ofd_page *page, const char *list, const char *id)
{
    ofd_res found = { nullptr, "", false, false, page };
    if (!id || !*id)
        return found;
    // A missing file among the page's own also counts as an answer here, so the document's files
    // are not asked in its place. The same holds between the public files and the document's.
    if (page && searchFiles(ctx, doc, page->resources, list, id, &found))
        found.of_page = true;
    else if (doc->active && !searchFiles(ctx, doc, doc->active->public_res, list, id, &found))
        searchFiles(ctx, doc, doc->active->document_res, list, id, &found);
    return found;
}

ofd_res ofd_find_res(fz_context *ctx, ofd_document *doc, ofd_page *page, const char *list, const char *id)
{
    const ofd_res found = ofd_look_up_res(ctx, doc, page, list, id);
    // Raised before anything is built or kept, so a later attempt searches afresh instead of
    // meeting a remembered failure.
    if (found.missing)
        ofd_throw(ctx, OFD_ERROR_TRY_LATER, "the file of resource %s has not arrived", id);
    return found;
}

// ---- built resources ----

static void *findBuilt(ofd_document *doc, const ofd_resources::Key &key)
{
    const auto &built = resourcesOf(doc)->built;
    const auto it = built.find(key);
    // Null can only mean "not built", since ofd_load_res never keeps a null.
    return it == built.end() ? nullptr : it->second.data;
}

// A page with resources of its own may use an ID of the document for something else.
static ofd_resources::Key keyFor(const ofd_res_kind *kind, const ofd_page *page, const char *id)
{
    // Pages without files of their own share the entries with an empty path, so what one of them
    // builds serves the others.
    const bool scoped = page && page->fix && !page->resources.empty();
    return { kind, scoped ? page->fix->path : std::string(), id };
}

// An entry already under the key would be replaced without being dropped, so look with findBuilt
// first.
static void keepBuilt(ofd_document *doc, const ofd_resources::Key &key, void *data, bool owned)
{
    resourcesOf(doc)->built[key] = { data, owned };
}

void *ofd_load_res(
    fz_context *ctx, ofd_document *doc, ofd_page *page, const ofd_res_kind *kind, const char *id)
{
    if (!id || !*id)
        return nullptr;
    // The quick way, without a search in the files. For a page with its own files this also finds
    // the aliases made below.
    if (void *known = findBuilt(doc, keyFor(kind, page, id)))
        return known;
    const ofd_res res = ofd_find_res(ctx, doc, page, kind->list, id);
    if (!res.element)
        return nullptr;
    // Who owns the object is known only after the search. Say page P has its own files and asks
    // for "7", which only the document defines: the key (P, 7) has missed, owner is null, and the
    // key with the empty page finds what another page has built. The alias (P, 7) then answers the
    // next request at once.
    ofd_page *const owner = res.of_page ? page : nullptr;
    void *data = findBuilt(doc, keyFor(kind, owner, id));
    if (!data) {
        // res.base still points to the folder of this search; build has to use it before it
        // searches for another resource.
        data = kind->build(ctx, doc, &res);
        if (!data)
            return nullptr;
        keepBuilt(doc, keyFor(kind, owner, id), data, true);
        // Counted only where the object is built, so that a shared one is not counted again for
        // each page.
        if (kind->size)
            resourcesOf(doc)->bytes += kind->size(ctx, data);
    }
    // For a page without its own files the key would be that of the owner's entry, and writing it
    // would turn owned into borrowed: the data would never be dropped.
    if (!owner && page && !page->resources.empty())
        keepBuilt(doc, keyFor(kind, page, id), data, false);
    return data;
}

// ---- files ----

fz_buffer *ofd_read_res_file(fz_context *ctx, ofd_document *doc, const char *base, const char *name)
{
    if (!name || !*name)
        return nullptr;
    const std::string path = ofd_resource_part(ctx, doc, base, name);
    ofd_entry *entry = ofd_read_entry(ctx, doc, path.c_str());
    // Noted only when the package really has no such part and no more is to come; a part that is
    // there but cannot be read is not entered as lacking.
    if (!entry && !doc->progressive && !ofd_has_part(ctx, doc, path)) {
        doc->lacking.insert(path);
        doc->torn_reads += ofd_archive_is_rebuilt(doc->archive); // else its maker has left it out
    }
    // The caller gets a reference of its own, taken before the entry is let go, so the bytes
    // outlast the entry.
    fz_buffer *bytes = entry ? fz_keep_buffer(ctx, entry->bytes) : nullptr;
    ofd_drop_entry(ctx, entry);
    return bytes;
}

// ---- draw parameters, composite units ----

ofd_xml *ofd_load_draw_param(fz_context *ctx, ofd_document *doc, ofd_page *page, const char *id)
{
    // A file that has not arrived raises here, so the warning is only for IDs that were searched
    // for and not found.
    ofd_xml *element = ofd_find_res(ctx, doc, page, "DrawParams", id).element;
    if (!element)
        fz_warn(ctx, "load ofd drawparam error, id:%s!", id);
    return element;
}

ofd_xml *ofd_load_composite_unit(fz_context *ctx, ofd_document *doc, ofd_page *page, const char *id)
{
    ofd_xml *element = ofd_find_res(ctx, doc, page, "CompositeGraphicUnits", id).element;
    if (!element)
        fz_warn(ctx, "load ofd CompositeGraphicUnit error, id:%s!", id);
    return element;
}

// ---- colour spaces ----

static void dropColorspace(fz_context *ctx, void *built)
{
    fz_free(ctx, static_cast<ofd_colorspace *>(built)->palette);
    fz_free(ctx, built);
}

static void *buildColorspace(fz_context *ctx, ofd_document *, const ofd_res *res)
{
    const char *type = fz_xml_att(res->element, "Type");
    ofd_xml *entries = fz_xml_down(fz_xml_find_down(res->element, "Palette"));
    int size = 0;
    // Counting ends at the first sibling that is not a CV. The loop that fills the palette takes
    // the same nodes from the start, so it needs no check of its own.
    for (ofd_xml *node = entries; fz_xml_is_tag(node, "CV"); node = fz_xml_next(node))
        ++size;

    // fz_calloc runs no constructor, so the defaults in the struct do not apply: components and
    // bits have to be set here, and the palette begins as null with size 0.
    ofd_colorspace *space = static_cast<ofd_colorspace *>(fz_calloc(ctx, 1, sizeof(ofd_colorspace)));
    // Anything but GRAY and CMYK, a missing type included, is taken as three components.
    space->components = type && !strcasecmp(type, "GRAY") ? 1 : type && !strcasecmp(type, "CMYK") ? 4 : 3;
    space->bits = ofd_int_attribute(res->element, "BitsPerComponent", 8);
    if (space->bits < 1 || space->bits > 16)
        space->bits = 8;
    if (size > 0) {
        fz_try(ctx) space->palette = static_cast<float(*)[4]>(fz_calloc(ctx, size_t(size), sizeof(float[4])));
        fz_catch(ctx)
        {
            fz_free(ctx, space);
            fz_rethrow(ctx);
        }
        // Set only once the memory is there, so a size above 0 means that there is a palette.
        space->palette_size = size;
        for (int i = 0; i < size; ++i, entries = fz_xml_next(entries)) {
            // Each row has room for four values whatever the number of components, hence the fixed
            // 4.
            ofd_parse_color_values(kw_xml_get_text(entries), space->palette[i], 4);
            ofd_normalize_color(space->palette[i], 4, space->bits);
        }
    }
    return space;
}

// No size function: colour spaces do not count towards the limit and survive the trim.
static const ofd_res_kind colorspaces = { "ColorSpaces", buildColorspace, dropColorspace, nullptr };

const ofd_colorspace *ofd_load_colorspace(fz_context *ctx, ofd_document *doc, ofd_page *page, const char *id)
{
    void *space = ofd_load_res(ctx, doc, page, &colorspaces, id);
    if (!space)
        fz_warn(ctx, "load ofd colorspace error, id:%s!", id);
    return static_cast<const ofd_colorspace *>(space);
}

// The ID of the colour space in the file that has the palette entry, else of the first one.
static const char *paletteId(ofd_xml *root, int index)
{
    ofd_xml *first = fz_xml_find_down(fz_xml_find_down(root, "ColorSpaces"), "ColorSpace");
    for (ofd_xml *space = first; space; space = fz_xml_find_next(space, "ColorSpace"))
        if (index >= 0 && kw_xml_count_children(fz_xml_find_down(space, "Palette")) > index)
            return fz_xml_att(space, "ID");
    return fz_xml_att(first, "ID");
}

const ofd_colorspace *ofd_load_palette_colorspace(fz_context *ctx, ofd_document *doc, int index)
{
    if (!doc->active || doc->active->public_res.empty())
        return nullptr;
    ofd_entry *entry = ofd_read_entry_push(ctx, doc, nullptr, doc->active->public_res[0].c_str());
    // The ID is text inside the file's XML and is used after the entry is dropped; that works
    // because the document's cache still holds the entry.
    const char *id = entry ? paletteId(entry->xml, index) : nullptr;
    ofd_drop_entry(ctx, entry);
    return id ? ofd_load_colorspace(ctx, doc, nullptr, id) : nullptr;
}

// ---- media ----

static fz_buffer *readMedia(fz_context *ctx, ofd_document *doc, const ofd_res *res, const char **name)
{
    *name = kw_xml_get_text(ofd_named_or_first(res->element, "MediaFile"));
    // Failures are raised rather than returned; the two public loaders of media below turn them
    // into warnings and null.
    if (!*name || !**name)
        ofd_throw(ctx, OFD_ERROR_NO_NODE, "xml media file error!");
    fz_buffer *bytes = ofd_read_res_file(ctx, doc, res->base, *name);
    if (!bytes)
        ofd_throw(ctx, OFD_ERROR_NO_PART, "read media file error!");
    return bytes;
}

static uint32_t readBigEndian(const unsigned char *at)
{
    // The casts come before the shifts: a byte is promoted to a signed int, where 0x80 << 24 would
    // overflow. The bytes 00 00 00 13 (hex) give 19.
    return uint32_t(at[0]) << 24 | uint32_t(at[1]) << 16 | uint32_t(at[2]) << 8 | at[3];
}

// Pictures that were taken over from PDF files may be JBIG2 without a file header: they begin with the
// segment that describes the page. Null for other bytes.
static fz_image *newBareJbig2(fz_context *ctx, fz_buffer *bytes)
{
    // A segment header is 4 bytes of number, 1 of flags, 1 of references, 1 of page and 4 of data
    // length, 11 together; with the 19 bytes of page information at least 30 are needed.
    const int pageInformation = 48, headerLength = 11, informationLength = 19;
    unsigned char *data = nullptr;
    const size_t length = fz_buffer_storage(ctx, bytes, &data);
    // The mask 0x7f leaves in the bit for a four-byte page number, which must be 0, or the header
    // would be longer than 11 bytes. The limit on the segment number turns away common signatures:
    // PNG begins with 0x89504E47, far above 16.
    if (length < headerLength + informationLength || readBigEndian(data) > 16
        || (data[4] & 0x7f) != pageInformation || readBigEndian(data + 7) != informationLength)
        return nullptr;
    const uint32_t width = readBigEndian(data + headerLength),
                   height = readBigEndian(data + headerLength + 4);
    // A height that the stream declares unknown is 0xffffffff and is refused here as well.
    if (!width || !height || width > 0xffff || height > 0xffff)
        return nullptr;
    fz_compressed_buffer *buffer = fz_malloc_struct(ctx, fz_compressed_buffer);
    buffer->params.type = FZ_IMAGE_JBIG2;
    buffer->params.u.jbig2.embedded = 1;
    // The image takes over the compressed buffer along with this reference, so the caller still
    // has to drop its own.
    buffer->buffer = fz_keep_buffer(ctx, bytes);
    return fz_new_image_from_compressed_buffer(ctx, int(width), int(height), 1, fz_device_gray(ctx), 96, 96,
        0, 0, nullptr, nullptr, buffer, nullptr);
}

static void *buildImage(fz_context *ctx, ofd_document *doc, const ofd_res *res)
{
    const char *name;
    fz_buffer *bytes = readMedia(ctx, doc, res, &name);
    fz_image *image = nullptr;
    fz_var(image);
    fz_try(ctx)
    {
        // Tried first, because bytes without a file header have no signature by which
        // fz_new_image_from_buffer could tell their format.
        image = newBareJbig2(ctx, bytes);
        if (!image)
            image = fz_new_image_from_buffer(ctx, bytes); // reads the header only
    }
    // The image holds its own reference to the bytes, so ours goes in either case.
    fz_always(ctx) fz_drop_buffer(ctx, bytes);
    fz_catch(ctx)
    {
        fz_drop_image(ctx, image);
        fz_rethrow(ctx);
    }
    return image;
}

static void dropImage(fz_context *ctx, void *built) { fz_drop_image(ctx, static_cast<fz_image *>(built)); }
static size_t imageBytes(fz_context *ctx, void *built)
{
    return fz_image_size(ctx, static_cast<fz_image *>(built));
}

// With a size function, images count towards the limit and are dropped together when it is passed.
static const ofd_res_kind images = { "MultiMedias", buildImage, dropImage, imageBytes };

fz_image *ofd_load_image_res(fz_context *ctx, ofd_document *doc, ofd_page *page, const char *id)
{
    fz_image *image = nullptr;
    fz_var(image);
    fz_try(ctx) image = static_cast<fz_image *>(ofd_load_res(ctx, doc, page, &images, id));
    // Nothing raised gets past this point, not even that a file has yet to arrive: the caller sees
    // null. As failures are not kept, the next call tries again.
    fz_catch(ctx) fz_warn(ctx, "%s", fz_caught_message(ctx));
    if (!image)
        fz_warn(ctx, "load ofd image error, id:%s!", id);
    return image;
}

fz_buffer *ofd_load_multimedia(
    fz_context *ctx, ofd_document *doc, ofd_page *page, const char *id, char *name, size_t size)
{
    fz_buffer *bytes = nullptr;
    fz_var(bytes);
    fz_try(ctx)
    {
        const ofd_res res = ofd_find_res(ctx, doc, page, "MultiMedias", id);
        const char *file = nullptr;
        if (res.element)
            bytes = readMedia(ctx, doc, &res, &file);
        // The name is copied because file points into the XML. It is cut to fit size, and stays
        // untouched if reading the media has raised.
        if (file && name)
            fz_strlcpy(name, file, size);
    }
    fz_catch(ctx) fz_warn(ctx, "%s", fz_caught_message(ctx));
    if (!bytes)
        fz_warn(ctx, "load ofd multimedia error, id:%s!", id);
    return bytes;
}

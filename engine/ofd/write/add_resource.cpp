/*
 * Finds a resource that already serves, or else writes a new element with an unused ID into a
 * resource file of the active body; media bytes go into a part of their own. Media are matched by
 * their bytes, fonts by name, bold and italic. Both ways of adding run alike: resourceFile opens
 * the file, its list is searched, an ID is taken, the element appended, the file marked as changed
 * and its entry dropped. ofd_embedded_font_file instead gives a file to a Font element that
 * exists.
 */
#include "engine/ofd/write/add_resource.h"

#include "engine/ofd/read/document_xml.h"
#include "engine/ofd/read/elements.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/paths.h"
#include "engine/ofd/read/values.h"
#include "engine/ofd/sign/parts.h"

#include <algorithm>
#include <cstring>
#include <strings.h>

namespace {

// The resource file that new resources go to, made when the body has none; the caller drops it.
ofd_entry *resourceFile(fz_context *ctx, ofd_document *doc)
{
    pagewell *body = doc->active;
    // The first resource file that opens is taken, so new resources gather in one place.
    for (const std::string &file : body->resource_files())
        if (ofd_entry *entry = ofd_read_entry_push(ctx, doc, nullptr, file.c_str()))
            return entry;
    // A free name is asked for, so that a part already called PublicRes.xml is not overwritten.
    // The document names the file before it is made: a failure there leaves no stray part.
    const std::string path = ofd_free_part(ctx, doc, body->folder + "PublicRes.xml");
    if (ofd_add_res_file(ctx, doc, "PublicRes", path))
        return nullptr;
    ofd_xml *root = ofd_new_root(ctx, "Res");
    kw_xml_set_attribute(ctx, root, "BaseLoc", "Res");
    return ofd_put_xml_entry(ctx, doc, nullptr, path.c_str(), root);
}

// Judges by the first bytes. The recogniser is given no length, so anything shorter than 8 bytes
// is kept from it; that ends as "png", as does every format missing from the table.
const char *suffixOf(fz_context *ctx, fz_buffer *picture)
{
    unsigned char *data = nullptr;
    const size_t length = fz_buffer_storage(ctx, picture, &data);
    static const struct {
        int type;
        const char *suffix;
    } suffixes[] = { { FZ_IMAGE_BMP, "bmp" }, { FZ_IMAGE_GIF, "gif" }, { FZ_IMAGE_JPEG, "jpeg" },
        { FZ_IMAGE_JPX, "jpx" }, { FZ_IMAGE_JXR, "jxr" }, { FZ_IMAGE_PNM, "pnm" }, { FZ_IMAGE_TIFF, "tiff" },
        { FZ_IMAGE_JBIG2, "jb2" } };
    const int type = length >= 8 ? fz_recognize_image_format(ctx, data) : FZ_IMAGE_UNKNOWN;
    for (const auto &known : suffixes) {
        if (known.type == type)
            return known.suffix;
    }
    return "png";
}

// A picture with the same bytes that was added before and not saved yet: its path, or "".
std::string addedBefore(fz_context *ctx, ofd_document *doc, fz_buffer *picture)
{
    unsigned char *data = nullptr, *other = nullptr;
    const size_t length = fz_buffer_storage(ctx, picture, &data);
    for (const ofd_entry *entry : doc->entries) {
        // Lengths are compared first, so that memcmp stays within both buffers.
        if (entry->state == ENTRY_ADDED && entry->bytes
            && fz_buffer_storage(ctx, entry->bytes, &other) == length && !memcmp(data, other, length))
            return entry->path;
    }
    return "";
}

// Whether the document names such a file already, wherever that is looked for: it may lack it so far.
bool isNamed(fz_context *ctx, ofd_document *doc, const std::string &path)
{
    // Without a slash, rfind gives npos and adding 1 wraps to 0, so the whole name is taken.
    const auto fileOf = [](const std::string &part) { return part.c_str() + part.rfind('/') + 1; };
    const ofd_shown_parts &shown = ofd_list_shown_parts(ctx, doc);
    // Folders and case do not count: "/Doc_0/Res/57.png" clashes with "/Doc_0/Media/57.PNG".
    return std::any_of(shown.begin(), shown.end(),
        [&](const auto &part) { return !strcasecmp(fileOf(part.first), fileOf(path)); });
}

// Stores the bytes and names them in that child of the element, from the package's root.
bool putFile(fz_context *ctx, ofd_document *doc, ofd_xml *element, const char *child, const std::string &path,
    fz_buffer *bytes)
{
    // The name is written first, so a failure here stores no part.
    if (!ofd_set_child_text(ctx, element, child, path.c_str()))
        return false;
    ofd_entry *part = ofd_put_entry(ctx, doc, nullptr, path.c_str(), fz_keep_buffer(ctx, bytes));
    ofd_drop_entry(ctx, part);
    return part;
}

} // namespace

int ofd_add_media_resource(
    fz_context *ctx, ofd_document *doc, fz_buffer *bytes, const char *type, const char *suffix)
{
    ofd_entry *file = doc && doc->active && bytes ? resourceFile(ctx, doc) : nullptr;
    ofd_xml *list = file ? ofd_ensure_element(ctx, file->xml, "MultiMedias") : nullptr;
    const std::string known = list ? addedBefore(ctx, doc, bytes) : "";
    int id = -1;
    // Equal bytes alone give no ID: it comes from the medium in this list whose MediaFile is the
    // path found. putFile writes full paths, so a plain comparison will do. Without a match the
    // bytes are stored again under a new ID.
    for (ofd_xml *medium = known.empty() ? nullptr : fz_xml_down(list); medium;
         medium = fz_xml_next(medium)) {
        const char *location = kw_xml_get_text(fz_xml_find_down(medium, "MediaFile"));
        if (location && known == location)
            id = ofd_int_attribute(medium, "ID", -1);
    }
    if (list && id < 0) {
        ofd_check_unit_ids(ctx, doc);
        std::string path;
        // ID 57 in "/Doc_0/" with suffix "jpeg" asks for "/Doc_0/Res/57.jpeg". If the document
        // names a file like the one chosen, the next ID is tried.
        do {
            id = ofd_take_unit_id(ctx, doc);
            path = ofd_free_part(ctx, doc, doc->active->folder + "Res/" + std::to_string(id) + "." + suffix);
        } while (isNamed(ctx, doc, path));
        ofd_xml *medium = kw_xml_append_child(ctx, list, "MultiMedia",
            kw_xml_new_attribute_list(ctx, 2, "ID", std::to_string(id).c_str(), "Type", type));
        if (!putFile(ctx, doc, medium, "MediaFile", path, bytes)) {
            // An element whose file could not be stored must not stay in the list.
            kw_xml_remove(ctx, medium);
            id = -1;
        }
        ofd_set_entry_state(file, ENTRY_CHANGED);
        ofd_update_max_unit_id(ctx, doc);
    }
    ofd_drop_entry(ctx, file);
    return id;
}

int ofd_add_image_resource(fz_context *ctx, ofd_document *doc, fz_buffer *picture)
{
    return picture ? ofd_add_media_resource(ctx, doc, picture, "Image", suffixOf(ctx, picture)) : -1;
}

int ofd_embedded_font_file(fz_context *ctx, ofd_document *doc, int id, fz_buffer *font)
{
    if (!doc || !doc->active || !font || id < 1)
        return OFD_ERROR_ARGUMENT;
    const std::string number = std::to_string(id);
    // The first resource file with a Font of this ID decides the result; the search goes on only
    // while none is found.
    for (const std::string &file : doc->active->resource_files()) {
        ofd_entry *entry = ofd_read_entry_push(ctx, doc, nullptr, file.c_str());
        ofd_xml *fonts = entry ? fz_xml_find_down(entry->xml, "Fonts") : nullptr;
        ofd_xml *element = kw_xml_find_child_by_attribute(fonts, "ID", number.c_str());
        // The ID in the name keeps fonts apart that are called the same.
        const char *known = kw_xml_get_text(fz_xml_find_down(element, "FontFile"));
        std::string path = doc->active->folder + "Res/font_" + number + ".ttf";
        // Where the element already names this very path, the part there is replaced. Otherwise a
        // free name is sought, so that another's file is kept. ID 12 in "/Doc_0/" asks for
        // "/Doc_0/Res/font_12.ttf".
        if (!known || path != known)
            path = ofd_free_part(ctx, doc, path);
        const bool done = element && putFile(ctx, doc, element, "FontFile", path, font);
        if (done)
            ofd_set_entry_state(entry, ENTRY_CHANGED);
        ofd_drop_entry(ctx, entry);
        if (element)
            return done ? 0 : int(OFD_ERROR_RESOURCE);
    }
    return OFD_ERROR_GENERIC;
}

int ofd_add_font_resource(fz_context *ctx, ofd_document *doc, const char *name, bool bold, bool italic)
{
    ofd_entry *file = doc && doc->active && name && *name ? resourceFile(ctx, doc) : nullptr;
    ofd_xml *list = file ? ofd_ensure_element(ctx, file->xml, "Fonts") : nullptr;
    int id = -1;
    for (ofd_xml *font = fz_xml_down(list); font && id < 0; font = fz_xml_next(font)) {
        const char *own = fz_xml_att(font, "FontName");
        const bool same = own && !strcmp(own, name) && ofd_is_true(fz_xml_att(font, "Bold")) == bold
            && ofd_is_true(fz_xml_att(font, "Italic")) == italic;
        // A font of the document's own may lack the characters that are to come.
        if (same && !fz_xml_find_down(font, "FontFile"))
            id = ofd_int_attribute(font, "ID", -1);
    }
    if (list && id < 0) {
        id = ofd_take_unit_id(ctx, doc);
        ofd_xml *font = kw_xml_append_child(ctx, list, "Font",
            kw_xml_new_attribute_list(
                ctx, 3, "ID", std::to_string(id).c_str(), "FontName", name, "FamilyName", name));
        // Written only when set, so a regular font has neither attribute.
        if (font && bold)
            kw_xml_set_attribute(ctx, font, "Bold", "true");
        if (font && italic)
            kw_xml_set_attribute(ctx, font, "Italic", "true");
        id = font ? id : -1;
        ofd_set_entry_state(file, ENTRY_CHANGED);
        ofd_update_max_unit_id(ctx, doc);
    }
    ofd_drop_entry(ctx, file);
    return id;
}

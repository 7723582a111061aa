/*
 * Turns the DocBody elements of OFD.xml into the document's bodies and loads the one that is
 * active. ofd_parse_ofd_xml must run first; ofd_parse then activates a body, which forgets what
 * was loaded before, settles which root file applies and reads the document and its signatures
 * from there. Choosing another body goes through the same path, while choosing a version is only
 * noted until the next activation. Reading a body again keeps the page objects that still belong
 * to it, so that loaded pages survive.
 */
#include "engine/ofd/read/bodies.h"

#include "engine/ofd/read/document_xml.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/page.h"
#include "engine/ofd/read/paths.h"
#include "engine/ofd/read/values.h"

#include <algorithm>
#include <cstring>
#include <strings.h>

static const size_t mostBodies = 1000; // an honest package has a few

static void readVersions(fz_context *ctx, ofd_document *doc, pagewell *body, ofd_xml *versions)
{
    // A version without a BaseLoc is left out and does not count in the positions.
    for (ofd_xml *node = fz_xml_find_down(versions, "Version"); node;
         node = fz_xml_find_next(node, "Version")) {
        const char *location = fz_xml_att(node, "BaseLoc");
        if (!location) {
            fz_warn(ctx, "[ofd_parse_ofd_versions] bad version node");
            continue;
        }
        ofd_version version;
        version.base_loc = location;
        version.current = ofd_is_true(fz_xml_att(node, "Current"));
        const char *index = fz_xml_att(node, "Index");
        // Without an Index the highest ID so far stands in for it.
        version.index = index ? fz_atoi(index) : doc->max_unit_id;
        // The size before the push is the position this version will get: with two already kept, a
        // current third one sets 2. If several are marked, the last stays chosen.
        if (version.current)
            body->current_version = int(body->versions.size());
        body->versions.push_back(version);
    }
}

// Adds the body of a DocBody element; answers what it lacks, or null.
static const char *addBody(fz_context *ctx, ofd_document *doc, ofd_xml *element)
{
    ofd_xml *root = fz_xml_find_down(element, "DocRoot");
    if (!root)
        return "ofd:DocBody miss required child node ofd:DocRoot";
    const char *location = kw_xml_get_text(root);
    // Text of nothing but blanks counts as missing, as strspn then reaches the terminating zero.
    if (!location || !location[strspn(location, " \t\r\n")])
        return "ofd:DocRoot missing required node text";

    const std::string path = ofd_part_path(ctx, doc, "/", location);
    // A second DocBody with the same root is dropped without a warning, since null means that
    // nothing is lacking.
    for (const pagewell *known : doc->bodies)
        if (known->named_root == path)
            return nullptr;
    pagewell *body = new pagewell;
    // named_root stays as the identity of the body, by which elementOf finds its element again;
    // doc_root may later move to the file of a version.
    body->named_root = body->doc_root = path;
    body->folder = ofd_path_folder(path);
    // Added before the rest is read, so that the document already owns the body if one of the next
    // calls raises an error.
    doc->bodies.push_back(body);

    readVersions(ctx, doc, body, fz_xml_find_down(element, "Versions"));
    if (const char *signatures = kw_xml_get_text(fz_xml_find_down(element, "Signatures"))) {
        // There is no break on purpose of the order: when the part exists in both places, the one
        // counted from the package's root overwrites the other.
        for (const std::string &folder : { body->folder, std::string("/") }) { // the latter is meant
            const std::string part = ofd_part_path(ctx, doc, folder, signatures);
            if (ofd_has_part(ctx, doc, part))
                body->signatures = part;
        }
        // Notes that signatures were named but their part was not found, which differs from a body
        // that names none.
        body->lacks_signatures = *signatures && body->signatures.empty();
    }
    return nullptr;
}

void ofd_parse_ofd_xml(fz_context *ctx, ofd_document *doc, ofd_xml *root)
{
    const char *type = fz_xml_att(root, "DocType");
    if (type && !strcasecmp(type, "OFD-A"))
        doc->type = 4;
    if (!fz_xml_att(root, "Version"))
        ofd_throw(ctx, OFD_ERROR_NO_NODE, "OFD.xml miss required attribute: Version");
    // Tests for any child at all. A root with other children but no DocBody passes and leaves no
    // bodies, which ofd_parse then reports.
    if (!fz_xml_down(root))
        ofd_throw(ctx, OFD_ERROR_NO_NODE, "OFD.xml miss required node: ofd:DocBody");
    ofd_xml *node = fz_xml_find_down(root, "DocBody");
    for (; node && doc->bodies.size() < mostBodies; node = fz_xml_find_next(node, "DocBody")) {
        if (const char *fault = addBody(ctx, doc, node))
            fz_warn(ctx, "[ofd_parse_ofd_xml] a document is left out: %s", fault);
    }
    // A body that is already active is kept; otherwise the first one becomes active.
    if (!doc->active && !doc->bodies.empty())
        doc->active = doc->bodies.front();
}

// The DocRoot that a version's own file names; read when the version becomes effective.
static void readVersionRoot(fz_context *ctx, ofd_document *doc, ofd_version *version)
{
    const std::string path = ofd_part_path(ctx, doc, "/", version->base_loc.c_str());
    // It stays in the cache: a copy in reading order begins with what is there.
    ofd_entry *entry = ofd_read_entry_push(ctx, doc, nullptr, path.c_str());
    ofd_xml *root = entry ? fz_xml_find_down(entry->xml, "DocRoot") : nullptr;
    const char *location = kw_xml_get_text(root);
    // It is said from the package's root, but some programs mean the folder of the version file.
    if (location && *location)
        for (const std::string &folder : { std::string("/"), ofd_path_folder(path) }) {
            const std::string named = ofd_part_path(ctx, doc, folder, location);
            // The first folder that has the part wins, because doc_root is no longer empty in the
            // second round.
            if (version->doc_root.empty() && ofd_has_part(ctx, doc, named))
                version->doc_root = named;
        }
    // Only a warning: doc_root stays empty, so the next call tries again, and the callers decide
    // what to do without it.
    if (version->doc_root.empty())
        fz_warn(ctx, "[ofd_parse_version_xml] %s",
            !entry      ? "failed to read the version file"
                : !root ? "not found DocRoot node"
                        : "DocRoot names no part");
    ofd_drop_entry(ctx, entry);
}

// Sets doc_root and folder for the version in effect. Without a current version both stay as they
// are. A root found once is remembered in the version and not looked up again.
static void chooseRoot(fz_context *ctx, ofd_document *doc, pagewell *body)
{
    if (body->current_version < 0)
        return;
    ofd_version *version = &body->versions[size_t(body->current_version)];
    if (version->doc_root.empty())
        readVersionRoot(ctx, doc, version);
    if (version->doc_root.empty() && doc->progressive) // an older one must not stand in for it
        ofd_throw(ctx, OFD_ERROR_TRY_LATER, "the current version is not ready");
    // Outside progressive loading, a version whose root cannot be found falls back to the root
    // that OFD.xml names.
    body->doc_root = version->doc_root.empty() ? body->named_root : version->doc_root;
    // The folder has to follow the root, or it would still point to where the previous root lies.
    body->folder = ofd_path_folder(body->doc_root);
}

// Nothing of the body shown before may stay: its pages, and all that was loaded by IDs that the next body
// gives to other things.
static void forgetActivated(fz_context *ctx, ofd_document *doc)
{
    for (fixpage *fix : doc->pages)
        ofd_drop_fixpage(fix);
    doc->pages.clear();
    doc->templates.clear();
    doc->tag_index.clear();
    doc->deleted_uses.clear();
    doc->deleted_resources.clear();
    doc->unit_ids_checked = doc->all_ids_checked = doc->pages_parted = false;
    ofd_drop_signatures(ctx, doc);
    ofd_drop_resources(ctx, doc);
    ofd_drop_font_list(ctx, doc);
    // Goes over all bodies and not just the active one, because set_active_doc has already changed
    // doc->active when this runs. Paths and versions stay, as they come from OFD.xml and are not
    // read again.
    for (pagewell *body : doc->bodies) {
        ofd_drop_outlines(ctx, body);
        body->public_res.clear();
        body->document_res.clear();
        body->attachments.clear();
        body->annotations.clear();
        body->custom_tags.clear();
        body->fields.clear();
        for (ofd_box &box : body->boxes)
            box = ofd_box();
    }
}

void ofd_drop_bodies(fz_context *ctx, ofd_document *doc)
{
    // Must come before the bodies are deleted, since it still walks through them.
    forgetActivated(ctx, doc);
    for (pagewell *body : doc->bodies)
        delete body;
    doc->bodies.clear();
    doc->active = nullptr;
}

static void activate(fz_context *ctx, ofd_document *doc, pagewell *body)
{
    // From here on the former content is gone, even if a later step raises an error. The root is
    // chosen next, because the entry to read depends on it.
    forgetActivated(ctx, doc);
    chooseRoot(ctx, doc, body);
    ofd_entry *entry = ofd_read_entry_push(ctx, doc, nullptr, body->doc_root.c_str());
    if (!entry)
        ofd_throw(ctx, OFD_ERROR_TRY_LATER, "Document.xml is not ready, try later!");
    fz_try(ctx)
    {
        if (!entry->xml)
            ofd_throw(ctx, OFD_ERROR_TRY_LATER, "decrypt entry %s faild", body->doc_root.c_str());
        ofd_parse_document_xml(ctx, doc, entry->xml, body);
        if (!body->signatures.empty())
            ofd_parse_signatures_xml(ctx, doc, body->signatures.c_str());
    }
    // Runs on success and on failure alike, so the entry is given back before the error goes on to
    // the caller.
    fz_always(ctx) ofd_drop_entry(ctx, entry);
    fz_catch(ctx) fz_rethrow(ctx);
}

void ofd_read_body_again(fz_context *ctx, ofd_document *doc)
{
    const int highest = doc->max_unit_id;
    std::vector<fixpage *> before;
    // Takes the pages out of the document, for activate would otherwise drop them with everything
    // else.
    before.swap(doc->pages);
    fz_try(ctx) activate(ctx, doc, doc->active);
    fz_catch(ctx) fz_warn(ctx, "the document cannot be read again: %s", fz_caught_message(ctx));
    doc->max_unit_id = std::max(doc->max_unit_id, highest); // an ID is given once
    for (fixpage *&page : doc->pages) {
        // A page is the same only if both its ID and its path agree.
        const auto same = [&](const fixpage *old) {
            return old && old->id == page->id && old->path == page->path;
        };
        const auto found = std::find_if(before.begin(), before.end(), same);
        if (found == before.end())
            continue;
        (*found)->number = page->number;
        // The old object takes the place of the new one, so pointers to it and to its loaded page
        // stay valid. Its slot in the old list becomes null, which keeps it from being matched
        // twice or dropped below.
        ofd_drop_fixpage(page);
        page = *found;
        *found = nullptr;
    }
    // What is left here has no counterpart in the new list. A loaded page gets the number -1 to
    // show that it no longer has a place in the document.
    for (fixpage *gone : before) {
        if (gone && gone->loaded)
            gone->loaded->super.number = -1;
        if (gone)
            ofd_drop_fixpage(gone);
    }
    for (fixpage *page : doc->pages) {
        ofd_refresh_page(ctx, doc, page);
        if (!page->loaded)
            continue;
        // The number of the loaded page is one less than that of its fixpage, so 3 becomes 2. Its
        // objects came from the former reading and are dropped before its paths are taken anew.
        page->loaded->super.number = page->number - 1;
        ofd_drop_page_objects(page->loaded);
        ofd_reload_page_paths(ctx, page->loaded);
    }
}

// Raises an error when there is no body or none is active. Failures of the activation itself
// mostly end as a warning, so a normal return does not prove that the document was read.
void ofd_parse(fz_context *ctx, ofd_document *doc)
{
    if (doc->bodies.empty())
        ofd_throw(ctx, OFD_ERROR_GENERIC, "cannot find fixed document sequence start part");
    if (!doc->active)
        ofd_throw(ctx, OFD_ERROR_NO_ACTIVE_DOC, "There are no active doc");
    fz_try(ctx) activate(ctx, doc, doc->active);
    fz_catch(ctx)
    {
        // Only a package that is still arriving can become readable by waiting.
        if (ofd_caught(ctx) == OFD_ERROR_TRY_LATER && doc->progressive)
            fz_rethrow(ctx);
        fz_warn(ctx, "[OFD][ofd_parse] Warning: Document(%s) parse failed: %s", doc->active->doc_root.c_str(),
            fz_caught_message(ctx));
    }
}

static ofd_xml *elementOf(fz_context *ctx, ofd_document *doc, ofd_xml *root, const pagewell *body)
{
    for (ofd_xml *node = fz_xml_find_down(root, "DocBody"); node; node = fz_xml_find_next(node, "DocBody")) {
        const char *location = kw_xml_get_text(fz_xml_find_down(node, "DocRoot"));
        // Compared with named_root, because doc_root may by now be that of a version, which no
        // DocBody names.
        if (location && ofd_part_path(ctx, doc, "/", location) == body->named_root)
            return node;
    }
    return nullptr;
}

ofd_xml *ofd_get_doc_body(fz_context *ctx, ofd_document *doc, ofd_xml *root)
{
    return doc && doc->active ? elementOf(ctx, doc, root, doc->active) : nullptr;
}

int ofd_count_doc_bodies(ofd_document *doc) { return doc ? int(doc->bodies.size()) : 0; }

// Gives null for a null document and for an index outside the list, negative ones included.
static pagewell *bodyAt(ofd_document *doc, int index)
{
    return doc && index >= 0 && size_t(index) < doc->bodies.size() ? doc->bodies[size_t(index)] : nullptr;
}

int set_active_doc(fz_context *ctx, ofd_document *doc, int index)
{
    if (!doc)
        return OFD_ERROR_ARGUMENT;
    pagewell *body = bodyAt(doc, index);
    // An unknown index changes nothing and answers 0.
    if (!body)
        return 0;
    int code = 0;
    fz_var(code);
    fz_try(ctx)
    {
        // Set first, since ofd_parse works on the active body. It stays set if parsing fails.
        doc->active = body;
        ofd_parse(ctx, doc);
    }
    fz_catch(ctx)
    {
        fz_warn(ctx, "[set_active_doc] parse ofd error:%s", fz_caught_message(ctx));
        code = OFD_ERROR_NO_ENTRY;
    }
    return code;
}

int get_doc_versions(fz_context *ctx, ofd_document *doc, int index, int **out)
{
    const pagewell *body = bodyAt(doc, index);
    if (!body || !out || body->versions.empty())
        return 0;
    // The array passes to the caller, who must free it. Wherever 0 is returned, *out has not been
    // written.
    int *indexes = static_cast<int *>(fz_malloc_no_throw(ctx, body->versions.size() * sizeof(int)));
    if (!indexes)
        return 0;
    for (size_t i = 0; i < body->versions.size(); ++i)
        indexes[i] = body->versions[i].index;
    *out = indexes;
    return int(body->versions.size());
}

// Tells what OFD.xml marks as current; a choice made by set_active_version does not show here.
int get_doc_default_version(ofd_document *doc, int index)
{
    if (const pagewell *body = bodyAt(doc, index))
        for (const ofd_version &version : body->versions)
            if (version.current)
                return version.index;
    return 0;
}

std::vector<std::string> ofd_version_roots(fz_context *ctx, ofd_document *doc)
{
    // The root from OFD.xml comes first, then those of the versions in their order, without the
    // ones that cannot be found. The same path may appear more than once. An active body is
    // required.
    std::vector<std::string> roots = { doc->active->named_root };
    for (ofd_version &version : doc->active->versions) {
        if (version.doc_root.empty())
            readVersionRoot(ctx, doc, &version);
        if (!version.doc_root.empty())
            roots.push_back(version.doc_root);
    }
    return roots;
}

// Only notes the choice; chooseRoot applies it at the next activation. The version is given by its
// Index and not by its position: with the indexes 3 and 7, asking for 7 sets current_version to 1.
// An Index that is not there changes nothing.
int set_active_version(ofd_document *doc, int index, int version)
{
    if (!doc)
        return OFD_ERROR_ARGUMENT;
    if (pagewell *body = bodyAt(doc, index))
        for (size_t i = 0; i < body->versions.size(); ++i)
            if (body->versions[i].index == version) {
                body->current_version = int(i);
                break;
            }
    return 0;
}

char *get_multi_doc_title(fz_context *ctx, ofd_document *doc, int index)
{
    const pagewell *body = bodyAt(doc, index);
    ofd_entry *entry = body ? ofd_read_entry(ctx, doc, "/OFD.xml") : nullptr;
    ofd_xml *node = entry ? elementOf(ctx, doc, entry->xml, body) : nullptr;
    const char *title = kw_xml_get_text(fz_xml_find_down(fz_xml_find_down(node, "DocInfo"), "Title"));
    // The title lies in the entry's tree, so it is copied before the entry is dropped; the extra
    // byte is for the terminating zero. The caller frees the copy, and null means no title or no
    // memory.
    char *copy = title ? static_cast<char *>(fz_malloc_no_throw(ctx, strlen(title) + 1)) : nullptr;
    if (copy)
        strcpy(copy, title);
    ofd_drop_entry(ctx, entry);
    return copy;
}

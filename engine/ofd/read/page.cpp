/*
 * Finds the pages of a package by number or ID, works out their boxes and matrix, and loads them
 * as MuPDF pages. A fixpage describes a page and can exist without it being loaded; ofd_load_page
 * attaches an ofd_page, and the two then point at each other. ofd_complete_page fills the
 * descriptor from the head of the page's part if it can, otherwise from the whole part through
 * loadFixedPage. Page numbers start at 1, while the index given to ofd_load_page starts at 0.
 */
#include "engine/ofd/read/page.h"

#include "engine/ofd/protect/encryption.h"
#include "engine/ofd/read/document_xml.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/geometry.h"
#include "engine/ofd/read/open.h"
#include "engine/ofd/read/paths.h"
#include "engine/ofd/run/resources.h"

#include <algorithm>
#include <cstring>
#include <new>

fixpage *ofd_find_page(ofd_document *doc, int number)
{
    return doc && number > 0 && size_t(number) <= doc->pages.size() ? doc->pages[size_t(number) - 1]
                                                                    : nullptr;
}

// Answers 0 for an unknown ID, which ofd_find_page in turn takes as no page.
int ofd_page_number_from_id(ofd_document *doc, int id)
{
    for (const fixpage *fix : doc->pages)
        if (fix->id == id)
            return fix->number;
    return 0;
}

int ofd_page_id_from_number(ofd_document *doc, int number)
{
    const fixpage *fix = ofd_find_page(doc, number);
    return fix ? fix->id : 0;
}

// A loaded page keeps its descriptor until it is dropped itself.
void ofd_drop_fixpage(fixpage *fix)
{
    // Number 0 tells dropPage that the descriptor has left the document and must be deleted there.
    // Without a loaded page it is deleted right here, so exactly one side does it.
    fix->number = 0;
    if (fix->loaded)
        ofd_drop_page_objects(fix->loaded); // they point into what goes with the page
    else
        delete fix;
}

void ofd_locate_page(fz_context *ctx, ofd_document *doc, fixpage *fix)
{
    if (ofd_has_part(ctx, doc, fix->path) || !doc->active)
        return;
    const std::string &folder = doc->active->folder;
    // The path is split into a base folder and the rest, because ofd_part_path looks up a location
    // relative to a folder. A page outside the body's folder is looked up from the root with its
    // whole path.
    const bool inside = !fix->path.compare(0, folder.size(), folder);
    fix->path = ofd_part_path(
        ctx, doc, inside ? folder : "/", fix->path.c_str() + (inside ? folder.size() : 0));
    fix->folder = ofd_path_folder(fix->path);
}

// A locked page is not missing, even though its part cannot be found.
bool ofd_is_page_missing(fz_context *ctx, ofd_document *doc, fixpage *fix)
{
    ofd_locate_page(ctx, doc, fix);
    return !ofd_has_part(ctx, doc, fix->path) && !ofd_is_page_locked(ctx, doc, fix->number);
}

static ofd_entry *readContent(fz_context *ctx, ofd_document *doc, fixpage *fix)
{
    ofd_locate_page(ctx, doc, fix);
    ofd_entry *entry = ofd_read_entry(ctx, doc, fix->path.c_str());
    // An entry without parsed XML counts as missing, so callers get either null or an entry with a
    // root.
    if (entry && !entry->xml) {
        ofd_drop_entry(ctx, entry);
        entry = nullptr;
    }
    if (!entry)
        fz_warn(
            ctx, "[OFD][ofd_load_fixed_page] Error: FixedPage missing root element (%s)", fix->path.c_str());
    return entry;
}

// The box of pages that have none: the document's default, else that of the first page, else A4.
static ofd_box defaultBox(fz_context *ctx, ofd_document *doc, const fixpage *fix)
{
    if (doc->active && !ofd_box_is_empty(doc->active->boxes[BOX_PHYSICAL]))
        return doc->active->boxes[BOX_PHYSICAL];
    ofd_box a4;
    a4.w = 210;
    a4.h = 297;
    fixpage *first = ofd_find_page(doc, 1);
    // The first page cannot borrow from itself; without this test completing it would call itself
    // without end.
    if (!first || first == fix)
        return a4;
    fz_try(ctx) ofd_complete_page(ctx, doc, first);
    fz_catch(ctx) return a4;
    return first->boxes[BOX_PHYSICAL];
}

static ofd_box intersection(const ofd_box &a, const ofd_box &b)
{
    const fz_rect common = fz_intersect_rect(ofd_box_rect(a), ofd_box_rect(b));
    ofd_box box;
    if (fz_is_empty_rect(common))
        return box;
    box.x = common.x0;
    box.y = common.y0;
    box.w = common.x1 - common.x0;
    box.h = common.y1 - common.y0;
    return box;
}

// From its rotation and PhysicalBox.
static void setMatrix(fixpage *fix)
{
    // Turning moves the box away from the origin, and the shift brings its upper left corner back
    // to 0, 0. A box of 210 x 297 at the origin, turned by 90 degrees, spans x from -297 to 0 and
    // y from 0 to 210; shifted by 297 it is shown as 297 x 210.
    const fz_matrix turn = fix->has_rotation ? fz_rotate(fix->rotation) : fz_identity;
    const fz_rect shown = fz_transform_rect(ofd_box_rect(fix->boxes[BOX_PHYSICAL]), turn);
    fix->matrix = fz_concat(turn, fz_translate(-shown.x0, -shown.y0));
}

static void complete(fz_context *ctx, ofd_document *doc, fixpage *fix, ofd_xml *root)
{
    ofd_xml *area = fz_xml_find_down(root, "Area");
    ofd_read_boxes(area, fix->boxes);
    ofd_box &physical = fix->boxes[BOX_PHYSICAL];
    if (ofd_box_is_empty(physical))
        physical = defaultBox(ctx, doc, fix);
    const ofd_box cropped = intersection(
        physical, ofd_parse_box(kw_xml_get_text(fz_xml_find_down(area, "CropBox"))));
    // The physical box shrinks to the part it shares with CropBox. A missing CropBox, or one that
    // lies outside, leaves it whole.
    if (!ofd_box_is_empty(cropped))
        physical = cropped;
    // This has to come before the loop below: a page with an Area of its own uses its own physical
    // box here, and only a page without Area takes the document's application box.
    if (area && ofd_box_is_empty(fix->boxes[BOX_APPLICATION]))
        fix->boxes[BOX_APPLICATION] = physical;
    for (int kind = BOX_APPLICATION; kind <= BOX_CONTENT && doc->active; ++kind)
        if (ofd_box_is_empty(fix->boxes[kind]))
            fix->boxes[kind] = doc->active->boxes[kind];

    float degrees = 0;
    fix->has_rotation = ofd_parse_numbers(kw_xml_get_text(fz_xml_find_down(area, "Rotate")), &degrees, 1) > 0;
    fix->rotation = degrees;
    // Needs the final physical box and rotation, so it comes after both.
    setMatrix(fix);
    fix->completed = true;
}

static const char *find(const char *at, const char *end, const char *text)
{
    return static_cast<const char *>(memmem(at, size_t(end - at), text, strlen(text)));
}

// The start of the first tag with that local name, or null.
static const char *findTag(const char *begin, const char *end, const char *name)
{
    // A hit may be part of a longer word, so the walk goes back over a possible prefix to the "<".
    // In "<ofd:Page ID=" it passes "ofd:" and accepts. "<ofd:Pages" fails on the letter after the
    // name, "<ofd:MyPage" on the letter before it, and "</ofd:Page>" on the slash. A prefix may
    // have 16 characters with its colon.
    for (const char *at = begin; (at = find(at, end, name)); at += strlen(name)) {
        const char *tag = at;
        while (tag > begin && at - tag < 16 && tag[-1] != '<' && !strchr(" \t\r\n>/\"'", tag[-1]))
            --tag;
        const char *behind = at + strlen(name);
        if (tag > begin && tag[-1] == '<' && (tag == at || at[-1] == ':') && behind < end
            && strchr(" \t\r\n/>", *behind))
            return tag - 1;
    }
    return nullptr;
}

// Cuts the part before its Content tag and closes the root by hand:
// "<ofd:Page><ofd:Area/><ofd:Content>" becomes "<ofd:Page><ofd:Area/></ofd:Page>". Answers null
// when either tag is not found or the bytes from Content on may hold the wanted element, since the
// head alone could then mislead. The caller owns the tree.
ofd_xml *ofd_parse_page_head(fz_context *ctx, const unsigned char *data, size_t size, const char *wanted)
{
    const char *const begin = reinterpret_cast<const char *>(data), *const end = begin + size;
    const char *root = findTag(begin, end, "Page"), *content = findTag(begin, end, "Content");
    if (!root || !content || root > content
        || kw_xml_may_have(data + (content - begin), size_t(end - content), wanted))
        return nullptr;
    const std::string name(root + 1, strcspn(root + 1, " \t\r\n/>"));
    const std::string head = std::string(begin, content) + "</" + name + ">";
    return ofd_parse_bytes(ctx, reinterpret_cast<const unsigned char *>(head.data()), head.size());
}

// Completes the descriptor without parsing the page's drawn content.
static bool completeFromHead(fz_context *ctx, ofd_document *doc, fixpage *fix)
{
    // False sends the caller to the whole part, which is read through the cache.
    if (doc->entry_index.count(fix->path)) // changed, or at hand anyway
        return false;
    fz_buffer *bytes = ofd_read_entry_buffer(ctx, doc, fix->path.c_str());
    unsigned char *data = nullptr;
    const size_t length = bytes ? fz_buffer_storage(ctx, bytes, &data) : 0;
    ofd_xml *head = length ? ofd_parse_page_head(ctx, data, length, "Area") : nullptr;
    fz_drop_buffer(ctx, bytes);
    if (!head)
        return false;
    complete(ctx, doc, fix, head);
    kw_drop_xml_tree(ctx, head);
    return true;
}

// The page's content, after the descriptor was completed from it. Null when it is missing.
static ofd_entry *loadFixedPage(fz_context *ctx, ofd_document *doc, fixpage *fix)
{
    ofd_entry *entry = readContent(ctx, doc, fix);
    fz_try(ctx)
    {
        if (entry && !fz_xml_is_tag(entry->xml, "Page"))
            kw_refuse_page(ctx, fix->number);
        if (!fix->completed)
            complete(ctx, doc, fix, entry ? entry->xml : nullptr);
        // A page still missing from an arriving package keeps the default boxes for now but stays
        // incomplete, so that the next call reads it again.
        fix->completed = entry || !doc->progressive; // what has not arrived may still say more
        fix->has_actions = entry && fz_xml_find_down(entry->xml, "Actions");
    }
    fz_catch(ctx)
    {
        ofd_drop_entry(ctx, entry);
        fz_rethrow(ctx);
    }
    return entry;
}

void ofd_complete_page(fz_context *ctx, ofd_document *doc, fixpage *fix)
{
    if (!fix->completed && !completeFromHead(ctx, doc, fix))
        ofd_drop_entry(ctx, loadFixedPage(ctx, doc, fix));
}

// A failed read only warns. The descriptor then stays incomplete, and the next ofd_complete_page
// tries again.
void ofd_refresh_page(fz_context *ctx, ofd_document *doc, fixpage *fix)
{
    fix->completed = false;
    if (fix->loaded) {
        fix->loaded->content_stale = true;
        fix->loaded->encrypted = ofd_is_page_locked(ctx, doc, fix->number);
    }
    fz_try(ctx) ofd_complete_page(ctx, doc, fix);
    fz_catch(ctx) fz_warn(ctx, "cannot read page %d again: %s", fix->number, fz_caught_message(ctx));
}

// The page's resource files, then those of the templates it shows and of the templates these show.
static void readResources(fz_context *ctx, ofd_page *page, ofd_xml *root)
{
    std::vector<std::string> &files = page->resources;
    std::vector<std::string> templates;
    const auto add = [](std::vector<std::string> &list, const std::string &path) {
        if (!path.empty() && list.size() < OFD_MOST_RES_FILES
            && std::find(list.begin(), list.end(), path) == list.end())
            list.push_back(path);
    };
    const auto read = [&](ofd_xml *part, const std::string &folder) {
        // Only PageRes and Template elements use up the limit, and each part starts with a fresh
        // one.
        int left = OFD_MOST_RES_FILES;
        for (ofd_xml *node = fz_xml_down(part); node && left; node = fz_xml_next(node)) {
            const char *location = fz_xml_is_tag(node, "PageRes") ? kw_xml_get_text(node) : nullptr;
            const char *id = fz_xml_is_tag(node, "Template") ? fz_xml_att(node, "TemplateID") : nullptr;
            if (location)
                add(files, ofd_part_path(ctx, page->doc, folder, location));
            if (id)
                add(templates, ofd_template_path(ctx, page->doc, id));
            left -= location || id;
        }
    };
    files.clear();
    read(root, page->fix->folder);
    // Templates found while reading are appended and reached by this same loop. As add refuses
    // paths already listed, templates that refer to each other do not make it run forever. The
    // index and the copied path stay valid when the list moves in memory.
    for (size_t i = 0; i < templates.size(); ++i) {
        const std::string path = templates[i]; // the list grows meanwhile
        // It stays in the cache: other pages use it, too.
        ofd_entry *entry = ofd_read_entry_push(ctx, page->doc, nullptr, path.c_str());
        read(entry ? entry->xml : nullptr, ofd_path_folder(path));
        ofd_drop_entry(ctx, entry);
    }
}

static void readPagePaths(fz_context *ctx, ofd_page *page, ofd_xml *root)
{
    readResources(ctx, page, root);
    page->annotation_path = ofd_page_get_annot_path(ctx, page->doc, page->fix);
}

// A page whose annotations cannot be read still shows.
static void readAnnotations(fz_context *ctx, ofd_page *page)
{
    fz_try(ctx) ofd_load_page_annots(ctx, page);
    fz_catch(ctx)
        fz_warn(ctx, "cannot read the annotations of page %d: %s", page->fix->number, fz_caught_message(ctx));
}

static void dropPage(fz_context *ctx, fz_page *super)
{
    ofd_page *page = reinterpret_cast<ofd_page *>(super);
    ofd_drop_page_annots(ctx, page);
    // Annotations and objects go before the entries below, because the objects point into their
    // content.
    ofd_drop_page_objects(page);
    for (ofd_entry *entry : page->held)
        ofd_drop_entry(ctx, entry);
    ofd_drop_entry(ctx, page->content);
    ofd_drop_page_resources(ctx, page);
    if (page->fix) {
        page->fix->loaded = nullptr;
        if (!page->fix->number)
            delete page->fix;
    }
    page->~ofd_page();
}

static ofd_page *newPage(fz_context *ctx, ofd_document *doc, fixpage *fix)
{
    ofd_page *page = fz_new_derived_page(ctx, ofd_page, &doc->super);
    // The constructor would overwrite what MuPDF has put into super, so it is saved and restored,
    // as for documents.
    const fz_page super = page->super;
    new (page) ofd_page();
    page->super = super;
    page->super.drop_page = dropPage;
    page->super.bound_page = ofd_bound_page;
    page->super.run_page_contents = ofd_run_page_contents;
    page->super.run_page_annots = ofd_run_page_annots;
    page->super.run_page_widgets = ofd_run_page_widgets;
    page->doc = doc;
    page->fix = fix;
    // This pointer holds no reference; dropPage clears it when the last user lets go.
    fix->loaded = page;
    return page;
}

ofd_page *ofd_load_page(fz_context *ctx, ofd_document *doc, int index)
{
    fixpage *fix = ofd_find_page(doc, index + 1);
    if (!fix)
        return nullptr;
    ofd_take_arrived(ctx, doc);
    // A page exists once at most: a second load answers the same object with one more reference.
    if (fix->loaded) {
        fz_keep_page(ctx, &fix->loaded->super);
        return fix->loaded;
    }
    ofd_entry *entry = loadFixedPage(ctx, doc, fix);
    // A page that has not arrived raises so that it can be loaded later. In a complete package the
    // page opens without content.
    if (!entry && doc->progressive)
        ofd_throw(ctx, OFD_ERROR_GENERIC, "Failed to load fixed page");
    ofd_page *page = nullptr;
    fz_var(page);
    fz_try(ctx)
    {
        page = newPage(ctx, doc, fix);
        page->content = entry;
        page->encrypted = ofd_is_page_locked(ctx, doc, fix->number);
        readPagePaths(ctx, page, entry ? entry->xml : nullptr);
        readAnnotations(ctx, page);
    }
    fz_catch(ctx)
    {
        // Once the page exists it owns the entry and releases it in dropPage; before that it has
        // to be released here. Doing both would drop it twice.
        if (page)
            fz_drop_page(ctx, &page->super);
        else
            ofd_drop_entry(ctx, entry);
        fz_rethrow(ctx);
    }
    return page;
}

// Hands the entry over to the caller, who must drop it. The one from loading is used if it is the
// cached one or the cache has none for this path. Otherwise the cache may hold a changed version,
// so the old entry is dropped and the part is read again.
ofd_entry *ofd_read_page_content(fz_context *ctx, ofd_page *page)
{
    // What loading has read serves the first drawing; after that nothing of it stays in memory.
    ofd_entry *entry = page->content;
    page->content = nullptr;
    if (entry && (entry->cached || !page->doc->entry_index.count(page->fix->path)))
        return entry;
    ofd_drop_entry(ctx, entry);
    return ofd_read_entry(ctx, page->doc, page->fix->path.c_str());
}

// Takes up changed resource and annotation paths of a loaded page, then replaces its annotations.
// Unreadable annotations only warn, so the answer is still 0.
int ofd_reload_page_paths(fz_context *ctx, ofd_page *page)
{
    if (!page)
        return OFD_ERROR_ARGUMENT;
    ofd_entry *entry = ofd_read_entry(ctx, page->doc, page->fix->path.c_str());
    readPagePaths(ctx, page, entry ? entry->xml : nullptr);
    ofd_drop_entry(ctx, entry);
    ofd_drop_page_annots(ctx, page);
    readAnnotations(ctx, page);
    return 0;
}

// The matrix already moves the shown box to the origin, so only its width and height matter. The
// descriptor must be completed before, which ofd_load_page sees to.
fz_rect ofd_bound_page(fz_context *, fz_page *super)
{
    const ofd_page *page = reinterpret_cast<ofd_page *>(super);
    const fz_rect shown = fz_transform_rect(ofd_box_rect(page->fix->boxes[BOX_PHYSICAL]), page->fix->matrix);
    return ofd_rect_mm_to_px(page->doc, fz_make_rect(0, 0, shown.x1 - shown.x0, shown.y1 - shown.y0));
}

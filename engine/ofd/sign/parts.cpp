/*
 * Tells which parts a saved package would hold, which of them make up the shown document, and what
 * their digests and references are. Answers are kept in one record on the document, bound to its
 * archive: when the archive is another one, the record is dropped whole. Within it each archive
 * entry has a slot by its place, used only while the part is unchanged and the archive has a file;
 * otherwise parts are read anew. ofd_digest_ahead fills these slots from several threads, and
 * ofd_digest_part and ofd_facts_of then find the answers there.
 */
#include "engine/ofd/sign/parts.h"

#include "crypto/digest.h"
#include "engine/fitz/share_work.h"
#include "engine/fitz/zip_reader.h"
#include "engine/ofd/read/custom_data.h"
#include "engine/ofd/read/elements.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/page.h"
#include "engine/ofd/read/paths.h"
#include "engine/ofd/read/values.h"
#include "engine/records/find_out.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <deque>
#include <map>
#include <optional>
#include <unordered_set>

// A path without a cached entry counts as unchanged. A path that the archive does not have comes
// back as changed too, so a missing part only shows when it is read.
ofd_saved_part ofd_find_saved_part(ofd_document *doc, const std::string &path)
{
    const auto cached = doc->entry_index.find(path);
    const ofd_entry *entry = cached == doc->entry_index.end() ? nullptr : cached->second;
    // The state alone is not enough: an entry that carries bytes of its own is not taken from the
    // archive, even if it is marked clean.
    const bool clean = !entry || (entry->state == ENTRY_CLEAN && !entry->bytes && !entry->stored);
    const ofd_zip_entry *unchanged = clean ? ofd_find_archive_entry(doc->archive, path.c_str()) : nullptr;
    return { unchanged ? "" : path, unchanged };
}

// A single entry with a second name is enough to list the whole shown document. The list itself is
// not used here; what counts are the lookups by name made on the way. Without such an entry only
// the scan is paid for.
void ofd_settle_part_names(fz_context *ctx, ofd_document *doc)
{
    for (const ofd_zip_entry *archived : kw_zip_entries(doc->archive))
        if (!archived->stored_name.empty())
            return void(ofd_list_shown_parts(ctx, doc));
}

// The names must be settled before the first lookup, or an entry could be listed under the name
// that saving does not write.
std::vector<ofd_saved_part> ofd_list_parts(fz_context *ctx, ofd_document *doc)
{
    ofd_settle_part_names(ctx, doc);
    std::vector<ofd_saved_part> parts;
    for (const ofd_entry *entry : doc->entries)
        if (entry->state != ENTRY_DELETED && entry->state != ENTRY_DECRYPTED)
            parts.push_back(ofd_find_saved_part(doc, entry->path));
    const auto cached = ofd_cached_archive_parts(doc);
    // Names ending in a slash are folders and hold no bytes. Entries in the cached set are left to
    // the loop above, so that no part is listed twice.
    for (const ofd_zip_entry *archived : kw_zip_entries(doc->archive))
        if (archived->name.back() != '/' && !cached.count(archived))
            parts.push_back({ "", archived });
    return parts;
}

std::string ofd_part_name(ofd_document *doc, const std::string &path)
{
    const ofd_zip_entry *archived = ofd_find_archive_entry(doc->archive, path.c_str());
    return archived && archived->stored_name.empty() ? "/" + archived->name : path;
}

namespace {

// Collects the parts of the active document. A prepared part can have several roles at once, such as a page
// that is its own resource file, so what was looked into is remembered for each role apart.
class ShownParts {
public:
    // All the work happens here, and the caller then moves the two lists out. It needs an active
    // document. The order of the steps does not affect the roles, since add keeps the highest.
    ShownParts(fz_context *ctx, ofd_document *doc)
        : ctx(ctx)
        , doc(doc)
        , body(doc->active)
    {
        add(body->doc_root, PART_CONTENT);
        for (const fixpage *fix : doc->pages)
            addPage(fix->path, PART_PAGE);
        for (const ofd_template_page &page : doc->templates) {
            const std::string path = ofd_part_path(ctx, doc, body->folder, page.base_loc.c_str());
            trees.push_back(path);
            addPage(path, PART_CONTENT);
        }
        for (const std::string &file : body->resource_files())
            addResourceFile(ofd_find_part(ctx, doc, file));
        const std::string annots = ofd_get_annotations_path(ctx, doc);
        addListed(annots, PART_ANNOTATION, "Page",
            [&](ofd_xml *page) { return ofd_listed_page_file(ctx, doc, annots, page); });
        addListed(body->attachments, PART_ATTACHMENT, "Attachment",
            [&](ofd_xml *attachment) { return ofd_attachment_part(ctx, doc, attachment); });
        if (!body->custom_tags.empty())
            add(body->custom_tags, PART_TAGS);
        for (const std::string &file : ofd_customtag_files(ctx, doc))
            add(file, PART_TAGS);
    }

    ofd_shown_parts parts;
    std::vector<std::string> trees;

private:
    void add(const std::string &path, ofd_part_role role)
    {
        // An entry already there keeps its role unless the new one is higher. A page that is also
        // listed as an attachment stays PART_PAGE, whichever came first; this rests on the order
        // of the enum.
        ofd_part_role &known = parts.emplace(ofd_part_name(doc, path), role).first->second;
        known = std::max(known, role);
    }

    void addPage(const std::string &path, ofd_part_role role)
    {
        add(path, role);
        // The names are copied because facts of a changed part lie in a temporary that ends with
        // the range expression; a loop over the reference would read freed memory. The set keeps a
        // page that is met again from being looked into twice.
        if (pages.insert(path).second)
            for (const std::string &file :
                std::vector<std::string>(ofd_facts_of(ctx, doc, path).page_resources))
                addResourceFile(ofd_part_path(ctx, doc, ofd_path_folder(path), file.c_str()));
    }

    void addResourceFile(const std::string &path)
    {
        add(path, PART_CONTENT);
        trees.push_back(path);
        // Only the first visit opens the file by its path, so one that many pages name is walked
        // once. The tree has to be there before the base, which depends on its root.
        const ofd_tree tree(ctx, doc, resources.insert(path).second ? path : "");
        const std::string base = ofd_resource_base(path, tree.root);
        for (ofd_xml *list : kw_xml_children(tree.root))
            if (!fz_xml_is_tag(list, "CompositeGraphicUnits")) // drawings, which name no files
                addNamedFiles(base, fz_xml_down(list));
    }

    // Any text below a font, picture or colour space may be the name that drawing takes.
    void addNamedFiles(const std::string &folder, ofd_xml *node)
    {
        // Goes through siblings in the loop and children by recursion. Elements are asked for
        // their Profile, text nodes for their text. A text that is no file name merely adds a name
        // that matches no part.
        for (; node; node = fz_xml_next(node)) {
            const char *file = fz_xml_tag(node) ? fz_xml_att(node, "Profile") : kw_xml_get_text(node);
            if (file && *file)
                add(ofd_resource_part(ctx, doc, folder, file), PART_CONTENT);
            addNamedFiles(folder, fz_xml_down(node));
        }
    }

    // What the list in that part names, and itself.
    template <class FileOf>
    void addListed(const std::string &path, ofd_part_role role, const char *element, const FileOf &fileOf)
    {
        // Annotation files and their list go into the trees as well; attachments may be of any
        // kind and do not. Empty names are passed over.
        const auto note = [&](const std::string &file) {
            if (!file.empty())
                add(file, role);
            if (!file.empty() && role == PART_ANNOTATION)
                trees.push_back(file);
        };
        const ofd_tree list(ctx, doc, path);
        // The list gets the same role as what it names, and is noted even when it names nothing.
        note(path);
        for (ofd_xml *one : kw_xml_children(list.root, element))
            note(fileOf(one));
    }

    fz_context *ctx;
    ofd_document *doc;
    const pagewell *body;
    std::unordered_set<std::string> pages, resources;
};

} // namespace

// The list is reused only while no part is changed and the same document is active. The pointer
// into the record stays good during the walk, because the record is replaced only when the archive
// is. Starting over also clears the readings, which were drawn from the old list.
const ofd_shown_parts &ofd_list_shown_parts(fz_context *ctx, ofd_document *doc)
{
    auto *const list = &ofd_keep_answers(ctx, doc)->shown;
    const std::string root = doc->active ? doc->active->doc_root : "";
    const bool unchanged = ofd_is_as_archived(doc);
    if (!unchanged || list->root != root || root.empty()) {
        *list = {};
        if (doc->active) {
            ShownParts shown(ctx, doc);
            list->parts = std::move(shown.parts);
            list->trees = std::move(shown.trees);
        }
    }
    // With changed parts the root stays empty. So once the entries are clean again, the comparison
    // above fails and the list made of changed parts is not taken for that of the archive.
    list->root = unchanged ? root : "";
    return list->parts;
}

// ---- what is known of them ----

struct KnownPart {
    std::map<const EVP_MD *, std::string> digests; // empty: it could not be read
    // Tells facts that were read and found empty from facts that nobody has read yet.
    bool looked_into = false;
    ofd_part_facts facts;
};

// Extends the answers that other files see, so ofd_keep_answers can hand out the same record
// without showing the slots.
struct ofd_known_parts : ofd_kept_answers {
    fz_archive *archive;         // kept, so that no other one can have its address
    // A deque that grows at its end leaves its elements where they are, so pointers to slots stay
    // valid.
    std::deque<KnownPart> parts; // by place
    std::optional<ofd_zip_walk> walk;
};

// The pointer is cleared so that a second call does nothing and knownParts can build a new record.
void ofd_drop_known_parts(fz_context *ctx, ofd_document *doc)
{
    if (doc->known_parts)
        fz_drop_archive(ctx, doc->known_parts->archive);
    delete doc->known_parts;
    doc->known_parts = nullptr;
}

static ofd_known_parts *knownParts(fz_context *ctx, ofd_document *doc)
{
    if (doc->known_parts && doc->known_parts->archive != doc->archive)
        ofd_drop_known_parts(ctx, doc);
    if (!doc->known_parts) {
        doc->known_parts = new ofd_known_parts;
        doc->known_parts->archive = fz_keep_archive(ctx, doc->archive);
    }
    return doc->known_parts;
}

static bool isArchiveLasting(const ofd_document *doc) { return doc->archive && doc->archive->file; }

bool ofd_is_as_archived(const ofd_document *doc)
{
    const auto isChanged = [](const ofd_entry *entry) { return entry->state != ENTRY_CLEAN; };
    return isArchiveLasting(doc) && std::none_of(doc->entries.begin(), doc->entries.end(), isChanged);
}

ofd_kept_answers *ofd_keep_answers(fz_context *ctx, ofd_document *doc) { return knownParts(ctx, doc); }

static KnownPart *knownPart(fz_context *ctx, ofd_document *doc, const ofd_zip_entry *entry)
{
    // Null tells the caller to keep nothing: the part is changed or missing, or the archive has no
    // file behind it.
    if (!entry || !isArchiveLasting(doc))
        return nullptr;
    std::deque<KnownPart> &parts = knownParts(ctx, doc)->parts;
    // Made for all entries at once on first use, so later calls, also those before threads start,
    // find every slot in place.
    if (entry->place >= parts.size())
        parts.resize(size_t(fz_count_archive_entries(ctx, doc->archive)));
    return &parts[entry->place];
}

// ---- what parts say ----

// Few parts need to be parsed for this, and of pages the head is enough.
static void readFacts(fz_context *ctx, const unsigned char *data, size_t length, ofd_part_facts *facts)
{
    const int mostDigits = 8; // of numbers and their matrices: below that no part of a place is lost
    // The scan leaves what it notes in ofd_noted, so that is emptied first, and its digits are
    // judged before it is moved away. A matrix with 5 and a place with 4 make 9 and count as
    // miswritten; 5 and 3 make 8 and pass.
    ofd_noted = {};
    facts->letter = kw_xml_by_the_letter(data, length, OFD_NAMESPACE_HOST, ofd_schema);
    facts->letter |= ofd_noted.matrix + ofd_noted.place > mostDigits ? XML_MISWRITTEN : 0;
    facts->noted = std::move(ofd_noted);
    const bool mayBeRoot = facts->letter & XML_HAS_COMMON_DATA, mayBePage = facts->letter & XML_HAS_PAGE_RES;
    ofd_xml *tree = mayBePage && !mayBeRoot ? ofd_parse_page_head(ctx, data, length, "PageRes") : nullptr;
    // The scan's flags decide how much is parsed: a possible page only up to its resources, a
    // possible root as a whole, as is a page whose head gave no tree. With neither flag nothing is
    // parsed and the other facts keep their defaults.
    tree = tree || !(mayBePage || mayBeRoot) ? tree : ofd_parse_bytes(ctx, data, length);
    for (ofd_xml *node : kw_xml_children(tree, "PageRes"))
        if (const char *name = kw_xml_get_text(node))
            facts->page_resources.emplace_back(name);
    facts->is_root = fz_xml_find_down(tree, "CommonData") && fz_xml_find_down(tree, "Pages");
    kw_drop_xml_tree(ctx, tree);
}

// Those of changed parts are in `room`.
const ofd_part_facts &ofd_facts_of(
    fz_context *ctx, ofd_document *doc, const std::string &path, ofd_part_facts &&room)
{
    const ofd_zip_entry *entry = ofd_find_saved_part(doc, path).unchanged;
    const bool isXml = ofd_is_xml_name(path.c_str());
    KnownPart *known = isXml ? knownPart(ctx, doc, entry) : nullptr;
    ofd_part_facts *facts = known ? &known->facts : &room;
    // Nothing is read for a part that is not XML or whose slot is filled. If reading gives no
    // bytes, the slot stays unmarked and the next call tries again.
    fz_buffer *bytes = !isXml || (known && known->looked_into) ? nullptr
        : known ? ofd_read_archive_part(ctx, doc, entry->name.c_str())
                : ofd_read_entry_buffer(ctx, doc, path.c_str());
    if (bytes) {
        unsigned char *data = nullptr;
        const size_t length = fz_buffer_storage(ctx, bytes, &data);
        readFacts(ctx, data, length, facts);
        fz_drop_buffer(ctx, bytes);
        if (known)
            known->looked_into = true;
    }
    return *facts;
}

// ---- digests ----

int ofd_digest_bytes(ofd_provider *provider, const std::string &method, der_bytes bytes, std::string *digest)
{
    *digest = digest_of(method, bytes);
    // An empty digest means that the engine does not know the method; only then is the provider
    // asked, and its code returned.
    return digest->empty() ? provider->digest(method, bytes.text(), digest) : 0;
}

struct PartReading {
    message_digest digest;
    std::string text; // of an XML part: who asks for its digest will ask next what it says
    bool keeps;
};

// One pass over the entry gives the digest and, for XML not yet looked into, the text for its
// facts. Returns an empty string if reading fails, and then leaves the facts alone, since half a
// text would give wrong ones.
static std::string digestEntry(fz_context *ctx, fz_archive *archive, const ofd_zip_entry *entry,
    const std::string &method, KnownPart *known)
{
    const bool isNew = known && !known->looked_into && ofd_is_xml_name(entry->name.c_str());
    PartReading part = { message_digest(method), "", isNew };
    // Captures nothing, so that it can be passed as a plain function; what it needs comes through
    // the first argument.
    const auto take = [](void *reading, const unsigned char *data, size_t length) {
        PartReading *const all = static_cast<PartReading *>(reading);
        all->digest.update(data, length);
        if (all->keeps)
            all->text.append(reinterpret_cast<const char *>(data), length);
    };
    if (!kw_find_out(ctx, "the digest of a part", false, [&] {
            return ofd_stream_zip_entry(ctx, archive, entry, take, &part), true;
        }).value)
        return "";
    if (isNew) {
        readFacts(ctx, der_from(part.text).data, part.text.size(), &known->facts);
        known->looked_into = true;
    }
    return part.digest.finish();
}

int ofd_digest_part(fz_context *ctx, ofd_document *doc, ofd_provider *provider, const std::string &method,
    const ofd_saved_part &part, std::string *digest)
{
    const EVP_MD *known_method = digest_method(method);
    if (const ofd_zip_entry *entry = known_method ? part.unchanged : nullptr) {
        KnownPart *known = knownPart(ctx, doc, entry);
        // Without a slot the result goes straight into the caller's string. An empty slot means
        // not yet known or not readable, and both lead to another reading.
        std::string *const kept = known ? &known->digests[known_method] : digest;
        *kept = known && !kept->empty() ? *kept : digestEntry(ctx, doc->archive, entry, method, known);
        *digest = *kept;
        return digest->empty() ? OFD_ERROR_NO_PART : 0;
    }
    // Reached for changed parts, and for unchanged ones when only the provider may know the
    // method. The whole part is then held in memory.
    fz_buffer *buffer = ofd_read_entry_buffer(ctx, doc, part.path().c_str());
    if (!buffer)
        return OFD_ERROR_NO_PART;
    unsigned char *data = nullptr;
    const size_t length = fz_buffer_storage(ctx, buffer, &data);
    const int code = ofd_digest_bytes(provider, method, { data, length }, digest);
    fz_drop_buffer(ctx, buffer);
    return code;
}

// ---- digests of many parts ----

void ofd_digest_ahead(
    fz_context *ctx, ofd_document *doc, const std::string &method, const std::vector<ofd_saved_part> &parts)
{
    const uint64_t worthThreads = 1 << 20, // bytes of all parts together
        mostInMemory = 16 << 20;           // XML parts are unpacked as a whole, by every thread at once
    const EVP_MD *known_method = digest_method(method);
    std::vector<std::pair<const ofd_zip_entry *, KnownPart *>> work; // only its thread touches it
    uint64_t size = 0;
    for (const ofd_saved_part &part : parts) {
        const ofd_zip_entry *entry = part.unchanged;
        KnownPart *known = known_method ? knownPart(ctx, doc, entry) : nullptr;
        // Adding an empty digest both claims the slot and tells whether it was taken: parts
        // already digested or listed twice fall out, so no two threads get the same slot. XML
        // above 16 MiB is left to ofd_digest_part.
        if (known && (entry->size <= mostInMemory || !ofd_is_xml_name(entry->name.c_str()))
            && known->digests.emplace(known_method, "").second) {
            work.emplace_back(entry, known);
            size += entry->size;
        }
    }
    // Below 1 MiB in all, the claimed slots stay empty and ofd_digest_part fills them when asked.
    if (size < worthThreads)
        return;
    std::sort(work.begin(), work.end(),
        [](const auto &a, const auto &b) { return a.first->offset < b.first->offset; });

    // The number of cores may be reported as 0, which counts as 1 here. With 8 threads, 640 parts
    // go out in steps of 640 / 64 = 10; 30 parts give 0, raised to 1, and 5000 give 78, cut to 32.
    const size_t count = work.size(), threads = std::clamp(std::thread::hardware_concurrency(), 1u, 8u),
                 step = std::clamp<size_t>(count / (threads * 8), 1, 32); // neighbours are read together
    std::atomic<size_t> next{ 0 };
    const auto digest = [&](fz_context *own, fz_archive *archive) {
        // Each fetch_add hands a range to one thread alone. A thread without an archive takes
        // none, so its share falls to the others.
        for (size_t from = 0; archive && (from = next.fetch_add(step)) < count;)
            for (size_t i = from; i < std::min(from + step, count); ++i)
                work[i].second->digests[known_method] = digestEntry(
                    own, archive, work[i].first, method, work[i].second);
    };
    // A helper needs a context and a reader of its own, as the caller goes on using the first ones
    // meanwhile.
    const auto help = [&] {
        fz_context *const own = kw_new_helper_context();
        fz_archive *const archive = own ? ofd_open_second_reader(own, doc->archive) : nullptr;
        digest(own, archive);
        fz_drop_archive(own, archive);
        fz_drop_context(own);
    };
    // The caller works too, hence one helper less. The helpers use this call's locals by reference
    // and must have ended before it returns.
    kw_share_work(threads - 1, help, [&] { digest(ctx, doc->archive); });
}

const ofd_zip_walk &ofd_walk_archive(fz_context *ctx, ofd_document *doc)
{
    // The optional tells a walk not yet made from one that found nothing. An archive without a
    // file gets an empty walk.
    std::optional<ofd_zip_walk> &walk = knownParts(ctx, doc)->walk;
    if (!walk)
        walk = isArchiveLasting(doc) ? ofd_walk_zip(ctx, doc->archive) : ofd_zip_walk();
    return *walk;
}

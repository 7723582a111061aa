/*
 * Answers questions about package parts, their digests and what their XML says, from a store that
 * hangs on the document and belongs to one archive. A part that is unchanged leads through its zip
 * entry to a KnownPart, which digestEntry and lookInto fill on the first question and later
 * questions only read. Changed parts, and documents whose archive has no file, are read through
 * the document each time. ofd_digest_ahead fills the same store from several threads, so that
 * ofd_digest_part then finds the digests there. The store is reached through knownParts, which
 * throws it away once doc->archive is another one.
 */
#include "engine/ofd/sign/known_parts.h"

#include "crypto/digest.h"
#include "engine/fitz/share_work.h"
#include "engine/fitz/zip_reader.h"
#include "engine/ofd/read/elements.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/page.h"
#include "engine/ofd/read/values.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <deque>

// The defaults also stand for a part that is not XML, is empty or could not be read.
struct PartWords {
    bool substitutes = false; // pictures for printers
    // Means "perhaps": noteWords also sets it where the head does not look like annotations, so it
    // says something of annotation files alone.
    bool tells_printing = false;
    int letter = 0;      // kw_xml_letter
    bool is_far = false; // it may draw from places that no page needs
};

// Digests and facts are filled independently: a part may have digests while looked_into is still
// false.
struct KnownPart {
    // One pair for each method asked so far, told apart by the pointer that digest_method returns.
    std::vector<std::pair<const EVP_MD *, std::string>> digests;
    // Stays false when the bytes could not be read, so the next question tries again.
    bool looked_into = false;
    bool is_root = false;
    PartWords words;
    std::vector<std::string> page_resources;
};

struct ofd_known_parts {
    fz_archive *archive;         // kept, so that no other one can have its address
    // A deque that grows at its end leaves its elements where they are, so pointers from knownPart
    // outlast the resize there.
    std::deque<KnownPart> parts; // by place
    bool walked = false;
    ofd_zip_walk walk;
    ofd_shown_list shown;
    ofd_kept_answers answers;
    std::unordered_map<std::string, ofd_stated_digests> stated; // by the signature's path
};

// Whatever was handed out of the store, such as the shown list, the answers or the walk, is
// dangling after this.
void ofd_drop_known_parts(fz_context *ctx, ofd_document *doc)
{
    if (doc->known_parts)
        fz_drop_archive(ctx, doc->known_parts->archive);
    delete doc->known_parts;
    doc->known_parts = nullptr;
}

// Makes the store on first use. When the archive was replaced, all that was known of the old one
// goes at once, since places and digests mean nothing for the new one.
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

// Decides whether anything is kept of single parts: where it is false, knownPart gives null and
// its callers read anew.
static bool isArchiveLasting(const ofd_document *doc) { return doc->archive && doc->archive->file; }

// One entry in another state than ENTRY_CLEAN is enough for false, even if the question at hand
// does not concern it.
bool ofd_is_as_archived(const ofd_document *doc)
{
    const auto isChanged = [](const ofd_entry *entry) { return entry->state != ENTRY_CLEAN; };
    return isArchiveLasting(doc) && std::none_of(doc->entries.begin(), doc->entries.end(), isChanged);
}

// Gives the place without asking whether the archive lasts or parts were changed, so the caller
// must judge whether the list in it still holds.
ofd_shown_list *ofd_kept_shown_list(fz_context *ctx, ofd_document *doc)
{
    return &knownParts(ctx, doc)->shown;
}

ofd_kept_answers *ofd_keep_answers(fz_context *ctx, ofd_document *doc)
{
    return &knownParts(ctx, doc)->answers;
}

// The answer is kept only while the whole package is as archived, because a question may look at
// any part. The pointer to the kept answers is held while the question runs, so the question must
// not replace doc->archive, which would free them.
bool ofd_ask_once(fz_context *ctx, ofd_document *doc, const char *name,
    bool (*question)(fz_context *ctx, ofd_document *doc))
{
    ofd_kept_answers *kept = ofd_is_as_archived(doc) ? ofd_keep_answers(ctx, doc) : nullptr;
    // The root keeps documents of one package apart: the same question about another active
    // document gets a key of its own.
    const std::string key = name + doc->active->doc_root;
    if (kept && kept->count(key))
        return kept->at(key);
    const bool answer = question(ctx, doc);
    if (kept)
        kept->emplace(key, answer);
    return answer;
}

ofd_stated_digests *ofd_keep_stated_digests(
    fz_context *ctx, ofd_document *doc, const std::string &signature_path)
{
    const bool lasts = isArchiveLasting(doc) && ofd_find_saved_part(doc, signature_path).unchanged;
    // The first call for a path makes an empty map, which looks the same as a signature that
    // states nothing. Pointers to the maps stay valid when others are added.
    return lasts ? &knownParts(ctx, doc)->stated[signature_path] : nullptr;
}

// The entry must come from doc->archive, as its place is the index here. Null for a changed part,
// which has no entry, and for an archive that does not last.
static KnownPart *knownPart(fz_context *ctx, ofd_document *doc, const ofd_zip_entry *entry)
{
    if (!entry || !isArchiveLasting(doc))
        return nullptr;
    std::deque<KnownPart> &parts = knownParts(ctx, doc)->parts;
    // Grows to the full count of the archive at once, so later calls find every place there.
    if (entry->place >= parts.size())
        parts.resize(size_t(fz_count_archive_entries(ctx, doc->archive)));
    return &parts[entry->place];
}

// ---- what parts say ----

static std::vector<std::string> namedResources(ofd_xml *page)
{
    // The names stay as the page writes them, not resolved against its folder; elements without
    // text are passed over.
    std::vector<std::string> names;
    for (ofd_xml *node = fz_xml_find_down(page, "PageRes"); node; node = fz_xml_find_next(node, "PageRes"))
        if (const char *name = kw_xml_get_text(node))
            names.emplace_back(name);
    return names;
}

// Both must be direct children of the root element; the same names deeper down do not count.
static bool isDocumentRoot(ofd_xml *root)
{
    return fz_xml_find_down(root, "CommonData") && fz_xml_find_down(root, "Pages");
}

// Expects the annotations of one page as direct children. A RectMask counts whatever its Print
// says.
static bool hasOneSidedAnnots(ofd_xml *annots)
{
    for (ofd_xml *node = fz_xml_down(annots); node; node = fz_xml_next(node)) {
        const char *subtype = fz_xml_att(node, "Subtype");
        if (ofd_is_false(fz_xml_att(node, "Print")) || (subtype && !strcmp(subtype, "RectMask")))
            return true;
    }
    return false;
}

static const int mostDigits = 8; // together: below that no place is lost

// Most parts are no annotations, and nobody asks these whether they tell about printing.
static void noteWords(const unsigned char *data, size_t length, PartWords *words)
{
    const char root[] = "PageAnnot";
    // If the name comes later than 400 bytes in, the part counts as no annotations and
    // tells_printing becomes true. That errs on the side of parsing it, not of passing over it.
    const bool mayBeAnnots = memmem(data, std::min<size_t>(length, 400), root, strlen(root));
    words->substitutes = kw_xml_may_mention(data, length, "Substitution");
    // The longest numbers are handed over in this variable beside the return value, so it is
    // cleared before the call and read right after; else numbers of an earlier part would count
    // here.
    ofd_longest_numbers = {};
    words->letter = kw_xml_by_the_letter(data, length, OFD_NAMESPACE_HOST, ofd_schema);
    // With 5 digits in a matrix and 3 in a place the sum is 8 and the part is not far; with 5 and
    // 4 it is 9 and is.
    words->is_far = ofd_longest_numbers.matrix + ofd_longest_numbers.place > mostDigits;
    words->tells_printing = !mayBeAnnots || kw_xml_may_mention(data, length, "Print")
        || kw_xml_may_mention(data, length, "RectMask");
}

// Few parts need to be parsed for this, and of pages the head is enough.
static void lookInto(fz_context *ctx, const unsigned char *data, size_t length, KnownPart *known)
{
    // Set before anything is parsed: a part that cannot be parsed keeps empty facts and is not
    // tried again.
    known->looked_into = true;
    noteWords(data, length, &known->words);
    // The scan has already seen whether the element occurs, so most parts get by without a tree.
    // If the head alone cannot be parsed, the whole part is.
    if (known->words.letter & XML_HAS_PAGE_RES) {
        ofd_xml *page = ofd_parse_page_head(ctx, data, length, "PageRes");
        page = page ? page : ofd_parse_bytes(ctx, data, length);
        known->page_resources = namedResources(page);
        kw_drop_xml_tree(ctx, page);
    }
    // The mention only makes parsing worthwhile; the tree decides, as Pages must be there too.
    if (known->words.letter & XML_HAS_COMMON_DATA) {
        ofd_xml *root = ofd_parse_bytes(ctx, data, length);
        known->is_root = isDocumentRoot(root);
        kw_drop_xml_tree(ctx, root);
    }
}

// Also of changed parts.
static KnownPart readFacts(fz_context *ctx, ofd_document *doc, const std::string &path)
{
    // The words are not filled in here: callers take the resources or is_root, and wordsOf reads
    // changed parts by itself.
    KnownPart facts;
    ofd_entry *entry = ofd_is_xml_name(path.c_str()) ? ofd_read_entry(ctx, doc, path.c_str()) : nullptr;
    if (entry) {
        facts.page_resources = namedResources(entry->xml);
        facts.is_root = isDocumentRoot(entry->xml);
    }
    ofd_drop_entry(ctx, entry);
    return facts;
}

// Null means that nothing is kept of the part, and the caller has to read it through the document.
// If only reading the bytes fails, the result is not null but has its defaults.
static const KnownPart *lookedInto(fz_context *ctx, ofd_document *doc, const ofd_zip_entry *entry)
{
    KnownPart *known = entry && ofd_is_xml_name(entry->name.c_str()) ? knownPart(ctx, doc, entry) : nullptr;
    fz_buffer *bytes = known && !known->looked_into ? ofd_read_archive_part(ctx, doc, entry->name.c_str())
                                                    : nullptr;
    if (bytes) {
        unsigned char *data = nullptr;
        const size_t length = fz_buffer_storage(ctx, bytes, &data);
        lookInto(ctx, data, length, known);
        fz_drop_buffer(ctx, bytes);
    }
    return known;
}

std::vector<std::string> ofd_page_resources(fz_context *ctx, ofd_document *doc, const std::string &path)
{
    const KnownPart *known = lookedInto(ctx, doc, ofd_find_saved_part(doc, path).unchanged);
    return known ? known->page_resources : readFacts(ctx, doc, path).page_resources;
}

bool ofd_is_document_root(fz_context *ctx, ofd_document *doc, const ofd_saved_part &part)
{
    const KnownPart *known = lookedInto(ctx, doc, part.unchanged);
    return known ? known->is_root : readFacts(ctx, doc, part.path()).is_root;
}

// Returns a copy, because the words of a changed part live only in this call.
static PartWords wordsOf(fz_context *ctx, ofd_document *doc, const std::string &path)
{
    if (const KnownPart *known = lookedInto(ctx, doc, ofd_find_saved_part(doc, path).unchanged))
        return known->words;
    PartWords words;
    fz_buffer *bytes = ofd_is_xml_name(path.c_str()) ? ofd_read_entry_buffer(ctx, doc, path.c_str())
                                                     : nullptr;
    unsigned char *data = nullptr;
    const size_t length = bytes ? fz_buffer_storage(ctx, bytes, &data) : 0;
    if (length)
        noteWords(data, length, &words);
    fz_drop_buffer(ctx, bytes);
    return words;
}

bool ofd_may_substitute(fz_context *ctx, ofd_document *doc, const std::string &path)
{
    return wordsOf(ctx, doc, path).substitutes;
}

bool ofd_may_draw_far(fz_context *ctx, ofd_document *doc, const std::string &path)
{
    return wordsOf(ctx, doc, path).is_far;
}

int ofd_part_by_the_letter(fz_context *ctx, ofd_document *doc, const std::string &path)
{
    return wordsOf(ctx, doc, path).letter;
}

// The cheap search for words comes first. An annotation file that mentions neither Substitution,
// Print nor RectMask is answered with false and never parsed. A possible substitution is enough
// for true once the part can be read.
bool ofd_has_one_sided_annots(fz_context *ctx, ofd_document *doc, const std::string &path)
{
    const PartWords words = wordsOf(ctx, doc, path);
    ofd_entry *entry = words.substitutes || words.tells_printing ? ofd_read_entry(ctx, doc, path.c_str())
                                                                 : nullptr;
    const bool found = entry && (words.substitutes || hasOneSidedAnnots(entry->xml));
    ofd_drop_entry(ctx, entry);
    return found;
}

// ---- digests ----

int ofd_digest_bytes(ofd_provider *provider, const std::string &method, der_bytes bytes, std::string *digest)
{
    *digest = digest_of(method, bytes);
    // An empty result of digest_of means that the engine does not know the method; only then is
    // the provider asked, and its code returned.
    return digest->empty() ? provider->digest(method, bytes.text(), digest) : 0;
}

static void digestPiece(void *digest, const unsigned char *data, size_t length)
{
    static_cast<message_digest *>(digest)->update(data, length);
}

// Turns an exception into false. The digest has then taken in some of the bytes and must not be
// finished.
static bool digestInPieces(
    fz_context *ctx, fz_archive *archive, const ofd_zip_entry *entry, message_digest *digest)
{
    bool done = true;
    fz_var(done);
    fz_try(ctx) ofd_stream_zip_entry(ctx, archive, entry, digestPiece, digest);
    fz_catch(ctx)
    {
        fz_warn(ctx, "cannot digest %s: %s", entry->name.c_str(), fz_caught_message(ctx));
        done = false;
    }
    return done;
}

// The pointer goes into a vector and holds only until the next digest is added to the same part.
static std::string *findDigest(KnownPart *known, const EVP_MD *method)
{
    if (known)
        for (auto &digest : known->digests)
            if (digest.first == method)
                return &digest.second;
    return nullptr;
}

static fz_buffer *readWhole(fz_context *ctx, fz_archive *archive, const ofd_zip_entry *entry)
{
    fz_buffer *bytes = nullptr;
    fz_var(bytes);
    fz_try(ctx) bytes = ofd_read_zip_entry(ctx, archive, entry);
    fz_catch(ctx)
    {
        fz_warn(ctx, "cannot digest %s: %s", entry->name.c_str(), fz_caught_message(ctx));
        bytes = nullptr;
    }
    return bytes;
}

// Who asks for the digest of an XML part will ask next what it says: it is read once for both.
static std::string digestEntry(fz_context *ctx, fz_archive *archive, const ofd_zip_entry *entry,
    const std::string &method, KnownPart *known)
{
    message_digest running(method);
    // Pieces suffice when no facts are wanted: the part has no place in the store, was looked into
    // before or is not XML. A failure gives an empty string, which callers take as "no digest".
    if (!known || known->looked_into || !ofd_is_xml_name(entry->name.c_str()))
        return digestInPieces(ctx, archive, entry, &running) ? running.finish() : "";
    fz_buffer *bytes = readWhole(ctx, archive, entry);
    if (!bytes)
        return "";
    unsigned char *data = nullptr;
    const size_t length = fz_buffer_storage(ctx, bytes, &data);
    running.update(data, length);
    lookInto(ctx, data, length, known);
    fz_drop_buffer(ctx, bytes);
    return running.finish();
}

int ofd_digest_part(fz_context *ctx, ofd_document *doc, ofd_provider *provider, const std::string &method,
    const ofd_saved_part &part, std::string *digest)
{
    const EVP_MD *known_method = digest_method(method);
    // The stored entry is used directly only if the engine knows the method. Otherwise the part is
    // read whole through the document, since the provider wants all bytes at once, and its digest
    // is not kept.
    if (const ofd_zip_entry *entry = known_method ? part.unchanged : nullptr) {
        KnownPart *known = knownPart(ctx, doc, entry);
        const std::string *earlier = findDigest(known, known_method);
        *digest = earlier ? *earlier : digestEntry(ctx, doc->archive, entry, method, known);
        // Failures are not kept, so the next call tries the part again.
        if (known && !earlier && !digest->empty())
            known->digests.emplace_back(known_method, *digest);
        return digest->empty() ? OFD_ERROR_NO_PART : 0;
    }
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

namespace {

const uint64_t worthThreads = 1 << 20;  // bytes of all parts together
// With 8 threads the XML held at once stays within 8 * 16 = 128 MiB. Larger XML parts are left to
// ofd_digest_part.
const uint64_t mostInMemory = 16 << 20; // XML parts are unpacked as a whole, by every thread at once
const unsigned mostThreads = 8;

struct PartToDigest {
    const ofd_zip_entry *entry;
    KnownPart *known; // only the thread that digests the part touches it
};

// Lies on the stack of ofd_digest_ahead and refers to its method, so no thread may use it after
// that returns. While threads run, only next changes.
struct SharedWork {
    fz_archive *archive;
    const std::string &method;
    std::vector<PartToDigest> parts;
    size_t step; // parts that a thread takes at once: neighbours are read together
    std::atomic<size_t> next{ 0 };
};

} // namespace

static void digestShare(fz_context *ctx, fz_archive *archive, SharedWork *work)
{
    const EVP_MD *method = digest_method(work->method);
    const size_t count = work->parts.size();
    // fetch_add gives each range to one thread. With 7 parts and a step of 3 the ranges start at
    // 0, 3 and 6, the last holding one part; whoever gets 9 stops.
    for (size_t from = 0; (from = work->next.fetch_add(work->step)) < count;)
        for (size_t i = from; i < std::min(from + work->step, count); ++i) {
            const PartToDigest &part = work->parts[i];
            std::string digest = digestEntry(ctx, archive, part.entry, work->method, part.known);
            if (!digest.empty()) // else whoever needs it finds out why
                part.known->digests.emplace_back(method, std::move(digest));
        }
}

// What a further thread does.
static void helpDigesting(SharedWork *work)
{
    // A context and a reader must not be shared between threads, so each helper opens its own. If
    // it cannot, it takes nothing from the counter and the other threads do all the parts.
    fz_context *ctx = kw_new_helper_context();
    if (!ctx)
        return;
    fz_archive *archive = ofd_open_second_reader(ctx, work->archive);
    if (archive)
        digestShare(ctx, archive, work);
    fz_drop_archive(ctx, archive);
    fz_drop_context(ctx);
}

// Only saves time: errors are not reported, and a part left out here is digested when
// ofd_digest_part asks for it.
void ofd_digest_ahead(
    fz_context *ctx, ofd_document *doc, const std::string &method, const std::vector<ofd_saved_part> &parts)
{
    const EVP_MD *known_method = digest_method(method);
    if (!known_method || !isArchiveLasting(doc))
        return;
    SharedWork work = { doc->archive, method, {}, 1 };
    uint64_t size = 0;
    for (const ofd_saved_part &part : parts) {
        const ofd_zip_entry *entry = part.unchanged;
        // Called before any thread starts, so the store is made and grown by this thread alone.
        // Null covers changed parts too, and must be tested before entry->size is read.
        KnownPart *known = knownPart(ctx, doc, entry);
        if (!known || findDigest(known, known_method)
            || (entry->size > mostInMemory && ofd_is_xml_name(entry->name.c_str())))
            continue;
        work.parts.push_back({ entry, known });
        size += entry->size;
    }
    if (size < worthThreads)
        return;
    // The order of the file lets a thread read neighbours together, and puts a part that was
    // listed twice side by side, as std::unique needs. Without removing it, two threads could
    // write to one KnownPart.
    const auto before = [](const PartToDigest &a, const PartToDigest &b) {
        return a.entry->offset < b.entry->offset;
    };
    const auto same = [](const PartToDigest &a, const PartToDigest &b) { return a.entry == b.entry; };
    std::sort(work.parts.begin(), work.parts.end(), before);
    work.parts.erase(std::unique(work.parts.begin(), work.parts.end(), same), work.parts.end());

    // hardware_concurrency may return 0 when the number is unknown, hence the lower bound.
    const unsigned count = std::clamp(std::thread::hardware_concurrency(), 1u, mostThreads);
    // Aims at about 8 turns for each thread, so that one with large parts does not hold up the
    // end. With 8 threads, 640 parts give a step of 10, 20 parts give 0, raised to 1, and 5000
    // give 78, cut to 32.
    work.step = std::clamp<size_t>(work.parts.size() / (count * 8), 1, 32);
    // The calling thread takes a share with its own context and archive, so one helper fewer is
    // asked for.
    kw_share_work(
        count - 1, [&] { helpDigesting(&work); }, [&] { digestShare(ctx, doc->archive, &work); });
}

// The file is walked once for each archive. Without a lasting archive the walk keeps its default
// values, and the reference holds until the store is dropped.
const ofd_zip_walk &ofd_walk_archive(fz_context *ctx, ofd_document *doc)
{
    ofd_known_parts *known = knownParts(ctx, doc);
    if (!known->walked && isArchiveLasting(doc))
        known->walk = ofd_walk_zip(ctx, doc->archive);
    known->walked = true;
    return known->walk;
}

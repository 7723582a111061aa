#include "engine/ofd/sign/coverage.h"

#include "crypto/base64.h"
#include "crypto/ses.h"
#include "engine/ofd/read/custom_data.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/paths.h"
#include "engine/ofd/sign/known_parts.h"
#include "engine/ofd/sign/other_readings.h"
#include "engine/ofd/sign/parts.h"
#include "engine/table/kwpw_ops.h"

#include <algorithm>
#include <cstring>
#include <unordered_map>

// ---- digests ----

static bool isDigest(const std::string &digest, const char *stated)
{
    const auto digits = reinterpret_cast<const unsigned char *>(digest.data());
    if (base64_standard_encode(digits, digest.size()) == stated) // else it may be written in another way
        return !digest.empty();
    std::vector<unsigned char> bytes;
    return base64_standard_decode(stated, &bytes)
        && der_bytes{ bytes.data(), bytes.size() } == der_from(digest);
}

struct Reference {
    const char *file, *value; // as they are stated
};

// Nearly always the part has the stated name.
static ofd_saved_part findStatedPart(
    fz_context *ctx, ofd_document *doc, const std::string &path, const char *file, bool as_archived)
{
    const ofd_zip_entry *entry = as_archived && *file == '/' ? ofd_find_archive_entry(doc->archive, file)
                                                             : nullptr;
    return entry ? ofd_saved_part{ "", entry }
                 : ofd_find_saved_part(doc, ofd_referenced_part(ctx, doc, path, file));
}

// Answers what speaks against it; the code is 0 where nothing does.
static kw_found checkReference(fz_context *ctx, ofd_document *doc, ofd_provider *provider,
    const std::string &path, const Reference &reference, const ofd_saved_part &part,
    const std::string &method, ofd_covered_parts *covered)
{
    // Some programs name a part several times.
    const bool hasOneName = part.unchanged && part.unchanged->stored_name.empty();
    const auto [place, isNew] = covered->emplace(hasOneName
            ? "/" + part.unchanged->name
            : ofd_part_name(doc, ofd_referenced_part(ctx, doc, path, reference.file)),
        std::string());
    const int code = isNew ? ofd_digest_part(ctx, doc, provider, method, part, &place->second) : 0;
    const bool isLocked = doc->encryption_state == KWPW_PAGES_PROTECTED && !doc->encryption;
    if (code) {
        covered->erase(place);
        return code == SIGN_PROVIDER_FAILED ? kw_found{ SES_UNSUPPORTED, "摘要算法未知：" + method }
            : code == OFD_ERROR_NO_PART && isLocked ? kw_found{ PART_LOCKED, "", reference.file }
                                                    : kw_found{ code, "文件缺失或无法读取", reference.file };
    }
    return { isDigest(place->second, reference.value) ? 0 : int(KWPW_PART_CHANGED), "内容与签章时不同",
        reference.file };
}

void ofd_check_references(fz_context *ctx, ofd_document *doc, ofd_provider *provider, const std::string &path,
    ofd_xml *references, ofd_covered_parts *covered, kw_findings *found)
{
    const std::string method = ofd_check_method(references);
    ofd_xml *node = fz_xml_find_down(references, "Reference");
    if (!node)
        found->push_back({ OFD_ERROR_NO_ENTRY });
    if (ofd_walk_archive(ctx, doc).twins)
        found->push_back({ KWPW_PART_CHANGED, "文件中有两个同名的部分，内容不同" });
    std::vector<Reference> stated;
    std::vector<ofd_saved_part> parts;
    const bool asArchived = ofd_is_as_archived(doc);
    for (; node; node = fz_xml_find_next(node, "Reference")) {
        const Reference reference = { fz_xml_att(node, "FileRef"),
            kw_xml_get_text(fz_xml_find_down(node, "CheckValue")) };
        if (!reference.file || !reference.value)
            found->push_back({ OFD_ERROR_NO_NODE });
        else if (*reference.file == '/' && strstr(reference.file, "/../"))
            found->push_back({ KWPW_PART_CHANGED, "不是文件中的部分", reference.file });
        else {
            stated.push_back(reference);
            parts.push_back(findStatedPart(ctx, doc, path, reference.file, asArchived));
        }
        if (kw_any_wrong(*found))
            return;
    }
    // Later signatures cover the files of those before them.
    for (const ofd_signature *signature : doc->signatures) {
        const std::string folder = ofd_path_folder(signature->path);
        for (const std::string &file : { signature->path, folder + "Seal.esl", folder + "SignedValue.dat" })
            parts.push_back(ofd_find_saved_part(doc, file));
    }
    ofd_digest_ahead(ctx, doc, method, parts);
    const size_t most = 20; // nobody reads more
    for (size_t i = 0; i < stated.size() && found->size() < most; ++i) {
        kw_found one = checkReference(ctx, doc, provider, path, stated[i], parts[i], method, covered);
        if (one.code)
            found->push_back(std::move(one));
    }
}

// ---- what is left open ----

// OFD.xml says which document is shown, together with the file of its current version.
static bool coversChoice(fz_context *ctx, ofd_document *doc, const ofd_covered_parts &covered)
{
    const pagewell *body = doc->active;
    if (!covered.count("/OFD.xml") || body->current_version < 0)
        return covered.count("/OFD.xml");
    const ofd_version &version = body->versions[size_t(body->current_version)];
    const std::string path = ofd_part_path(ctx, doc, "/", version.base_loc.c_str());
    return covered.count(ofd_part_name(doc, path)) || !ofd_has_part(ctx, doc, path);
}

static bool coversOtherRoot(fz_context *ctx, ofd_document *doc, const ofd_covered_parts &covered)
{
    const std::string root = ofd_part_name(doc, doc->active->doc_root);
    return std::any_of(covered.begin(), covered.end(), [&](const auto &part) {
        return part.first != root && ofd_is_document_root(ctx, doc, ofd_find_saved_part(doc, part.first));
    });
}

// Page numbers are free for anybody who writes a document of his own around the signed parts. Where the
// signature names no document, its seal stands on a page that is signed.
static bool isSealedElsewhere(
    fz_context *ctx, ofd_document *doc, const ofd_covered_parts &covered, const ofd_signature *signature)
{
    std::unordered_set<int> sealed;
    for (const ofd_page_signature &stamp : signature->stamps)
        sealed.insert(stamp.page_id);
    const auto isOpen = [&](const fixpage *page) { // several pages may share a number
        return sealed.count(page->id) && !covered.count(ofd_part_name(doc, page->path));
    };
    return std::any_of(doc->pages.begin(), doc->pages.end(), isOpen)
        || (!covered.count(ofd_part_name(doc, doc->active->doc_root)) && coversOtherRoot(ctx, doc, covered));
}

static std::string openPartsText(int open)
{
    std::vector<std::string> parts;
    if (open & KWPW_OPEN_ANNOTATIONS)
        parts.emplace_back("批注");
    if (open & KWPW_OPEN_ATTACHMENTS)
        parts.emplace_back("附件");
    if (open & KWPW_OPEN_TAGS)
        parts.emplace_back("语义标签");
    std::string text;
    for (size_t i = 0; i < parts.size(); ++i)
        text += (i == 0 ? "" : i + 1 < parts.size() ? "、" : "和") + parts[i];
    return text;
}

void ofd_judge_coverage(
    fz_context *ctx, ofd_document *doc, const ofd_covered_parts &covered, ofd_signature *signature)
{
    const ofd_shown_parts &shown = ofd_list_shown_parts(ctx, doc);
    const std::string *openPart[PART_PAGE + 1] = {};
    bool coversPage = false;
    for (const auto &[name, role] : shown) {
        if (covered.count(name))
            coversPage = coversPage || role == PART_PAGE;
        else if ((role == PART_ANNOTATION || !openPart[role]) && ofd_has_part(ctx, doc, name)) {
            openPart[role] = &name;
            if (role == PART_ANNOTATION)
                signature->open_annotations.insert(name);
        }
    }
    signature->coverage_known = true;
    const bool coversInformation = covered.count("/OFD.xml");
    signature->open_parts = (openPart[PART_ANNOTATION] ? KWPW_OPEN_ANNOTATIONS : 0)
        | (openPart[PART_ATTACHMENT] ? KWPW_OPEN_ATTACHMENTS : 0) | (openPart[PART_TAGS] ? KWPW_OPEN_TAGS : 0)
        | (coversInformation ? 0 : KWPW_OPEN_INFORMATION)
        | (coversInformation || ofd_count_custom_data(ctx, doc) < 1 ? 0 : KWPW_OPEN_DATA);
    const std::string *open = openPart[openPart[PART_PAGE] ? PART_PAGE : PART_CONTENT];
    const bool whole = !open && !ofd_archive_is_undecided(doc->archive);
    const auto coversOther = [&] { return coversOtherRoot(ctx, doc, covered); };
    kw_findings *found = &signature->findings;
    // Whoever may change the choice could have another of the covered documents shown in place of this one.
    if (!whole && (!coversPage || isSealedElsewhere(ctx, doc, covered, signature)))
        found->push_back({ (doc->bodies.size() > 1 || doc->active->versions.size() > 1) && coversOther()
                ? OTHER_VERSION
                : OTHER_DOCUMENT });
    else if (!whole || (!coversChoice(ctx, doc, covered) && coversOther()))
        found->push_back({ PARTLY_COVERED, open ? "不受该签章保护" : "", open ? *open : "" });
    if (ofd_has_other_reading(ctx, doc))
        found->push_back({ OTHER_READING });
    if (const std::string parts = openPartsText(signature->open_parts); !parts.empty())
        found->push_back({ PARTS_OPEN, parts });
}

static bool hasOpenAnnots(fz_context *ctx, ofd_document *doc, const std::string &path)
{
    const std::string name = path.empty() ? path : ofd_part_name(doc, path);
    const auto &all = doc->signatures;
    // A signature that is not good protects nothing. Nor do strangers, who may have come later, where
    // somebody has signed who is known.
    const bool anyFriend = std::any_of(all.begin(), all.end(),
        [](const ofd_signature *one) { return one->coverage_known && !one->by_stranger; });
    bool known = false;
    for (const ofd_signature *signature : all) {
        if (!signature->coverage_known || (signature->by_stranger && anyFriend))
            continue;
        known = true;
        if (!signature->open_annotations.count(name))
            return false;
    }
    if (path.empty() || !known)
        return false;
    ofd_entry *entry = ofd_read_entry(ctx, doc, path.c_str());
    const bool any = entry && fz_xml_find_down(entry->xml, "Annot");
    ofd_drop_entry(ctx, entry);
    return any;
}

int ofd_list_open_annots(fz_context *ctx, ofd_document *doc, std::vector<int> *pages)
{
    if (doc->signatures.empty())
        return int(pages->size());
    auto paths = ofd_list_annot_paths(ctx, doc);
    for (const fixpage *page : doc->pages)
        if (hasOpenAnnots(ctx, doc, paths[page->id]))
            pages->push_back(page->number);
    return int(pages->size());
}

// ---- what must not change ----

struct FoundDigest {
    int code;
    std::string digest;
};
using FoundDigests = std::unordered_map<std::string, FoundDigest>; // by path and method

static bool fitsPart(fz_context *ctx, ofd_document *doc, const std::string &path, const std::string &method,
    const char *value, FoundDigests *digests)
{
    const auto [found, isNew] = digests->emplace(path + '\n' + method, FoundDigest());
    ofd_provider none(nullptr);
    if (isNew)
        found->second.code = ofd_digest_part(
            ctx, doc, &none, method, ofd_find_saved_part(doc, path), &found->second.digest);
    const auto &[code, digest] = found->second;
    return code == SIGN_PROVIDER_FAILED || (!code && isDigest(digest, value)); // when in doubt, it does
}

// By the part's one name; the first one that a signature states counts.
static void readStatedDigests(
    fz_context *ctx, ofd_document *doc, const ofd_signature *signature, ofd_stated_digests *sought)
{
    ofd_entry *entry = ofd_read_entry(ctx, doc, signature->path.c_str());
    ofd_xml *info = entry ? fz_xml_find_down(entry->xml, "SignedInfo") : nullptr;
    ofd_xml *references = fz_xml_find_down(info, "References");
    for (ofd_xml *node = fz_xml_find_down(references, "Reference"); node;
         node = fz_xml_find_next(node, "Reference")) {
        const char *file = fz_xml_att(node, "FileRef");
        const char *value = kw_xml_get_text(fz_xml_find_down(node, "CheckValue"));
        const auto found = file && value
            ? sought->find(ofd_part_name(doc, ofd_referenced_part(ctx, doc, signature->path, file)))
            : sought->end();
        if (found != sought->end() && !found->second.is_stated)
            found->second = { true, ofd_check_method(references), value };
    }
    ofd_drop_entry(ctx, entry);
}

// What is asked of all signatures when a window opens and before the first change: one reading finds it all.
static std::vector<std::string> partsAskedFirst(const ofd_document *doc)
{
    const auto *body = doc->active;
    std::vector<std::string> paths = { "/OFD.xml", body->doc_root, body->signatures, body->annotations };
    for (const std::string &file : body->resource_files())
        paths.push_back(file);
    return paths;
}

static bool coversOneOf(fz_context *ctx, ofd_document *doc, const ofd_signature *signature,
    const std::vector<std::string> &paths, FoundDigests *digests)
{
    const size_t few = 8; // windows ask for those with every change
    ofd_stated_digests *kept = paths.size() <= few ? ofd_keep_stated_digests(ctx, doc, signature->path)
                                                   : nullptr;
    ofd_stated_digests stated;
    bool known = kept;
    for (const std::string &path : paths) {
        const std::string name = ofd_part_name(doc, path);
        known = known && kept->count(name);
        stated[name] = known ? kept->at(name) : ofd_stated_digest();
    }
    if (!known) {
        for (auto &[name, digest] : stated)
            digest = {};
        for (const std::string &path : kept ? partsAskedFirst(doc) : std::vector<std::string>())
            if (!path.empty())
                stated[ofd_part_name(doc, path)] = {};
        readStatedDigests(ctx, doc, signature, &stated);
    }
    if (kept)
        kept->insert(stated.begin(), stated.end());
    return std::any_of(paths.begin(), paths.end(), [&](const std::string &path) {
        const ofd_stated_digest &digest = stated[ofd_part_name(doc, path)];
        return digest.is_stated && fitsPart(ctx, doc, path, digest.method, digest.value.c_str(), digests);
    });
}

bool ofd_closes_document(fz_context *ctx, ofd_document *doc, const ofd_signature *signature)
{
    FoundDigests digests;
    return coversOneOf(ctx, doc, signature, { doc->active->signatures }, &digests);
}

bool ofd_is_sealed(fz_context *ctx, ofd_document *doc, const std::vector<std::string> &paths)
{
    const auto isThere = [&](const std::string &path) { return ofd_has_part(ctx, doc, path); };
    if (std::none_of(paths.begin(), paths.end(), isThere)) // else every signature would be read in vain
        return false;
    FoundDigests digests;
    return std::any_of(doc->signatures.begin(), doc->signatures.end(),
        [&](const ofd_signature *signature) { return coversOneOf(ctx, doc, signature, paths, &digests); });
}

static bool fitsAll(fz_context *ctx, ofd_document *doc, const ofd_signature *signature)
{
    ofd_entry *entry = ofd_read_entry(ctx, doc, signature->path.c_str());
    ofd_provider none(nullptr);
    ofd_covered_parts covered;
    kw_findings found;
    ofd_check_references(ctx, doc, &none, signature->path,
        fz_xml_find_down(fz_xml_find_down(entry ? entry->xml : nullptr, "SignedInfo"), "References"),
        &covered, &found);
    ofd_drop_entry(ctx, entry);
    return !kw_any_wrong(found); // when in doubt, it does
}

bool ofd_is_held(fz_context *ctx, ofd_document *doc, const std::vector<std::string> &paths)
{
    FoundDigests digests;
    return std::any_of(doc->signatures.begin(), doc->signatures.end(), [&](const ofd_signature *signature) {
        return coversOneOf(ctx, doc, signature, paths, &digests) && fitsAll(ctx, doc, signature);
    });
}

bool ofd_are_annots_sealed(fz_context *ctx, ofd_document *doc)
{
    const ofd_shown_parts &shown = ofd_list_shown_parts(ctx, doc);
    std::vector<std::string> changing;
    for (const auto &[name, role] : shown)
        if (role == PART_ANNOTATION)
            changing.push_back(name);
    if (changing.empty()) // the document has to name their list first
        changing.push_back(doc->active->doc_root);
    return ofd_is_sealed(ctx, doc, changing);
}

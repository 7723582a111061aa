#include "engine/ofd/sign/verify.h"

#include "crypto/base64.h"
#include "crypto/ses.h"
#include "engine/ofd/read/bodies.h"
#include "engine/ofd/read/custom_data.h"
#include "engine/ofd/read/document_xml.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/paths.h"
#include "engine/ofd/sign/known_parts.h"
#include "engine/ofd/sign/other_readings.h"
#include "engine/ofd/sign/parts.h"
#include "engine/table/kwpw_ops.h"

#include <algorithm>
#include <cstring>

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
    std::string path;
};

// Answers what speaks against it; the code is 0 where nothing does.
static kw_found checkReference(fz_context *ctx, ofd_document *doc, ofd_provider *provider,
    const Reference &reference, const std::string &method, ofd_covered_parts *covered)
{
    // Some programs name a part several times.
    const auto [place, isNew] = covered->emplace(ofd_part_name(doc, reference.path), std::string());
    const int code = isNew ? ofd_digest_part(
                         ctx, doc, provider, method, ofd_find_saved_part(doc, reference.path), &place->second)
                           : 0;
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

static ofd_xml *referencesOf(ofd_entry *signature)
{
    return fz_xml_find_down(
        fz_xml_find_down(signature ? signature->xml : nullptr, "SignedInfo"), "References");
}

void ofd_check_references(fz_context *ctx, ofd_document *doc, ofd_provider *provider, const std::string &path,
    ofd_covered_parts *covered, kw_findings *found)
{
    ofd_entry *entry = ofd_read_entry(ctx, doc, path.c_str());
    ofd_xml *references = referencesOf(entry), *node = fz_xml_find_down(references, "Reference");
    const std::string method = ofd_check_method(references);
    if (!node)
        found->push_back({ OFD_ERROR_NO_ENTRY });
    if (ofd_walk_archive(ctx, doc).twins)
        found->push_back({ KWPW_PART_CHANGED, "文件中有两个同名的部分，内容不同" });
    std::vector<Reference> stated;
    std::vector<ofd_saved_part> parts;
    for (; node && !kw_any_wrong(*found); node = fz_xml_find_next(node, "Reference")) {
        Reference reference = { fz_xml_att(node, "FileRef"),
            kw_xml_get_text(fz_xml_find_down(node, "CheckValue")), "" };
        if (!reference.file || !reference.value)
            found->push_back({ OFD_ERROR_NO_NODE });
        else if (*reference.file == '/' && strstr(reference.file, "/../"))
            found->push_back({ KWPW_PART_CHANGED, "不是文件中的部分", reference.file });
        else {
            reference.path = ofd_referenced_part(ctx, doc, path, reference.file);
            parts.push_back(ofd_find_saved_part(doc, reference.path));
            stated.push_back(std::move(reference));
        }
    }
    // Later signatures cover the files of those before them.
    for (const ofd_signature *signature : doc->signatures) {
        const std::string folder = ofd_path_folder(signature->path);
        for (const std::string &file : { signature->path, folder + "Seal.esl", folder + "SignedValue.dat" })
            parts.push_back(ofd_find_saved_part(doc, file));
    }
    ofd_digest_ahead(ctx, doc, method, parts);
    const size_t most = 20; // nobody reads more
    for (const Reference &reference : stated) {
        kw_found one = checkReference(ctx, doc, provider, reference, method, covered);
        if (one.code && found->size() < most)
            found->push_back(std::move(one));
    }
    ofd_drop_entry(ctx, entry);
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

static std::vector<std::string> pagesBelow(fz_context *ctx, ofd_document *doc, const std::string &root)
{
    ofd_entry *entry = ofd_read_entry(ctx, doc, root.c_str());
    std::vector<std::string> pages;
    for (ofd_xml *page : ofd_page_elements(fz_xml_find_down(entry ? entry->xml : nullptr, "Pages")))
        if (const char *location = fz_xml_att(page, "BaseLoc"))
            pages.push_back(ofd_part_name(doc, ofd_part_path(ctx, doc, ofd_path_folder(root), location)));
    ofd_drop_entry(ctx, entry);
    return pages;
}

// What the pages below this root draw with, beside their own parts: whoever exchanges it exchanges them.
static std::set<std::string> looksBelow(fz_context *ctx, ofd_document *doc, const std::string &root)
{
    ofd_entry *entry = ofd_read_entry(ctx, doc, root.c_str());
    ofd_xml *common = fz_xml_find_down(entry ? entry->xml : nullptr, "CommonData");
    const auto textOf = [](ofd_xml *node) {
        const char *text = kw_xml_get_text(node);
        return std::string(text ? text : "");
    };
    const auto partAt = [&](const std::string &location) {
        return ofd_part_name(doc, ofd_part_path(ctx, doc, ofd_path_folder(root), location.c_str()));
    };
    std::string area = "area";
    for (const char *box : { "PhysicalBox", "ApplicationBox", "ContentBox", "BleedBox" })
        area += '\n' + textOf(fz_xml_find_down(fz_xml_find_down(common, "PageArea"), box));
    std::set<std::string> looks = { area, "colours " + textOf(fz_xml_find_down(common, "DefaultCS")) };
    for (const char *list : { "PublicRes", "DocumentRes" })
        for (ofd_xml *node = fz_xml_find_down(common, list); node; node = fz_xml_find_next(node, list))
            looks.insert(partAt(textOf(node)));
    for (ofd_xml *node = fz_xml_find_down(common, "TemplatePage"); node;
         node = fz_xml_find_next(node, "TemplatePage")) {
        const char *id = fz_xml_att(node, "ID"), *location = fz_xml_att(node, "BaseLoc");
        looks.insert(std::string(id ? id : "") + ' ' + partAt(location ? location : ""));
    }
    ofd_drop_entry(ctx, entry);
    return looks;
}

// Another version of this document, where one of the two has all pages of the other and then some. The seal
// stands in both, and speaks of its own.
static bool coversContinuedVersion(
    fz_context *ctx, ofd_document *doc, const ofd_covered_parts &covered, bool *looks_the_same)
{
    if (doc->active->versions.size() < 2 || covered.count(ofd_part_name(doc, doc->active->doc_root)))
        return false;
    const std::set<std::string> looks = looksBelow(ctx, doc, doc->active->doc_root);
    std::vector<std::string> shown;
    for (const fixpage *page : doc->pages)
        shown.push_back(ofd_part_name(doc, page->path));
    const std::vector<std::string> roots = ofd_version_roots(ctx, doc);
    return std::any_of(roots.begin(), roots.end(), [&](const std::string &root) {
        if (!covered.count(ofd_part_name(doc, root)))
            return false;
        const std::vector<std::string> pages = pagesBelow(ctx, doc, root);
        const size_t shared = std::min(pages.size(), shown.size());
        const std::set<std::string> signedLooks = looksBelow(ctx, doc, root);
        *looks_the_same = std::includes(looks.begin(), looks.end(), signedLooks.begin(), signedLooks.end());
        return shared > 0 && std::equal(pages.begin(), pages.begin() + long(shared), shown.begin());
    });
}

// Page numbers are free for anybody who writes a document of his own around the signed parts. Where the
// signature names no document, its seal stands on a page that is signed.
static bool isSealedElsewhere(fz_context *ctx, ofd_document *doc, const ofd_covered_parts &covered,
    const ofd_signature *signature, bool is_continued)
{
    std::unordered_set<int> sealed;
    for (const ofd_page_signature &stamp : signature->stamps)
        sealed.insert(stamp.page_id);
    const auto isOpen = [&](const fixpage *page) { // several pages may share a number
        return sealed.count(page->id) && !covered.count(ofd_part_name(doc, page->path));
    };
    return std::any_of(doc->pages.begin(), doc->pages.end(), isOpen)
        || (!is_continued && !covered.count(ofd_part_name(doc, doc->active->doc_root))
            && coversOtherRoot(ctx, doc, covered));
}

static std::string openPartsText(int open)
{
    static const std::pair<int, const char *> names[] = { { KWPW_OPEN_ANNOTATIONS, "批注" },
        { KWPW_OPEN_ATTACHMENTS, "附件" }, { KWPW_OPEN_TAGS, "语义标签" } };
    std::string text;
    for (const auto &[part, name] : names)
        if (open & part) {
            open &= ~part;
            text += (text.empty()                                             ? ""
                            : open & (KWPW_OPEN_ATTACHMENTS | KWPW_OPEN_TAGS) ? "、"
                                                                              : "和")
                + std::string(name);
        }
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
    bool looksTheSame = false;
    const bool isContinued = !whole && coversContinuedVersion(ctx, doc, covered, &looksTheSame);
    if (!whole && (!coversPage || isSealedElsewhere(ctx, doc, covered, signature, isContinued)))
        found->push_back({ (doc->bodies.size() > 1 || doc->active->versions.size() > 1) && coversOther()
                ? OTHER_VERSION
                : OTHER_DOCUMENT });
    else if (isContinued && looksTheSame)
        found->push_back({ CONTINUED_VERSION });
    else if (!whole || (!coversChoice(ctx, doc, covered) && coversOther()))
        found->push_back({ PARTLY_COVERED, open ? "不受该签章保护" : "", open ? *open : "" });
    const kw_findings readings = ofd_find_other_readings(ctx, doc);
    found->insert(found->end(), readings.begin(), readings.end());
    if (const std::string parts = openPartsText(signature->open_parts); !parts.empty())
        found->push_back({ PARTS_OPEN, parts + "不受该签章保护，可能是签章之后添加的" });
}

int ofd_list_open_annots(fz_context *ctx, ofd_document *doc, std::vector<int> *pages)
{
    // A signature that is not good protects nothing. Nor do strangers, who may have come later, where
    // somebody has signed who is known.
    std::vector<const ofd_signature *> good, known;
    for (const ofd_signature *signature : doc->signatures)
        if (signature->coverage_known) {
            good.push_back(signature);
            if (!signature->by_stranger)
                known.push_back(signature);
        }
    const auto &protecting = known.empty() ? good : known;
    if (protecting.empty())
        return 0;
    auto paths = ofd_list_annot_paths(ctx, doc);
    for (const fixpage *page : doc->pages) {
        const std::string &path = paths[page->id], name = path.empty() ? path : ofd_part_name(doc, path);
        const bool isOpen = !path.empty()
            && std::all_of(protecting.begin(), protecting.end(),
                [&](const ofd_signature *one) { return one->open_annotations.count(name); });
        ofd_entry *entry = isOpen ? ofd_read_entry(ctx, doc, path.c_str()) : nullptr;
        if (entry && fz_xml_find_down(entry->xml, "Annot"))
            pages->push_back(page->number);
        ofd_drop_entry(ctx, entry);
    }
    return int(pages->size());
}

// ---- what must not change ----

// By the part's one name; the first one that a signature states counts.
static void readStatedDigests(
    fz_context *ctx, ofd_document *doc, const ofd_signature *signature, ofd_stated_digests *stated)
{
    ofd_entry *entry = ofd_read_entry(ctx, doc, signature->path.c_str());
    ofd_xml *references = referencesOf(entry);
    for (ofd_xml *node = fz_xml_find_down(references, "Reference"); node;
         node = fz_xml_find_next(node, "Reference")) {
        const char *file = fz_xml_att(node, "FileRef"),
                   *value = kw_xml_get_text(fz_xml_find_down(node, "CheckValue"));
        if (file && value)
            stated->emplace(ofd_part_name(doc, ofd_referenced_part(ctx, doc, signature->path, file)),
                ofd_stated_digest{ ofd_check_method(references), value });
    }
    ofd_drop_entry(ctx, entry);
}

// Where they can be kept, `own` stays empty.
static const ofd_stated_digests &statedBy(
    fz_context *ctx, ofd_document *doc, const ofd_signature *signature, ofd_stated_digests *own)
{
    ofd_stated_digests *const kept = ofd_keep_stated_digests(ctx, doc, signature->path),
                              *const stated = kept ? kept : own;
    if (stated->empty())
        readStatedDigests(ctx, doc, signature, stated);
    return *stated;
}

bool ofd_names_part(
    fz_context *ctx, ofd_document *doc, const ofd_signature *signature, const std::string &path)
{
    ofd_stated_digests own;
    return !path.empty() && statedBy(ctx, doc, signature, &own).count(ofd_part_name(doc, path));
}

static bool coversOneOf(
    fz_context *ctx, ofd_document *doc, const ofd_signature *signature, const std::vector<std::string> &paths)
{
    ofd_stated_digests own;
    const ofd_stated_digests &stated = statedBy(ctx, doc, signature, &own);
    return std::any_of(paths.begin(), paths.end(), [&](const std::string &path) {
        const auto found = stated.find(ofd_part_name(doc, path));
        if (found == stated.end())
            return false;
        ofd_provider none(nullptr);
        std::string digest;
        const int code = ofd_digest_part(
            ctx, doc, &none, found->second.method, ofd_find_saved_part(doc, path), &digest);
        // When in doubt, it does.
        return code == SIGN_PROVIDER_FAILED || (!code && isDigest(digest, found->second.value.c_str()));
    });
}

bool ofd_closes_document(fz_context *ctx, ofd_document *doc, const ofd_signature *signature)
{
    return coversOneOf(ctx, doc, signature, { doc->active->signatures });
}

bool ofd_is_sealed(fz_context *ctx, ofd_document *doc, const std::vector<std::string> &paths)
{
    const auto isThere = [&](const std::string &path) { return ofd_has_part(ctx, doc, path); };
    if (std::none_of(paths.begin(), paths.end(), isThere)) // else every signature would be read in vain
        return false;
    return std::any_of(doc->signatures.begin(), doc->signatures.end(),
        [&](const ofd_signature *signature) { return coversOneOf(ctx, doc, signature, paths); });
}

static bool fitsAll(fz_context *ctx, ofd_document *doc, const ofd_signature *signature)
{
    ofd_provider none(nullptr);
    ofd_covered_parts covered;
    kw_findings found;
    ofd_check_references(ctx, doc, &none, signature->path, &covered, &found);
    return !kw_any_wrong(found); // when in doubt, it does
}

bool ofd_is_held(fz_context *ctx, ofd_document *doc, const std::vector<std::string> &paths)
{
    return std::any_of(doc->signatures.begin(), doc->signatures.end(), [&](const ofd_signature *signature) {
        return coversOneOf(ctx, doc, signature, paths) && fitsAll(ctx, doc, signature);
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

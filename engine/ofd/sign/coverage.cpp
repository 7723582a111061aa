#include "engine/ofd/sign/verify.h"

#include "crypto/base64.h"
#include "crypto/ses.h"
#include "engine/fitz/picture_profile.h"
#include "engine/fitz/two_shapes.h"
#include "engine/ofd/read/bodies.h"
#include "engine/ofd/read/custom_data.h"
#include "engine/ofd/read/document_xml.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/paths.h"
#include "engine/ofd/read/values.h"
#include "engine/ofd/sign/damage.h"
#include "engine/ofd/sign/parts.h"
#include "engine/ofd/sign/signatures.h"
#include "engine/table/kwpw_ops.h"

#include <algorithm>
#include <cstring>
#include <map>

// ---- other readings ----

namespace {

// The same text says something else to programs that look into another table of its font.
bool isOddFont(fz_context *ctx, ofd_document *doc, const std::string &path)
{
    fz_buffer *bytes = ofd_read_entry_buffer(ctx, doc, path.c_str());
    const bool odd = bytes && (kw_has_two_shapes(ctx, bytes) || kw_changes_by_chance(ctx, bytes));
    fz_drop_buffer(ctx, bytes);
    return odd;
}

// A picture does so to those that pass over its colour profile, or wait. Few have one, and their head tells.
bool isOddPicture(fz_context *ctx, ofd_document *doc, const std::string &path)
{
    const ofd_zip_entry *stored = ofd_find_saved_part(doc, path).unchanged;
    fz_buffer *head = nullptr;
    fz_try(ctx) head = stored ? ofd_read_zip_entry_head(ctx, doc->archive, stored) : nullptr;
    fz_catch(ctx) fz_warn(ctx, "a picture cannot be looked at: %s", fz_caught_message(ctx));
    const bool may = !head || kw_may_bring_profile(ctx, head);
    fz_drop_buffer(ctx, head);
    fz_buffer *bytes = may ? ofd_read_entry_buffer(ctx, doc, path.c_str()) : nullptr;
    const bool odd = bytes && (kw_picture_moves(ctx, bytes) || kw_profile_hides_words(ctx, bytes));
    fz_drop_buffer(ctx, bytes);
    return odd;
}

const struct {
    int fault;
    const char *rule;
} letters[] = { { XML_IMPROPER, "不是规范的 XML，或字符编码与所声明的不符" },
    { XML_FOREIGN, "图元属于其他命名空间" }, { XML_UNKNOWN, "有标准中没有的元素" },
    { XML_MISPLACED, "元素重复，或位置不合标准" }, { XML_MISWRITTEN, "数值的写法不合标准" } };

// Of the version that is shown; "" without one.
std::string versionFile(fz_context *ctx, ofd_document *doc)
{
    const pagewell *body = doc->active;
    return body->current_version < 0
        ? ""
        : ofd_part_path(ctx, doc, "/", body->versions[size_t(body->current_version)].base_loc.c_str());
}

struct Search {
    fz_context *const ctx;
    ofd_document *const doc;
    kw_findings *const found;
    std::map<std::string, std::string> shared = {}; // what each ID names
    std::set<std::string> files = {};               // of resources
    std::map<std::string, std::pair<int, int>> spaces = { { "", { 3, INT_MAX } } }; // values, entries

    void run()
    {
        const ofd_shown_parts &shown = ofd_list_shown_parts(ctx, doc);
        checkChoice();
        checkNames(shown);
        // A template, a list of resources or annotations that cannot be read: other programs forgive more,
        // and show something of them.
        for (const std::string &path : ofd_keep_answers(ctx, doc)->shown.trees)
            if (!ofd_tree(ctx, doc, path).root && ofd_has_archive_entry(ctx, doc, path.c_str()))
                doubt("无法读取", path);
        for (const std::string &file : doc->active->resource_files())
            checkResources(file, &shared);
        for (const ofd_template_page &page : doc->templates)
            note("TemplatePage " + std::to_string(page.id), page.base_loc, doc->active->doc_root, &shared);
        const std::string annotations = ofd_get_annotations_path(ctx, doc);
        const ofd_tree listed(ctx, doc, annotations);
        for (ofd_xml *page : kw_xml_children(listed.root, "Page"))
            if (const char *id = fz_xml_att(page, "PageID"))
                note("Annotations " + ofd_plain_id(id), ofd_listed_page_file(ctx, doc, annotations, page),
                    annotations, &shared);
        for (const auto &[part, role] : shown) { // a page may have resources of its own, beside these
            const ofd_part_facts facts = ofd_facts_of(ctx, doc, part);
            known_ids own;
            for (const std::string &file : facts.page_resources)
                checkResources(ofd_part_path(ctx, doc, ofd_path_folder(part), file.c_str()), &own);
            checkLetters(part, role);
            checkColors(part, facts);
        }
    }

    using known_ids = std::map<std::string, std::string>;

    void doubt(const char *rule, const std::string &part) { found->push_back({ OTHER_READING, rule, part }); }

    // What is attached is another program's, and so are the words of tags. Where nothing is drawn, elements
    // of other editions of the standard do no harm.
    void checkLetters(const std::string &part, ofd_part_role role)
    {
        const bool draws = part != "/OFD.xml" && part != doc->active->doc_root;
        const int letter = role == PART_ATTACHMENT ? 0 : ofd_facts_of(ctx, doc, part).letter;
        for (const auto &[fault, rule] : letters)
            if (letter & fault && (fault == XML_IMPROPER || role != PART_TAGS)
                && (fault != XML_UNKNOWN || draws))
                return doubt(rule, part);
    }

    // Some programs take as many numbers as they need, others none.
    void checkColors(const std::string &part, const ofd_part_facts &facts)
    {
        const int usual = doc->default_colorspace;
        for (const auto &[id, values] : facts.noted.colors) {
            const std::string space = !id.empty() ? ofd_plain_id(id.c_str())
                : usual < 0                       ? ""
                                                  : std::to_string(usual);
            const auto [components, entries] = spaces[space];
            if (values > 0 ? values != components : -values > entries)
                return doubt("颜色与它的颜色空间不符", part);
        }
    }

    // OFD.xml says which document is shown, together with the file of its current version. Both are open.
    void checkChoice()
    {
        const pagewell *body = doc->active;
        const auto isCurrent = [](const ofd_version &version) { return version.current; };
        checkLetters("/OFD.xml", PART_CONTENT);
        if (std::count_if(body->versions.begin(), body->versions.end(), isCurrent) > 1)
            doubt("有几个当前版本", "/OFD.xml");
        if (const std::string file = versionFile(ctx, doc); ofd_has_part(ctx, doc, file))
            checkLetters(file, PART_CONTENT);
    }

    // As some systems take it that unpack the package: neither letter case counts there, nor blanks and dots
    // at a name's end, nor what follows a colon.
    static std::string fileName(const std::string &part)
    {
        std::string name;
        for (const std::string_view step : kw_split(part, '/')) {
            const std::string_view own = step.substr(0, step.find(':'));
            name += "/" + kw_ascii_lower(std::string(own.substr(0, own.find_last_not_of(" .") + 1)));
        }
        return name;
    }

    // One of two parts would take the other's place.
    void checkNames(const ofd_shown_parts &shown)
    {
        std::set<std::string> names;
        std::vector<std::string> others;
        for (const std::string &part : ofd_archive_parts(ctx, doc))
            if (part == "/OFD.xml" || shown.count(part))
                names.insert(fileName(part));
            else
                others.push_back(part);
        for (const std::string &part : others)
            if (names.count(fileName(part)))
                doubt("解包后与另一个部分同名", part);
    }

    // GB/T 33190 (7.3, ST_ID) gives an ID once in a document: nobody says which of two things counts.
    void note(const std::string &id, const std::string &content, const std::string &part, known_ids *known)
    {
        const auto one = known->emplace(id, content).first, other = shared.find(id);
        if (one->second != content || (other != shared.end() && other->second != content))
            doubt("同一个标识（ID）有两个不同的对象", part);
    }

    void checkResources(const std::string &file, known_ids *known)
    {
        const bool isNew = files.insert(file).second;
        const ofd_tree tree(ctx, doc, file);
        const std::string folder = ofd_resource_base(file, tree.root);
        for (ofd_xml *list : kw_xml_children(tree.root))
            for (ofd_xml *item : kw_xml_children(list)) {
                const char *id = fz_xml_att(item, "ID"), *type = fz_xml_att(item, "Type");
                if (id && fz_xml_is_tag(item, "ColorSpace"))
                    spaces[ofd_plain_id(id)] = { ofd_is_word(type, "GRAY") ? 1
                            : ofd_is_word(type, "RGB")                     ? 3
                            : ofd_is_word(type, "CMYK")                    ? 4
                                                                           : 0,
                        kw_xml_count_children(fz_xml_find_down(item, "Palette")) };
                if (id)
                    note(fz_xml_tag(list) + std::string(" ") + ofd_plain_id(id),
                        folder + ofd_take_content(ctx, kw_xml_element_to_buffer(ctx, item)), file, known);
                const char *font = kw_xml_get_text(fz_xml_find_down(item, "FontFile")),
                           *picture = kw_xml_get_text(fz_xml_find_down(item, "MediaFile"));
                if (isNew && font && isOddFont(ctx, doc, ofd_resource_part(ctx, doc, folder, font)))
                    doubt("字体中有两套字形", font);
                if (isNew && picture && isOddPicture(ctx, doc, ofd_resource_part(ctx, doc, folder, picture)))
                    doubt("图片会变化，或颜色配置改变了内容", picture);
            }
    }
};

// Of the parts, wherever they lie in the file.
const kw_findings &searchParts(fz_context *ctx, ofd_document *doc)
{
    ofd_list_shown_parts(ctx, doc);
    auto *const list = &ofd_keep_answers(ctx, doc)->shown;
    if (!list->readings) {
        kw_findings found;
        Search{ ctx, doc, &found }.run();
        list->readings = found;
    }
    return *list->readings;
}

} // namespace

// Where other programs may read something else in the package than is shown here.
static kw_findings findOtherReadings(fz_context *ctx, ofd_document *doc)
{
    kw_findings found = searchParts(ctx, doc);
    const ofd_zip_walk &walk = ofd_walk_archive(ctx, doc);
    if (ofd_archive_is_rebuilt(doc->archive) || !walk.proper)
        found.push_back({ OTHER_READING, "压缩包的目录与其中的文件不一致" });
    if (doc->has_two_places)
        found.push_back({ OTHER_READING, "加密的部件在包中另有一份" });
    // Whoever signs later may have changed what tells of signatures, and left the old bytes in the file.
    const ofd_shown_parts &shown = ofd_list_shown_parts(ctx, doc);
    for (const std::string &name : walk.older)
        if (shown.count("/" + name))
            found.push_back({ OTHER_READING, "包中还有旧的内容", name });
    return found;
}

const char *ofd_sealing_doubt(fz_context *ctx, ofd_document *doc)
{
    if (doc->pages.empty() || doc->progressive)
        return nullptr;
    ofd_digest_ahead(ctx, doc, "SM3", ofd_list_parts(ctx, doc)); // who seals asks for that next
    return !searchParts(ctx, doc).empty() || ofd_archive_is_undecided(doc->archive)
        ? "文件有两种读法，其他程序显示的内容可能与屏幕上的不同"
        : nullptr;
}

// ---- digests ----

static bool isDigest(const std::string &digest, const char *stated)
{
    std::vector<unsigned char> bytes;
    return !digest.empty() && base64_standard_decode(stated, &bytes)
        && der_bytes{ bytes.data(), bytes.size() } == der_from(digest);
}

// Answers what speaks against a reference; the code is 0 where nothing does.
static kw_found checkReference(fz_context *ctx, ofd_document *doc, ofd_provider *provider, const char *file,
    const char *value, const std::string &path, const std::string &method, ofd_covered_parts *covered)
{
    // Some programs name a part several times.
    const auto [place, isNew] = covered->emplace(ofd_part_name(doc, path), std::string());
    const int code = isNew
        ? ofd_digest_part(ctx, doc, provider, method, ofd_find_saved_part(doc, path), &place->second)
        : 0;
    const bool isLocked = doc->encryption_state == KWPW_PAGES_PROTECTED && !doc->encryption;
    if (!code)
        return { isDigest(place->second, value) ? 0 : int(KWPW_PART_CHANGED), "内容与签章时不同",
            ofd_place_of_part(doc, path) };
    covered->erase(place);
    return code == SIGN_PROVIDER_FAILED ? kw_found{ SES_UNSUPPORTED, "摘要算法未知：" + method }
        : code == OFD_ERROR_NO_PART && isLocked
        ? kw_found{ PART_LOCKED, "", file }
        : kw_found{ code, "文件缺失或无法读取", ofd_place_of_part(doc, path) };
}

static ofd_xml *referencesOf(const ofd_tree &signature)
{
    return fz_xml_find_down(fz_xml_find_down(signature.root, "SignedInfo"), "References");
}

void ofd_check_references(fz_context *ctx, ofd_document *doc, ofd_provider *provider, const std::string &path,
    ofd_covered_parts *covered, kw_findings *found)
{
    const ofd_tree tree(ctx, doc, path);
    ofd_xml *const references = referencesOf(tree);
    const std::string method = ofd_check_method(references);
    if (!fz_xml_find_down(references, "Reference"))
        found->push_back({ OFD_ERROR_NO_ENTRY });
    if (ofd_walk_archive(ctx, doc).twins)
        found->push_back({ KWPW_PART_CHANGED, "文件中有两个同名的部分，内容不同" });
    ofd_digest_ahead(ctx, doc, method, ofd_list_parts(ctx, doc)); // nearly all are covered
    const size_t most = 20;                                       // nobody reads more
    for (ofd_xml *node : kw_xml_children(references, "Reference")) {
        const char *file = fz_xml_att(node, "FileRef"),
                   *value = kw_xml_get_text(fz_xml_find_down(node, "CheckValue"));
        kw_found one = !file || !value ? kw_found{ OFD_ERROR_NO_NODE }
            : *file == '/' && strstr(file, "/../")
            ? kw_found{ KWPW_PART_CHANGED, "不是文件中的部分", file }
            : checkReference(
                ctx, doc, provider, file, value, ofd_referenced_part(ctx, doc, path, file), method, covered);
        if (one.code && found->size() < most)
            found->push_back(std::move(one));
    }
}

// ---- what is left open ----

// OFD.xml says which document is shown, together with the file of its current version.
static bool coversChoice(fz_context *ctx, ofd_document *doc, const ofd_covered_parts &covered)
{
    const std::string file = versionFile(ctx, doc);
    return covered.count("/OFD.xml")
        && (covered.count(ofd_part_name(doc, file)) || !ofd_has_part(ctx, doc, file));
}

static bool coversOtherRoot(fz_context *ctx, ofd_document *doc, const ofd_covered_parts &covered)
{
    const std::string root = ofd_part_name(doc, doc->active->doc_root);
    return std::any_of(covered.begin(), covered.end(),
        [&](const auto &part) { return part.first != root && ofd_facts_of(ctx, doc, part.first).is_root; });
}

// Page numbers are free for anybody who writes a document of his own around the signed parts.
static bool isSealedElsewhere(
    ofd_document *doc, const ofd_covered_parts &covered, const ofd_signature *signature)
{
    return std::any_of(doc->pages.begin(), doc->pages.end(), [&](const fixpage *page) {
        const auto isOn = [=](const ofd_page_signature &stamp) { return stamp.page_id == page->id; };
        return std::any_of(signature->stamps.begin(), signature->stamps.end(), isOn)
            && !covered.count(ofd_part_name(doc, page->path));
    });
}

static const struct {
    ofd_part_role role;
    int part;
    const char *name;
} mayComeLater[] = { { PART_ANNOTATION, KWPW_OPEN_ANNOTATIONS, "批注" },
    { PART_ATTACHMENT, KWPW_OPEN_ATTACHMENTS, "附件" }, { PART_TAGS, KWPW_OPEN_TAGS, "语义标签" } };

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
    const pagewell *body = doc->active;
    const std::string named = ofd_part_name(doc, body->named_root);
    const bool isOlder = body->current_version >= 0 && !body->versions[size_t(body->current_version)].current;
    if (!isOlder && !openPart[PART_CONTENT] && !covered.count(named)) // some programs pass over the versions
        openPart[PART_CONTENT] = &named;
    signature->coverage_known = true;
    const bool coversInformation = covered.count("/OFD.xml");
    signature->open_parts = (coversInformation ? 0 : KWPW_OPEN_INFORMATION)
        | (coversInformation || ofd_count_custom_data(ctx, doc) < 1 ? 0 : KWPW_OPEN_DATA);
    const std::string *open = openPart[openPart[PART_PAGE] ? PART_PAGE : PART_CONTENT];
    const bool whole = !open && !ofd_archive_is_undecided(doc->archive);
    kw_findings *found = &signature->findings;
    // Whoever may change the choice could have another of the covered documents shown in place of this one.
    if (!whole && (!coversPage || isSealedElsewhere(doc, covered, signature)))
        found->push_back({ OTHER_DOCUMENT });
    else if (!covered.count(ofd_part_name(doc, body->doc_root)) && coversOtherRoot(ctx, doc, covered))
        found->push_back({ OTHER_VERSION });
    else if (!whole || (!coversChoice(ctx, doc, covered) && coversOtherRoot(ctx, doc, covered)))
        found->push_back({ PARTLY_COVERED, open ? "不受该签章保护" : "", open ? *open : "" });
    const kw_findings readings = findOtherReadings(ctx, doc);
    found->insert(found->end(), readings.begin(), readings.end());
    std::string parts;
    for (const auto &[role, part, name] : mayComeLater)
        if (openPart[role]) {
            signature->open_parts |= part;
            parts += (parts.empty() ? "" : "、") + std::string(name);
        }
    if (!parts.empty())
        found->push_back({ PARTS_OPEN, parts + "不受该签章保护，可能是签章之后添加的" });
}

int ofd_list_open_annots(fz_context *ctx, ofd_document *doc, std::vector<int> *pages)
{
    // A signature that is not good protects nothing. Nor do strangers, who may have come later, where
    // somebody has signed who is known.
    const auto isKnown = [](const ofd_signature *one) { return one->coverage_known && !one->by_stranger; };
    const bool strangers = std::none_of(doc->signatures.begin(), doc->signatures.end(), isKnown);
    std::vector<const ofd_signature *> protecting;
    for (const ofd_signature *one : doc->signatures)
        if (one->coverage_known && one->by_stranger == strangers)
            protecting.push_back(one);
    auto paths = ofd_list_annot_paths(ctx, doc);
    for (const fixpage *page : doc->pages) {
        const std::string &path = paths[page->id], name = path.empty() ? path : ofd_part_name(doc, path);
        const auto isOpen = [&](const ofd_signature *one) { return one->open_annotations.count(name) > 0; };
        if (!protecting.empty() && std::all_of(protecting.begin(), protecting.end(), isOpen)
            && fz_xml_find_down(ofd_tree(ctx, doc, path).root, "Annot"))
            pages->push_back(page->number);
    }
    return int(pages->size());
}

// ---- what must not change ----

// What the signature states of the parts that it covers; of two digests for one the first counts.
static const ofd_stated_digests &statedBy(fz_context *ctx, ofd_document *doc, const ofd_signature *signature)
{
    ofd_stated_digests *const stated = &signature->stated;
    const ofd_tree tree(ctx, doc, stated->empty() ? signature->path : "");
    ofd_xml *const references = referencesOf(tree);
    for (ofd_xml *node : kw_xml_children(references, "Reference")) {
        const char *file = fz_xml_att(node, "FileRef"),
                   *value = kw_xml_get_text(fz_xml_find_down(node, "CheckValue"));
        if (file && value)
            stated->emplace(ofd_part_name(doc, ofd_referenced_part(ctx, doc, signature->path, file)),
                ofd_stated_digest{ ofd_check_method(references), value });
    }
    return *stated;
}

bool ofd_names_part(
    fz_context *ctx, ofd_document *doc, const ofd_signature *signature, const std::string &path)
{
    return !path.empty() && statedBy(ctx, doc, signature).count(ofd_part_name(doc, path));
}

static bool coversOneOf(
    fz_context *ctx, ofd_document *doc, const ofd_signature *signature, const std::vector<std::string> &paths)
{
    const ofd_stated_digests &stated = statedBy(ctx, doc, signature);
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
    const std::string &root = doc->active->doc_root;
    if (changing.empty()) // the document has to name their list first
        changing.push_back(root);
    // So it does since the first one came, and what is stored will be broken.
    ofd_entry *const own = ofd_lookup_entry(doc, root.c_str());
    const bool isChanged = ofd_entry_state(own) == ENTRY_CHANGED;
    ofd_drop_entry(ctx, own);
    const bool breaks = isChanged
        && std::any_of(doc->signatures.begin(), doc->signatures.end(),
            [&](const ofd_signature *signature) { return ofd_names_part(ctx, doc, signature, root); });
    return breaks || ofd_is_sealed(ctx, doc, changing);
}

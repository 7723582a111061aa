#include "engine/ofd/sign/other_readings.h"

#include "engine/fitz/picture_profile.h"
#include "engine/fitz/two_shapes.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/paths.h"
#include "engine/ofd/sign/known_parts.h"
#include "engine/ofd/sign/signatures.h"

#include <algorithm>
#include <map>

namespace {

// The same text says something else to programs that look into another table of its font.
bool isOddFont(fz_context *ctx, ofd_document *doc, const std::string &path)
{
    fz_buffer *bytes = ofd_read_entry_buffer(ctx, doc, path.c_str());
    const bool odd = bytes && kw_has_two_shapes(ctx, bytes);
    fz_drop_buffer(ctx, bytes);
    return odd;
}

// A picture does so to those that pass over its colour profile. Few have one, and their head tells.
bool isOddPicture(fz_context *ctx, ofd_document *doc, const std::string &path)
{
    const ofd_zip_entry *stored = ofd_find_saved_part(doc, path).unchanged;
    fz_buffer *head = nullptr;
    fz_try(ctx) head = stored ? ofd_read_zip_entry_head(ctx, doc->archive, stored) : nullptr;
    fz_catch(ctx) fz_warn(ctx, "a picture cannot be looked at: %s", fz_caught_message(ctx));
    const bool may = !head || kw_may_bring_profile(ctx, head);
    fz_drop_buffer(ctx, head);
    fz_buffer *bytes = may ? ofd_read_entry_buffer(ctx, doc, path.c_str()) : nullptr;
    const bool odd = bytes && kw_profile_hides_words(ctx, bytes);
    fz_drop_buffer(ctx, bytes);
    return odd;
}

const struct {
    int fault;
    const char *rule;
} letters[] = { { XML_IMPROPER, "不是规范的 XML，或字符编码与所声明的不符" },
    { XML_FOREIGN, "图元属于其他命名空间" }, { XML_UNKNOWN, "有标准中没有的元素" },
    { XML_MISPLACED, "元素重复，或位置不合标准" }, { XML_MISWRITTEN, "数值的写法不合标准" } };

class Search {
public:
    Search(fz_context *context, ofd_document *document, kw_findings *doubts)
        : ctx(context)
        , doc(document)
        , found(doubts)
    {
    }

    void run()
    {
        const ofd_shown_parts &shown = ofd_list_shown_parts(ctx, doc);
        checkChoice();
        for (const auto &[part, role] : shown)
            checkLetters(part, role);
        // A template, a list of resources or annotations that cannot be read: other programs forgive more,
        // and show something of them.
        for (const std::string &path : ofd_kept_shown_list(ctx, doc)->trees)
            if (!withTree(path, [](ofd_xml *) {}) && ofd_has_archive_entry(ctx, doc, path.c_str()))
                doubt("无法读取", path);
        for (const std::string &file : doc->active->resource_files())
            checkResources(file, &shared);
        for (const ofd_template_page &page : doc->templates)
            note("TemplatePage " + std::to_string(page.id), page.base_loc, doc->active->doc_root, &shared);
        checkAnnotations(ofd_get_annotations_path(ctx, doc));
        for (const auto &[part, role] : shown) { // a page may have resources of its own, beside these
            const std::vector<std::string> files = ofd_facts_of(ctx, doc, part).page_resources;
            known_ids own;
            for (const std::string &file : files)
                checkResources(ofd_part_path(ctx, doc, ofd_path_folder(part), file.c_str()), &own);
        }
    }

private:
    using known_ids = std::map<std::string, std::string>; // what each names

    void doubt(const char *rule, const std::string &part) { found->push_back({ OTHER_READING, rule, part }); }

    template <class Look> bool withTree(const std::string &path, const Look &look)
    {
        ofd_entry *entry = path.empty() ? nullptr : ofd_read_entry(ctx, doc, path.c_str());
        const bool isRead = entry && entry->xml;
        if (isRead)
            look(entry->xml);
        ofd_drop_entry(ctx, entry);
        return isRead;
    }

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

    // OFD.xml says which document is shown, together with the file of its current version. Both are open.
    void checkChoice()
    {
        const pagewell *body = doc->active;
        const auto isCurrent = [](const ofd_version &version) { return version.current; };
        checkLetters("/OFD.xml", PART_CONTENT);
        if (std::count_if(body->versions.begin(), body->versions.end(), isCurrent) > 1)
            doubt("有几个当前版本", "/OFD.xml");
        const std::string file = body->current_version < 0
            ? ""
            : ofd_part_path(ctx, doc, "/", body->versions[size_t(body->current_version)].base_loc.c_str());
        if (ofd_has_part(ctx, doc, file))
            checkLetters(file, PART_CONTENT);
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
        withTree(file, [&](ofd_xml *root) {
            const std::string folder = ofd_resource_base(file, root);
            for (ofd_xml *list = fz_xml_down(root); list; list = fz_xml_next(list))
                for (ofd_xml *item = fz_xml_down(list); item; item = fz_xml_next(item)) {
                    if (const char *id = fz_xml_att(item, "ID"))
                        note(fz_xml_tag(list) + std::string(" ") + id,
                            folder + ofd_take_content(ctx, kw_xml_element_to_buffer(ctx, item)), file, known);
                    const char *font = kw_xml_get_text(fz_xml_find_down(item, "FontFile")),
                               *picture = kw_xml_get_text(fz_xml_find_down(item, "MediaFile"));
                    if (isNew && font && isOddFont(ctx, doc, ofd_resource_part(ctx, doc, folder, font)))
                        doubt("字体中有两套字形", font);
                    if (isNew && picture
                        && isOddPicture(ctx, doc, ofd_resource_part(ctx, doc, folder, picture)))
                        doubt("图片的颜色配置改变了内容", picture);
                }
        });
    }

    void checkAnnotations(const std::string &path)
    {
        withTree(path, [&](ofd_xml *root) {
            for (ofd_xml *page = fz_xml_find_down(root, "Page"); page; page = fz_xml_find_next(page, "Page"))
                if (const char *id = fz_xml_att(page, "PageID"))
                    note(std::string("Annotations ") + id, ofd_listed_page_file(ctx, doc, path, page), path,
                        &shared);
        });
    }

    fz_context *const ctx;
    ofd_document *const doc;
    kw_findings *const found;
    known_ids shared;
    std::set<std::string> files; // of resources
};

// Of the parts, wherever they lie in the file.
const kw_findings &searchParts(fz_context *ctx, ofd_document *doc)
{
    ofd_list_shown_parts(ctx, doc);
    ofd_shown_list *const list = ofd_kept_shown_list(ctx, doc);
    if (!list->searched) {
        kw_findings found;
        Search(ctx, doc, &found).run();
        list->readings = found;
        list->searched = true;
    }
    return list->readings;
}

} // namespace

kw_findings ofd_find_other_readings(fz_context *ctx, ofd_document *doc)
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

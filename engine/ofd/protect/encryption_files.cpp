/*
 * Reads and writes the two kinds of file that describe a package's protection, and answers from
 * them questions about users, pages and certificates. A question starts with the list from
 * Encryptions.xml; each item of it names a decrypt-seed file, which is then parsed into a tree of
 * its own and searched for the user. Encryptions.xml is edited in the document's cached entry,
 * which is marked as changed. A seed tree is separate from the document, so what is changed in it
 * is lost unless save() puts it back before the object goes.
 */
#include "engine/ofd/protect/encryption_files.h"

#include "crypto/base64.h"
#include "crypto/sm4crypto.h"
#include "engine/fitz/identifiers.h"
#include "engine/ofd/protect/encryption.h"
#include "engine/ofd/read/elements.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/paths.h"
#include "engine/ofd/read/values.h"

#include <cstring>
#include <ctime>

// The text is resolved against the root of the package. A missing or empty location gives an empty
// path, which ofd_seed_file takes as "no file".
static std::string partNamed(fz_context *ctx, ofd_document *doc, ofd_xml *location)
{
    const char *text = kw_xml_get_text(location);
    return text ? ofd_part_path(ctx, doc, "/", text) : std::string();
}

static ofd_xml *pagesParameter(ofd_xml *info)
{
    return kw_xml_find_child_by_attribute(fz_xml_find_down(info, "Parameters"), "Name", "PageEncrypt");
}

// The descriptions are copies, so they can outlive the entry and do not follow later changes to
// it. A package without Encryptions.xml gives an empty list.
std::vector<ofd_encrypt_info> ofd_read_encrypt_infos(fz_context *ctx, ofd_document *doc)
{
    std::vector<ofd_encrypt_info> infos;
    ofd_entry *entry = ofd_read_entry(ctx, doc, "/Encryptions.xml");
    ofd_xml *node = entry ? fz_xml_find_down(entry->xml, "EncryptInfo") : nullptr;
    // The limit bounds the work on a file that lists very many protections; those after the
    // hundredth are ignored.
    for (; node && infos.size() < 100; node = fz_xml_find_next(node, "EncryptInfo")) {
        const char *id = fz_xml_att(node, "ID");
        ofd_encrypt_info info;
        info.id = id ? id : "1";
        info.seed = partNamed(ctx, doc, fz_xml_find_down(node, "DecryptSeedLoc"));
        info.map = partNamed(ctx, doc, fz_xml_find_down(node, "EntriesMapLoc"));
        // Kept apart from the list itself: a parameter without any text still means protection by
        // page, while no parameter means the whole package.
        info.has_pages = pagesParameter(node) != nullptr;
        info.pages = ofd_text(kw_xml_get_text(pagesParameter(node)));
        infos.push_back(info);
    }
    ofd_drop_entry(ctx, entry);
    return infos;
}

// Called when no element has the ID yet, so the date tells when the protection was first
// described; later writings of the same ID leave it alone.
static ofd_xml *newInfo(fz_context *ctx, ofd_xml *root, const char *id)
{
    ofd_xml *node = kw_xml_append_child(ctx, root, "EncryptInfo", kw_xml_new_attribute(ctx, "ID", id));
    kw_xml_append_child(ctx, node, "Provider",
        kw_xml_new_attribute_list(ctx, 3, "Company", "Quorel", "Name", "QuorelReader", "Version", "2.1.0.0"));
    return ofd_set_child_text(ctx, node, "EncryptDate", ofd_format_time(time(nullptr)).c_str()) ? node
                                                                                                : nullptr;
}

// Without page protection the parameter must go, not just become empty, because reading takes its
// mere presence as protection by page.
static bool writePages(fz_context *ctx, ofd_xml *info, const ofd_encrypt_info &wanted)
{
    ofd_xml *parameter = pagesParameter(info);
    if (!wanted.has_pages) {
        if (parameter)
            kw_xml_remove(ctx, parameter);
        return true;
    }
    if (!parameter)
        parameter = kw_xml_append_child(ctx, ofd_ensure_element(ctx, info, "Parameters"), "Parameter",
            kw_xml_new_attribute(ctx, "Name", "PageEncrypt"));
    return !kw_xml_set_text(ctx, parameter, wanted.pages.c_str());
}

bool ofd_write_encrypt_info(fz_context *ctx, ofd_document *doc, const ofd_encrypt_info &info)
{
    ofd_entry *entry = ofd_read_entry_push(ctx, doc, nullptr, "/Encryptions.xml");
    if (!entry)
        entry = ofd_put_xml_entry(ctx, doc, nullptr, "/Encryptions.xml", ofd_new_root(ctx, "Encryptions"));
    if (!entry)
        return false;
    ofd_xml *node = kw_xml_find_child_by_attribute(entry->xml, "ID", info.id.c_str());
    if (!node)
        node = newInfo(ctx, entry->xml, info.id.c_str());
    const bool done = node && ofd_set_child_text(ctx, node, "EncryptScope", info.has_pages ? "Page" : "All")
        && ofd_set_child_text(ctx, node, "DecryptSeedLoc", info.seed.c_str())
        && ofd_set_child_text(ctx, node, "EntriesMapLoc", info.map.c_str()) && writePages(ctx, node, info);
    // Marked even if a step above failed, as the steps before it may have altered the tree
    // already.
    ofd_set_entry_state(entry, ENTRY_CHANGED);
    ofd_drop_entry(ctx, entry);
    return done;
}

// The root stays null for an empty path, a missing part or one without bytes. ctx and doc are
// borrowed and must outlive the object, whose destructor still uses ctx.
ofd_seed_file::ofd_seed_file(fz_context *ctx, ofd_document *doc, const std::string &path)
    : ctx(ctx)
    , doc(doc)
    , path(path)
    , root(nullptr)
{
    fz_buffer *bytes = path.empty() ? nullptr : ofd_read_entry_buffer(ctx, doc, path.c_str());
    unsigned char *data = nullptr;
    const size_t length = bytes ? fz_buffer_storage(ctx, bytes, &data) : 0;
    if (length)
        root = ofd_parse_bytes(ctx, data, length);
    fz_drop_buffer(ctx, bytes);
}

ofd_seed_file::~ofd_seed_file() { kw_drop_xml_tree(ctx, root); }

// Names must match exactly, letter case included, and the first match counts. The node belongs to
// this object's tree: it is gone after create() or the destructor.
ofd_xml *ofd_seed_file::user(const char *name) const
{
    ofd_xml *node = fz_xml_find_down(root, "UserInfo");
    for (; node; node = fz_xml_find_next(node, "UserInfo")) {
        const char *other = fz_xml_att(node, "UserName");
        if (other && !strcmp(other, name))
            break;
    }
    return node;
}

// Frees the former tree, and with it the nodes that user() or addUser() gave. The case ID is the
// same that ofd_get_encrypt_case_id answers when a file has none.
void ofd_seed_file::create(const std::string &id)
{
    kw_drop_xml_tree(ctx, root);
    root = ofd_new_root(ctx, "DecyptSeed"); // spelled so in every package
    kw_xml_set_attribute(ctx, root, "ID", id.c_str());
    kw_xml_set_attribute(ctx, root, "EncryptCaseId", "1.1.1");
    kw_xml_append_child(ctx, root, "ExtendParams", nullptr);
}

// Does not look whether the name is there already; of two equal names user() would find the first.
ofd_xml *ofd_seed_file::addUser(const char *name) const
{
    return kw_xml_append_child(ctx, root, "UserInfo", kw_xml_new_attribute(ctx, "UserName", name));
}

bool ofd_seed_file::save() const
{
    fz_buffer *bytes = root ? kw_xml_to_buffer(ctx, root) : nullptr;
    ofd_entry *entry = ofd_put_entry(ctx, doc, nullptr, path.c_str(), bytes);
    // Gives back the reference; after this the pointer is compared with null but not followed.
    ofd_drop_entry(ctx, entry);
    return entry != nullptr;
}

// ---- what the files tell ----

std::string ofd_get_encrypt_user_list(fz_context *ctx, ofd_document *doc)
{
    std::string users;
    for (const ofd_encrypt_info &info : ofd_read_encrypt_infos(ctx, doc)) {
        const ofd_seed_file seed(ctx, doc, info.seed);
        // Elements without a UserName, such as ExtendParams, are passed over. Users "ann" and
        // "bob" give "ann;bob"; a user of two protections is listed twice.
        for (ofd_xml *node = fz_xml_down(seed.root); node; node = fz_xml_next(node)) {
            if (const char *name = fz_xml_att(node, "UserName"))
                users += (users.empty() ? "" : ";") + std::string(name);
        }
    }
    return users;
}

// The first protection by page decides, even when its list is empty; later ones are not looked at.
std::string ofd_get_page_encrypt(fz_context *ctx, ofd_document *doc)
{
    for (const ofd_encrypt_info &info : ofd_read_encrypt_infos(ctx, doc)) {
        if (info.has_pages)
            return info.pages;
    }
    return std::string();
}

// Runs `use` on the seed file that knows the user.
template <class Use> static int withUser(fz_context *ctx, ofd_document *doc, const char *user, const Use &use)
{
    if (!doc || !user)
        return OFD_ERROR_ARGUMENT;
    for (const ofd_encrypt_info &info : ofd_read_encrypt_infos(ctx, doc)) {
        const ofd_seed_file seed(ctx, doc, info.seed);
        // The first protection that knows the user wins. The seed file lives until `use` has
        // returned, so `use` must copy what it wants to keep from the node.
        if (ofd_xml *node = seed.user(user))
            return use(seed, node);
    }
    return OFD_ERROR_NO_NODE;
}

// For an unknown user the function below is not run and the ID stays empty; a known user whose
// file lacks the attribute gets "1.1.1".
std::string ofd_get_encrypt_case_id(fz_context *ctx, ofd_document *doc, const char *user)
{
    std::string id;
    withUser(ctx, doc, user, [&](const ofd_seed_file &seed, ofd_xml *) {
        const char *text = fz_xml_att(seed.root, "EncryptCaseId");
        id = text ? text : "1.1.1";
        return 0;
    });
    return id;
}

int ofd_set_maccode_bind_flag(fz_context *ctx, ofd_document *doc, const char *user, int flag)
{
    return withUser(ctx, doc, user, [&](const ofd_seed_file &seed, ofd_xml *node) {
        kw_xml_set_attribute(ctx, node, "Mac", flag ? "true" : "false");
        return seed.save() ? 0 : int(OFD_ERROR_GENERIC);
    });
}

int ofd_get_maccode_bind_flag(fz_context *ctx, ofd_document *doc, const char *user)
{
    int flag = 0;
    // The answer of withUser is ignored, so an unknown user gives 0 just as a flag that is not
    // set. Any text other than "true" counts as not set.
    withUser(ctx, doc, user, [&](const ofd_seed_file &, ofd_xml *node) {
        const char *text = fz_xml_att(node, "Mac");
        flag = text && !strcmp(text, "true");
        return 0;
    });
    return flag;
}

int ofd_get_cert_data(
    fz_context *ctx, ofd_document *doc, const char *user, std::vector<unsigned char> *certificate)
{
    return withUser(ctx, doc, user, [&](const ofd_seed_file &, ofd_xml *node) {
        const char *text = kw_xml_get_text(fz_xml_find_down(node, "UserCert"));
        // A certificate that cannot be decoded gives the same error as an unknown user.
        return base64_standard_decode(text, certificate) ? 0 : int(OFD_ERROR_NO_NODE);
    });
}

/*
 * Opens OFD packages protected by a password, reads their encrypted parts, and rewrites parts
 * encrypted or in plain when the package is saved. Opening unwraps the user's key from a seed file
 * and decrypts a map from part paths to stored paths; later reads go through both. Protecting,
 * removing protection and changing the password touch just the describing files and the state in
 * memory. The parts follow in ofd_encrypt_parts, which swaps cache entries and logs each swap.
 * After the package is written, ofd_encrypt_parts_done must run, to commit the new key and map or
 * to undo the swaps.
 */
#include "engine/ofd/read/encryption.h"

#include "engine/crypto/sm4crypto.h"
#include "engine/ofd/read/bodies.h"
#include "engine/ofd/read/document.h"
#include "engine/ofd/read/encryption_files.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/page.h"
#include "engine/ofd/read/paths.h"

#include <algorithm>
#include <cstring>
#include <strings.h>
#include <unordered_set>

// Returned beside 0 for success and the OFD_ERROR codes. NOT_OPENED means that the package is
// encrypted but no key has been unwrapped for it yet.
enum { WRONG_USER = 15, WRONG_PASSWORD = 16, NOT_OPENED = 17 };

// What a cached part was before saving changed it.
struct part_change {
    // Held from remember until ofd_encrypt_parts_done, which drops it last.
    ofd_entry *entry; // a reference
    bool fresh;       // made for this saving
    bool replaced;    // the content below was taken out
    bool new_stored;  // only `stored` was
    // The state and encrypted path to put back if the save fails.
    int state;
    std::string encrypted_path;
    // Owned by this record. An undo swaps them with what the entry holds, so that whichever side
    // is no longer wanted is dropped with the record.
    ofd_xml *xml;
    fz_buffer *bytes, *stored;
};

using parts_map = std::unordered_map<std::string, std::string>; // part, where its encrypted form is stored

// The protection of an opened package. What the package on disk holds is read with `key` and `map`; what the
// next saving writes has `next_key` and gets `next_map`. Passwords are not kept: the wrapped key tells them.
struct ofd_encryption {
    std::string user;
    ofd_encrypt_info info;
    // They are equal after unlocking. A save compares their wk: if it differs, even parts that
    // nobody touched must be encrypted again.
    sm4crypto key, next_key;
    // The key wrapped with the current password. A password is checked by trying to unwrap this,
    // so it must be renewed with each password change.
    std::string wrapped;
    // Both sides are absolute paths, for example "/Doc_0/Content.xml" to "/Doc_0/content.dat". The
    // first map stays as it is during a save, because parts are still read through it while the
    // second one fills.
    parts_map map, next_map;
    // Set when the whole package gets protected and cleared by the save that did it; from then on
    // the map lists those parts.
    bool protect_all = false; // parts that are plain on disk, too
    bool removing = false;    // the next saving writes everything in plain
    // Undone from the back: if an entry was changed twice, its oldest state is restored last.
    std::vector<part_change> changes;
};

// ---- reading ----

static std::string absolute(const char *path) { return *path == '/' ? path : "/" + std::string(path); }

// Gives null instead of raising; the caller owns the buffer. An empty vector may have a null data
// pointer, so a valid address is passed along with the length 0.
static fz_buffer *newBuffer(fz_context *ctx, const sm4_bytes &bytes)
{
    fz_buffer *buffer = nullptr;
    const unsigned char *data = bytes.empty() ? reinterpret_cast<const unsigned char *>("") : bytes.data();
    // fz_try is built on setjmp; without fz_var the value could be lost when an error jumps to the
    // catch.
    fz_var(buffer);
    fz_try(ctx) buffer = fz_new_buffer_from_copied_data(ctx, data, bytes.size());
    fz_catch(ctx) buffer = nullptr;
    return buffer;
}

// A missing entry and a failed read both give null, so callers need no fz_try of their own.
static fz_buffer *readArchive(fz_context *ctx, ofd_document *doc, const char *path)
{
    fz_buffer *bytes = nullptr;
    fz_var(bytes);
    fz_try(ctx) bytes
        = ofd_has_archive_entry(ctx, doc, path) ? fz_read_archive_entry(ctx, doc->archive, path) : nullptr;
    fz_catch(ctx) bytes = nullptr;
    return bytes;
}

// Encrypted parts are read from the archive alone: a map that names its own parts leads nowhere.
static bool decryptStored(
    fz_context *ctx, ofd_document *doc, const sm4crypto &key, const std::string &path, sm4_bytes *plain)
{
    fz_buffer *stored = readArchive(ctx, doc, path.c_str());
    unsigned char *data = nullptr;
    const size_t length = stored ? fz_buffer_storage(ctx, stored, &data) : 0;
    const bool done = sm4crypto_decrypt(&key, data, length, plain);
    fz_drop_buffer(ctx, stored);
    return done;
}

// Null when no protection is opened, the part is not in the map, or decryption fails. The stored
// path is handed out only after decryption succeeded. It uses the key of the package on disk, so
// reading goes on working between a change of protection and the save.
fz_buffer *ofd_read_protected(
    fz_context *ctx, ofd_document *doc, const char *path, std::string *encrypted_path)
{
    if (!doc->encryption)
        return nullptr;
    const auto found = doc->encryption->map.find(absolute(path));
    sm4_bytes plain;
    if (found == doc->encryption->map.end()
        || !decryptStored(ctx, doc, doc->encryption->key, found->second, &plain))
        return nullptr;
    *encrypted_path = found->second;
    return newBuffer(ctx, plain);
}

// Answers from the map of the package on disk: a part that the next save will encrypt for the
// first time does not count yet, and one whose protection is being removed still does.
bool ofd_is_protected_part(fz_context *, ofd_document *doc, const char *path)
{
    return doc->encryption && doc->encryption->map.count(absolute(path));
}

// Fills the map of an object that the document does not have yet. A root other than
// EncryptedEntries counts as failure, which catches a key that decrypts to something else. Entries
// lacking either path are skipped, and of two with the same Path the later one wins.
static bool readMap(fz_context *ctx, ofd_document *doc, ofd_encryption *encryption)
{
    sm4_bytes plain;
    if (!decryptStored(ctx, doc, encryption->key, encryption->info.map, &plain))
        return false;
    ofd_xml *root = ofd_parse_bytes(ctx, plain.data(), plain.size());
    const bool valid = fz_xml_is_tag(root, "EncryptedEntries");
    for (ofd_xml *node = fz_xml_down(valid ? root : nullptr); node; node = fz_xml_next(node)) {
        const char *path = fz_xml_att(node, "Path"), *stored = fz_xml_att(node, "EPath");
        if (path && stored)
            encryption->map[absolute(path)] = absolute(stored);
    }
    fz_drop_xml_tree(ctx, root);
    return valid;
}

// ---- users and passwords ----

// The user's own IV; packages without one use this.
static void setIv(sm4crypto *key, ofd_xml *user)
{
    // A value that sm4crypto_set_iv refuses is treated like a missing one.
    const char *text = fz_xml_get_text(fz_xml_find_down(user, "IVValue"));
    if (!text || !sm4crypto_set_iv(key, text))
        key->iv.assign(16, '0');
}

// Finds the user and unwraps his key; 0, or the code of what is wrong.
static int unlock(
    fz_context *ctx, ofd_document *doc, const char *user, const char *password, ofd_encryption *encryption)
{
    // Tries each protection until one opens. The code is that of the last one that knows the user:
    // if the first refuses the password and the second does not list him, the result stays
    // WRONG_PASSWORD. A failed try may leave its traces in the key, so callers discard the object
    // then.
    int code = WRONG_USER;
    for (const ofd_encrypt_info &info : ofd_read_encrypt_infos(ctx, doc)) {
        const ofd_seed_file seed(ctx, doc, info.seed);
        ofd_xml *node = seed.user(user);
        if (!node)
            continue;
        const char *wrapped = fz_xml_get_text(fz_xml_find_down(node, "EncryptedWK"));
        setIv(&encryption->key, node);
        if (wrapped && sm4crypto_set_encryptwk(&encryption->key, wrapped, password)) {
            encryption->user = user;
            encryption->info = info;
            encryption->wrapped = wrapped;
            // Until a new protection is set up, the next save goes on with the key that the
            // package has.
            encryption->next_key = encryption->key;
            return 0;
        }
        code = wrapped ? int(WRONG_PASSWORD) : int(OFD_ERROR_NO_NODE);
    }
    return code;
}

static bool passwordFits(const ofd_encryption *encryption, const char *password)
{
    // Unwrapping writes into the key, so a copy is used. As the wrapped key in memory is compared,
    // a new password counts at once, before the package is saved.
    sm4crypto key = encryption->next_key;
    return sm4crypto_set_encryptwk(&key, encryption->wrapped.c_str(), password);
}

// A null document counts as not encrypted, and so does one whose protection has been removed but
// which is not saved yet.
int ofd_is_encrypted(fz_context *, ofd_document *doc) { return doc && doc->encryption_state != PLAIN; }

// Reads the bodies of a package whose OFD.xml has just become readable.
static int loadPackage(fz_context *ctx, ofd_document *doc)
{
    int code = 0;
    fz_var(code);
    fz_try(ctx) ofd_load_package(ctx, doc);
    fz_catch(ctx)
    {
        // The exception ends here as a code, because the caller still has to take back the
        // protection it has attached.
        code = ofd_caught(ctx);
        fz_warn(ctx, "[ofd_open_encrypt_document] catch error %s", fz_caught_message(ctx));
    }
    return code;
}

// For packages where just some pages are encrypted: their page list existed before the key did.
// Pages outside the map were readable before and are left alone.
static void showUnlockedPages(fz_context *ctx, ofd_document *doc)
{
    for (fixpage *fix : doc->pages) {
        if (!ofd_is_protected_part(ctx, doc, fix->path.c_str()))
            continue;
        ofd_refresh_page(ctx, doc, fix);
        if (fix->loaded)
            ofd_reload_page_paths(ctx, fix->loaded);
    }
}

// A plain package accepts whatever user and password it gets. One that is already opened is only
// checked against them, and nothing is loaded again. Otherwise the new object goes to the document
// once both the key and the map could be read.
int ofd_open_encrypt_document(fz_context *ctx, ofd_document *doc, const char *user, const char *password)
{
    if (!doc || !user || !password)
        return OFD_ERROR_ARGUMENT;
    if (doc->encryption_state == PLAIN)
        return 0;
    if (doc->encryption) {
        if (doc->encryption->user != user)
            return WRONG_USER;
        return passwordFits(doc->encryption, password) ? 0 : int(WRONG_PASSWORD);
    }
    ofd_encryption *encryption = new ofd_encryption;
    int code = unlock(ctx, doc, user, password, encryption);
    // A map that is there but cannot be read is put down to the password; one that is not in the
    // archive is reported as a missing part.
    if (!code && !readMap(ctx, doc, encryption))
        code = ofd_has_archive_entry(ctx, doc, encryption->info.map.c_str()) ? int(WRONG_PASSWORD)
                                                                             : int(OFD_ERROR_NO_PART);
    if (code) {
        delete encryption;
        return code;
    }
    // Must be attached before the bodies are loaded, since ofd_read_protected looks for the key
    // and the map there.
    doc->encryption = encryption;
    // Kept across the loading and put back, so the outcome does not depend on what loading does to
    // this field.
    const int state = doc->encryption_state;
    if (state == ENCRYPTED)
        code = loadPackage(ctx, doc);
    doc->encryption_state = state;
    if (code) {
        // Back to the unopened document: the state still says encrypted and no key is attached, so
        // another attempt can start afresh.
        ofd_drop_bodies(ctx, doc);
        ofd_drop_encryption(ctx, doc);
    } else if (state == PAGES_ENCRYPTED)
        showUnlockedPages(ctx, doc);
    return code;
}

// A save that is still open is undone first, because its records hold references to entries and
// content taken out of them. Called with false, ofd_encrypt_parts_done does not delete the object,
// so the delete here is the only one.
void ofd_drop_encryption(fz_context *ctx, ofd_document *doc)
{
    if (doc->encryption)
        ofd_encrypt_parts_done(ctx, doc, false);
    delete doc->encryption;
    doc->encryption = nullptr;
}

// ---- protecting ----

static std::string joined(const std::vector<int> &numbers)
{
    std::string text;
    for (const int number : numbers)
        text += (text.empty() ? "" : ",") + std::to_string(number);
    return text;
}

// Commas and blanks separate in whatever mix: "1, 3,5" gives 1, 3 and 5. The inner skip passes the
// digits, the step of the loop passes the separators.
static std::vector<int> numbersOf(const std::string &text)
{
    std::vector<int> numbers;
    for (const char *at = text.c_str(); *at; at += strspn(at, ", ")) {
        numbers.push_back(fz_atoi(at));
        at += strcspn(at, ", ");
    }
    return numbers;
}

// A new protection, or the one there is with another key. The files that describe it go into the cache; the
// parts follow when the package is saved.
static int protect(
    fz_context *ctx, ofd_document *doc, ofd_encryption *encryption, const char *password, bool hasPages)
{
    // Works on copies of the info and the key, which are written back at the very end. A failure
    // on the way leaves the protection in memory as it was.
    ofd_encrypt_info info = encryption->info;
    // The first protection gets the id "1" and "/decryptseed.dat". With ids up to 2 present, the
    // new one is "3" with "/decryptseed_3.dat" and "/entriesmap_3.dat", so the files of different
    // protections do not collide.
    if (info.id.empty()) {
        int highest = 0;
        for (const ofd_encrypt_info &other : ofd_read_encrypt_infos(ctx, doc))
            highest = std::max(highest, fz_atoi(other.id.c_str()));
        info.id = std::to_string(highest + 1);
        const std::string tail = highest ? "_" + info.id + ".dat" : ".dat";
        info.seed = "/decryptseed" + tail;
        info.map = "/entriesmap" + tail;
    }
    info.has_pages = hasPages;
    if (!hasPages)
        info.pages.clear();

    sm4crypto key = encryption->next_key;
    std::string iv, wrapped;
    ofd_seed_file seed(ctx, doc, info.seed);
    ofd_xml *user = seed.user(encryption->user.c_str());
    // A user who is already listed keeps his IVValue; just a new one has it written from the key.
    if (!user) {
        if (!seed.root)
            seed.create(info.id);
        user = seed.addUser(encryption->user.c_str());
        if (!sm4crypto_get_iv(&key, &iv) || !ofd_set_child_text(ctx, user, "IVValue", iv.c_str()))
            return OFD_ERROR_GENERIC;
    }
    if (!sm4crypto_get_encryptwk(&key, &wrapped, password))
        return 1;
    // The order matters: the protection is listed only after its seed file has been saved, so a
    // failed save adds no listing for it.
    if (!ofd_set_child_text(ctx, user, "EncryptedWK", wrapped.c_str()) || !seed.save()
        || !ofd_write_encrypt_info(ctx, doc, info))
        return OFD_ERROR_GENERIC;
    encryption->info = info;
    encryption->next_key = key;
    encryption->wrapped = wrapped;
    // Protecting again before a save cancels a pending removal; the map on disk is still loaded
    // and remains in use.
    encryption->removing = false;
    return 0;
}

// The protection that the operation goes on with, or a new one for the user; null with the code of what is
// wrong. A protection that is being removed counts as none.
static ofd_encryption *beginProtection(ofd_document *doc, const char *user, int *code)
{
    // User names are compared without regard to case. The result is either the document's own
    // object or a new one that nobody owns yet, so it has to go through endProtection, which
    // attaches or deletes it.
    ofd_encryption *encryption = doc->encryption;
    *code = 0;
    if (doc->encryption_state != PLAIN && !encryption)
        *code = NOT_OPENED;
    else if (encryption && !encryption->removing && strcasecmp(encryption->user.c_str(), user))
        *code = WRONG_USER;
    if (*code)
        return nullptr;
    if (!encryption)
        encryption = new ofd_encryption;
    if (encryption->user.empty() || encryption->removing)
        encryption->user = user;
    return encryption;
}

// A failed new object is deleted, while one that the document already had stays. The caller must
// not use the pointer after a failure.
static int endProtection(ofd_document *doc, ofd_encryption *encryption, int code, int state)
{
    if (!code) {
        doc->encryption = encryption;
        doc->encryption_state = state;
    } else if (!doc->encryption) {
        delete encryption;
    }
    return code;
}

int ofd_document_pwd_encrypt(fz_context *ctx, ofd_document *doc, const char *user, const char *password)
{
    if (!doc || !user || !password || !*password)
        return OFD_ERROR_ARGUMENT;
    int code;
    ofd_encryption *encryption = beginProtection(doc, user, &code);
    if (!encryption)
        return code;
    // Returning without endProtection leaks nothing: in a state other than PLAIN, beginProtection
    // gives the document's own object.
    if (doc->encryption_state == ENCRYPTED && passwordFits(encryption, password))
        return 0;
    code = protect(ctx, doc, encryption, password, false);
    // An earlier request that is not saved yet survives when this call fails.
    encryption->protect_all = encryption->protect_all || !code;
    return endProtection(doc, encryption, code, ENCRYPTED);
}

int ofd_document_pwd_encrypt_pages(
    fz_context *ctx, ofd_document *doc, const char *user, const char *password, const int *pages, int count)
{
    if (!doc || !user || !password || !*password || !pages || count < 1)
        return OFD_ERROR_ARGUMENT;
    // Checked before anything is changed, so one unknown page number refuses the whole call.
    for (int i = 0; i < count; ++i) {
        if (!ofd_find_page(doc, pages[i]))
            return OFD_ERROR_ARGUMENT;
    }
    int code;
    ofd_encryption *encryption = beginProtection(doc, user, &code);
    if (!encryption)
        return code;
    const bool known = doc->encryption_state != PLAIN;
    if (known && !passwordFits(encryption, password))
        return WRONG_PASSWORD;
    if (doc->encryption_state == ENCRYPTED)
        return 0; // these pages are protected with all the others

    // The new pages join the old ones, sorted and without duplicates: "1,4" with 4 and 2 gives
    // "1,2,4". The old text is kept for the case that writing fails.
    const std::string before = encryption->info.pages;
    std::vector<int> numbers = numbersOf(before);
    numbers.insert(numbers.end(), pages, pages + count);
    std::sort(numbers.begin(), numbers.end());
    numbers.erase(std::unique(numbers.begin(), numbers.end()), numbers.end());
    encryption->info.pages = joined(numbers);
    // A package that was plain needs a key and a seed file. One with protected pages keeps its
    // key, and just the list of pages is written again.
    if (!known)
        code = protect(ctx, doc, encryption, password, true);
    else if (!ofd_write_encrypt_info(ctx, doc, encryption->info))
        code = OFD_ERROR_GENERIC;
    if (code)
        encryption->info.pages = before;
    return endProtection(doc, encryption, code, PAGES_ENCRYPTED);
}

int ofd_document_pwd_decrypt(fz_context *ctx, ofd_document *doc, const char *user, const char *password)
{
    if (!doc || !user || !password)
        return OFD_ERROR_ARGUMENT;
    // Checks the password and, if the package was not opened yet, loads the key and map that
    // saving needs to write the parts in plain.
    const int code = ofd_open_encrypt_document(ctx, doc, user, password);
    if (code || !doc->encryption || doc->encryption_state == PLAIN)
        return code;
    // The parts are still read through the map; saving writes them in plain.
    ofd_encryption *encryption = doc->encryption;
    ofd_delete_entry(ctx, doc, encryption->info.seed.c_str());
    ofd_delete_entry(ctx, doc, "/Encryptions.xml");
    // The object outlives this call: ofd_encrypt_parts sees the flag and restores the parts, and
    // ofd_encrypt_parts_done deletes the object once the new package is in place.
    encryption->removing = true;
    encryption->protect_all = false;
    encryption->info.pages.clear();
    doc->encryption_state = PLAIN;
    return 0;
}

int ofd_document_change_pwd(
    fz_context *ctx, ofd_document *doc, const char *user, const char *old_password, const char *new_password)
{
    if (!doc || !user || !old_password || !new_password || !*new_password)
        return OFD_ERROR_ARGUMENT;
    // A separate object, so the password can be changed in a package that has not been opened, and
    // a failed unlock leaves the document's protection alone.
    ofd_encryption temporary;
    if (doc->encryption_state == PLAIN)
        return OFD_ERROR_NO_PART; // Encryptions.xml
    if (unlock(ctx, doc, user, old_password, &temporary))
        return OFD_ERROR_GENERIC;
    if (!strcmp(old_password, new_password))
        return 0;
    std::string wrapped;
    const ofd_seed_file seed(ctx, doc, temporary.info.seed);
    ofd_xml *node = seed.user(user);
    // The document's content key and map are not touched; the new wrapping goes into the seed
    // file, and this function marks no part for encrypting again.
    if (!sm4crypto_rewrap_encryptwk(&temporary.key, &wrapped, new_password)
        || !ofd_set_child_text(ctx, node, "EncryptedWK", wrapped.c_str()))
        return OFD_ERROR_GENERIC;
    if (ofd_xml *certificate = fz_xml_find_down(node, "UserCert"))
        fz_xml_remove(ctx, certificate);
    fz_xml_set_attribute(ctx, seed.root, "EncryptCaseId", "1.1.1");
    if (!seed.save())
        return OFD_ERROR_GENERIC;
    // Keeps the check in memory in step with the seed file; otherwise passwordFits would go on
    // accepting the old password and refuse the new one.
    if (doc->encryption && doc->encryption->user == user)
        doc->encryption->wrapped = wrapped;
    return 0;
}

// ---- protected pages ----

bool ofd_is_page_locked(fz_context *ctx, ofd_document *doc, int number)
{
    // Once the package is opened no page is locked, though the protection is still there.
    if (doc->encryption_state != PAGES_ENCRYPTED || doc->encryption)
        return false;
    const std::vector<int> numbers = numbersOf(ofd_get_page_encrypt(ctx, doc));
    return std::find(numbers.begin(), numbers.end(), number) != numbers.end();
}

// Together with ofd_set_protected_page_ids this carries the list over a renumbering: numbers
// become ids here and numbers again there. If the page with id 40 moves from number 3 to 4, "3"
// becomes "4". Numbers without a page are left out.
std::vector<int> ofd_protected_page_ids(fz_context *ctx, ofd_document *doc)
{
    std::vector<int> ids;
    if (!doc || doc->encryption_state != PAGES_ENCRYPTED)
        return ids;
    for (const int number : numbersOf(ofd_get_page_encrypt(ctx, doc))) {
        if (const fixpage *fix = ofd_find_page(doc, number))
            ids.push_back(fix->id);
    }
    return ids;
}

void ofd_set_protected_page_ids(fz_context *ctx, ofd_document *doc, const std::vector<int> &ids)
{
    if (doc->encryption_state != PAGES_ENCRYPTED)
        return;
    // Built from the pages that exist now, so the id of a removed page drops out.
    std::vector<int> numbers;
    for (const fixpage *fix : doc->pages) {
        if (std::find(ids.begin(), ids.end(), fix->id) != ids.end())
            numbers.push_back(fix->number);
    }
    for (ofd_encrypt_info &info : ofd_read_encrypt_infos(ctx, doc)) {
        if (!info.has_pages || info.pages == joined(numbers))
            continue;
        info.pages = joined(numbers);
        ofd_write_encrypt_info(ctx, doc, info);
        // The copy in memory must follow, because saving takes the pages to encrypt from it and
        // not from the file.
        if (doc->encryption && doc->encryption->info.id == info.id)
            doc->encryption->info.pages = info.pages;
        break;
    }
}

// ---- saving ----

static const char *archiveEntry(fz_context *ctx, fz_archive *archive, int index)
{
    const char *name = nullptr;
    fz_var(name);
    // Null past the end, without an archive or after an error; the loops over the archive rely on
    // this to stop.
    fz_try(ctx) name = archive && index < fz_count_archive_entries(ctx, archive)
        ? fz_list_archive_entry(ctx, archive, index)
        : nullptr;
    fz_catch(ctx) name = nullptr;
    return name;
}

static std::string folded(std::string text)
{
    // tolower is undefined for negative values, which a plain char can have for bytes outside
    // ASCII.
    for (char &c : text)
        c = char(tolower((unsigned char)c));
    return text;
}

// "/Doc_0/Content.xml" is stored as "/Doc_0/content.dat", or "content_3.dat" for protection 3. Two parts may
// differ in their extensions alone, so a name in use gets a number.
static std::string encryptedName(
    const std::string &path, const std::string &id, std::unordered_set<std::string> *used)
{
    // The folder keeps its case and the file name is lowered. With id "1", "page.xml" gets
    // "page.dat", and "page.png" in the same folder then gets "page-2.dat".
    const std::string folder = ofd_path_folder(path), file = folded(path.substr(folder.size()));
    const std::string stem = folder + file.substr(0, file.rfind('.')) + (id == "1" ? "" : "_" + id);
    std::string name = stem + ".dat";
    // The insert both tests and reserves the name. Names are compared without case, so two that
    // differ in case alone do not meet in one package.
    for (int number = 2; !used->insert(folded(name)).second; ++number)
        name = stem + "-" + std::to_string(number) + ".dat";
    return name;
}

// Remembers the part before it is changed for saving. The reference goes to the list.
static void remember(ofd_encryption *encryption, ofd_entry *entry, bool fresh, bool replace)
{
    part_change change
        = { entry, fresh, replace, false, entry->state, entry->encrypted_path, nullptr, nullptr, nullptr };
    // Swapping with the nulls of the record moves the ownership there and leaves the entry empty
    // for its new content.
    if (replace) {
        std::swap(change.xml, entry->xml);
        std::swap(change.bytes, entry->bytes);
        std::swap(change.stored, entry->stored);
    }
    encryption->changes.push_back(change);
}

// Puts bytes, or a marker without any, in the place of a part until saving is over.
static bool putForSaving(
    fz_context *ctx, ofd_document *doc, const std::string &path, const sm4_bytes &bytes, int state)
{
    fz_buffer *buffer = newBuffer(ctx, bytes);
    if (!buffer)
        return false;
    // An entry that was cached lends its place and gets its content back later; one made here is
    // marked fresh, so that ofd_encrypt_parts_done forgets it altogether.
    ofd_entry *entry = ofd_lookup_entry(doc, path.c_str());
    if (entry) {
        remember(doc->encryption, entry, false, true);
        entry->bytes = buffer;
    } else {
        entry = ofd_put_entry(ctx, doc, nullptr, path.c_str(), buffer);
        remember(doc->encryption, entry, true, false);
    }
    // ENTRY_CLEAN stands for ordinary content to be written: an added entry remains added, others
    // become changed. The other states are taken over as they are.
    if (state != ENTRY_CLEAN)
        entry->state = state;
    else if (entry->state != ENTRY_ADDED)
        entry->state = ENTRY_CHANGED;
    return true;
}

static void deleteForSaving(fz_context *ctx, ofd_document *doc, const std::string &path)
{
    // A part that is not in the archive needs no marker to keep it out.
    if (ofd_has_archive_entry(ctx, doc, path.c_str()))
        putForSaving(ctx, doc, path, sm4_bytes(), ENTRY_DELETED);
}

static bool storeEncrypted(fz_context *ctx, ofd_document *doc, const std::string &path, fz_buffer *plain)
{
    unsigned char *data = nullptr;
    const size_t length = fz_buffer_storage(ctx, plain, &data);
    sm4_bytes encrypted;
    // Uses the next key, since this is for the package being written, while reading still uses the
    // old one.
    return sm4crypto_encrypt(&doc->encryption->next_key, data, length, &encrypted)
        && putForSaving(ctx, doc, path, encrypted, ENTRY_CLEAN);
}

// Stores one part encrypted and keeps its plain form out of the written package.
static bool encryptPart(
    fz_context *ctx, ofd_document *doc, const std::string &path, const std::string &stored)
{
    // The plain content has to be read before the entry is marked below.
    fz_buffer *plain = ofd_read_entry_buffer(ctx, doc, path.c_str());
    if (!plain || !storeEncrypted(ctx, doc, stored, plain)) {
        fz_drop_buffer(ctx, plain);
        return false;
    }
    bool done = true;
    if (ofd_entry *entry = ofd_lookup_entry(doc, path.c_str())) {
        // The state must be remembered before the next two lines overwrite it.
        remember(doc->encryption, entry, false, false);
        entry->state = ENTRY_DECRYPTED;
        entry->encrypted_path = stored;
        if (entry->xml) { // the archive will have no plain form that digests could see
            part_change &change = doc->encryption->changes.back();
            // The record that remember has just appended. The old buffer moves into it, and
            // nothing may be appended while this reference is in use, as the vector could move.
            change.new_stored = true;
            change.stored = entry->stored;
            entry->stored = fz_keep_buffer(ctx, plain);
        }
    } else if (ofd_has_archive_entry(ctx, doc, path.c_str())) {
        // A part that is not cached gets an empty entry with this state, so its plain form in the
        // archive is not taken over.
        done = putForSaving(ctx, doc, path, sm4_bytes(), ENTRY_DECRYPTED);
    }
    fz_drop_buffer(ctx, plain);
    return done;
}

static bool describesProtection(const std::string &path)
{
    const std::string name = folded(path);
    // These files are needed to find and unwrap the key, so they have to stay readable without it.
    // 12 is the length of "/decryptseed", which also matches "/decryptseed_3.dat".
    return name == "/encryptions.xml" || !name.compare(0, 12, "/decryptseed");
}

// The parts that the written package holds encrypted.
static std::vector<std::string> partsToProtect(fz_context *ctx, ofd_document *doc)
{
    const ofd_encryption *encryption = doc->encryption;
    // Holds the files that are themselves encrypted forms, so that none is encrypted a second
    // time. It must be complete before the first add, hence the two loops over the map.
    std::unordered_set<std::string> stored = { encryption->info.map }, seen;
    std::vector<std::string> parts;
    const auto add = [&](const std::string &path) {
        if (path.back() != '/' && !describesProtection(path) && !stored.count(path)
            && seen.insert(path).second)
            parts.push_back(path);
    };
    for (const auto &[path, place] : encryption->map)
        stored.insert(place);
    for (const auto &[path, place] : encryption->map)
        add(path);
    // Here the listed pages and their annotations join what the map already has; other parts stay
    // plain even when they were changed.
    if (doc->encryption_state == PAGES_ENCRYPTED) {
        for (const int number : numbersOf(encryption->info.pages)) {
            const fixpage *fix = ofd_find_page(doc, number);
            const std::string annots = fix ? ofd_page_get_annot_path(ctx, doc, fix) : std::string();
            if (fix)
                add(ofd_find_part(ctx, doc, fix->path));
            if (!annots.empty())
                add(annots);
        }
        return parts;
    }
    // The archive is walked just for a newly protected package. Later saves leave its plain parts
    // alone and add the changed and new ones from the cache.
    if (encryption->protect_all) {
        for (int i = 0; const char *name = archiveEntry(ctx, doc->archive, i); ++i)
            add(absolute(name));
    }
    for (const ofd_entry *entry : doc->entries) {
        if (entry->state == ENTRY_CHANGED || entry->state == ENTRY_ADDED)
            add(entry->path);
    }
    return parts;
}

static bool storeMap(fz_context *ctx, ofd_document *doc)
{
    const ofd_encryption *encryption = doc->encryption;
    ofd_xml *root = fz_xml_new_element(ctx, "ofd", "EncryptedEntries",
        fz_xml_new_attribute_list(
            ctx, 2, "xmlns:ofd", "http://www.ofdspec.org/2016", "ID", encryption->info.id.c_str()));
    bool done = root != nullptr;
    // After a failed append, done stays false and the remaining entries are skipped; the cleanup
    // below runs either way.
    for (const auto &[path, place] : encryption->next_map)
        done = done
            && fz_xml_append_child(ctx, root, "EncryptEntry",
                fz_xml_new_attribute_list(ctx, 2, "Path", path.c_str(), "EPath", place.c_str()));
    fz_buffer *text = done ? fz_xml_to_buffer(ctx, root) : nullptr;
    done = text && storeEncrypted(ctx, doc, encryption->info.map, text);
    fz_drop_buffer(ctx, text);
    fz_drop_xml_tree(ctx, root);
    return done;
}

static bool protectParts(fz_context *ctx, ofd_document *doc)
{
    ofd_encryption *encryption = doc->encryption;
    const bool newKey = encryption->key.wk != encryption->next_key.wk;
    // Names of the archive, the cache and the map file itself, so that encryptedName does not
    // choose one that is taken.
    std::unordered_set<std::string> used;
    for (int i = 0; const char *name = archiveEntry(ctx, doc->archive, i); ++i)
        used.insert(folded(absolute(name)));
    for (const ofd_entry *entry : doc->entries)
        used.insert(folded(entry->path));
    used.insert(folded(encryption->info.map));

    for (const std::string &path : partsToProtect(ctx, doc)) {
        ofd_entry *entry = ofd_lookup_entry(doc, path.c_str());
        // A part without a cache entry has not been changed; ENTRY_DECRYPTED stands for that here.
        // The reference is dropped at once, as encryptPart looks the entry up again.
        const int state = entry ? entry->state : int(ENTRY_DECRYPTED);
        ofd_drop_entry(ctx, entry);
        const auto old = encryption->map.find(path);
        const bool stored = old != encryption->map.end();
        // A deleted part takes its encrypted form with it and is left out of the new map.
        if (state == ENTRY_DELETED) {
            if (stored)
                deleteForSaving(ctx, doc, old->second);
            continue;
        }
        const std::string place = stored ? old->second : encryptedName(path, encryption->info.id, &used);
        // A part that is stored already, unchanged and under the same key keeps its encrypted file
        // as it is. A part with a stored place keeps that place even when it is encrypted again.
        const bool changed = !stored || newKey || state == ENTRY_CHANGED || state == ENTRY_ADDED;
        if (changed && !encryptPart(ctx, doc, path, place))
            return false;
        encryption->next_map[path] = place;
    }
    // The map is written again just when its content or the key differs.
    return (!newKey && encryption->next_map == encryption->map) || storeMap(ctx, doc);
}

static bool restoreParts(fz_context *ctx, ofd_document *doc)
{
    for (const auto &[path, place] : doc->encryption->map) {
        // Marks the encrypted form for deletion in the cache; the decryption below reads the
        // archive and still gets its bytes.
        deleteForSaving(ctx, doc, place);
        ofd_entry *entry = ofd_lookup_entry(doc, path.c_str());
        // Content that is already decrypted in the cache needs another state and no second
        // decryption.
        if (entry && entry->state == ENTRY_DECRYPTED) {
            remember(doc->encryption, entry, false, false);
            entry->state = ENTRY_DECRYPTING;
        } else if (entry) {
            ofd_drop_entry(ctx, entry); // changed or deleted: saving knows what to do
        } else {
            sm4_bytes plain;
            if (!decryptStored(ctx, doc, doc->encryption->key, place, &plain)
                || !putForSaving(ctx, doc, path, plain, ENTRY_DECRYPTING))
                return false;
        }
    }
    deleteForSaving(ctx, doc, doc->encryption->info.map);
    return true;
}

// Call it before writing the package. After 0 the cache stays prepared for saving until
// ofd_encrypt_parts_done is called; after an error the changes have been undone already.
int ofd_encrypt_parts(fz_context *ctx, ofd_document *doc)
{
    if (!doc->encryption)
        return 0;
    const bool done = doc->encryption->removing ? restoreParts(ctx, doc) : protectParts(ctx, doc);
    if (done)
        return 0;
    ofd_encrypt_parts_done(ctx, doc, false);
    fz_warn(ctx, "[ofd_encrypt_parts] a part cannot be %s",
        doc->encryption->removing ? "decrypted" : "encrypted");
    return OFD_ERROR_RESOURCE;
}

// Pass true once the written package has replaced the old one, false to undo. Either way the log
// is emptied and its references are released.
void ofd_encrypt_parts_done(fz_context *ctx, ofd_document *doc, bool moved)
{
    ofd_encryption *encryption = doc->encryption;
    if (!encryption)
        return;
    for (; !encryption->changes.empty(); encryption->changes.pop_back()) {
        part_change &change = encryption->changes.back();
        ofd_entry *entry = change.entry;
        if (change.fresh) {
            ofd_forget_entry(ctx, doc, entry); // the archive has it now, or never had it
        } else if (!moved) {
            // After the swaps the entry has its old content, and the record holds what was made
            // for saving, which is dropped below. With moved set there is no swap, so the old
            // content is dropped instead.
            if (change.replaced) {
                std::swap(entry->xml, change.xml);
                std::swap(entry->bytes, change.bytes);
            }
            if (change.replaced || change.new_stored)
                std::swap(entry->stored, change.stored);
            entry->state = change.state;
            entry->encrypted_path = change.encrypted_path;
        }
        fz_drop_xml_tree(ctx, change.xml);
        fz_drop_buffer(ctx, change.bytes);
        fz_drop_buffer(ctx, change.stored);
        ofd_drop_entry(ctx, entry);
    }
    // The package on disk is plain now, so neither the key nor the map is needed any longer.
    if (moved && encryption->removing) {
        delete encryption;
        doc->encryption = nullptr;
        return;
    }
    if (moved) {
        // From here on reading must use what was just written, so the map and the key change
        // together.
        encryption->map.swap(encryption->next_map);
        encryption->key = encryption->next_key;
        encryption->protect_all = false;
    }
    // Drops the outdated map after a success and the half-filled one after a failure. A failed
    // save keeps next_key and protect_all, so the next one tries the same again.
    encryption->next_map.clear();
}

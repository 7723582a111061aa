/*
 * Opens, sets up, changes and removes the password protection of a package. A password unwraps the
 * user's key from a seed file; the key opens a map from the path of a part to the place of its
 * encrypted form, and protected parts are read through that map. State and record belong together:
 * a protected state without doc->encryption means not opened yet, and a record with the state
 * KWPW_UNPROTECTED means that the protection is being removed. Protecting and removing prepare
 * only the files that describe the protection, while the parts follow at saving.
 */
#include "engine/ofd/protect/encryption.h"

#include "engine/fitz/util.h"
#include "engine/ofd/protect/encryption_state.h"
#include "engine/ofd/read/bodies.h"
#include "engine/ofd/read/elements.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/open.h"
#include "engine/ofd/read/page.h"

#include <algorithm>
#include <cstring>
#include <strings.h>

// ---- reading ----

std::string ofd_absolute_path(const char *path) { return *path == '/' ? path : "/" + std::string(path); }

// A part that cannot be read goes to the cipher as no data of length 0, whose answer then decides.
// The key here is the one that the stored parts were written with, not next_key.
bool ofd_decrypt_stored(
    fz_context *ctx, ofd_document *doc, const sm4crypto &key, const std::string &path, sm4_bytes *plain)
{
    fz_buffer *stored = ofd_read_archive_part(ctx, doc, path.c_str());
    unsigned char *data = nullptr;
    const size_t length = stored ? fz_buffer_storage(ctx, stored, &data) : 0;
    const bool done = sm4crypto_decrypt(&key, data, length, plain);
    fz_drop_buffer(ctx, stored);
    return done;
}

// Null has several meanings: no protection is open, the map lacks the part, or it could not be
// decrypted. encrypted_path is set on success alone.
fz_buffer *ofd_read_protected(
    fz_context *ctx, ofd_document *doc, const char *path, std::string *encrypted_path)
{
    if (!doc->encryption)
        return nullptr;
    const auto found = doc->encryption->map.find(ofd_absolute_path(path));
    sm4_bytes plain;
    if (found == doc->encryption->map.end()
        || !ofd_decrypt_stored(ctx, doc, doc->encryption->key, found->second, &plain))
        return nullptr;
    *encrypted_path = found->second;
    return ofd_new_bytes(ctx, plain.data(), plain.size());
}

// Looks only at the map, so before the package is opened no part counts as protected.
bool ofd_is_protected_part(ofd_document *doc, const char *path)
{
    return doc->encryption && doc->encryption->map.count(ofd_absolute_path(path));
}

// Finds a part whatever the case of its letters. With both "/Doc_0/A.xml" and "/doc_0/a.xml" in
// the map the name is ambiguous, and the result is empty as if there were none.
std::string ofd_find_protected_part(const ofd_document *doc, const std::string &path)
{
    std::string found;
    if (doc->encryption)
        for (const auto &[part, place] : doc->encryption->map)
            if (!strcasecmp(part.c_str(), path.c_str())) {
                if (!found.empty())
                    return {}; // as in the archive
                found = part;
            }
    return found;
}

// False when the key doesn't open it. Two places for one part hold two documents under one name.
static bool readMap(
    fz_context *ctx, ofd_document *doc, const std::string &file, ofd_encryption *encryption, parts_map *map)
{
    // Entries are added to the map given, not put in place of it, so compareMaps can lay several
    // files over each other.
    sm4_bytes plain;
    if (!ofd_decrypt_stored(ctx, doc, encryption->key, file, &plain))
        return false;
    ofd_xml *root = ofd_parse_bytes(ctx, plain.data(), plain.size());
    // Decrypting may succeed and still yield something else, so only the expected root element
    // proves that the key fits.
    const bool valid = fz_xml_is_tag(root, "EncryptedEntries");
    for (ofd_xml *node = fz_xml_down(valid ? root : nullptr); node; node = fz_xml_next(node)) {
        const char *path = fz_xml_att(node, "Path"), *stored = fz_xml_att(node, "EPath");
        if (!path || !stored)
            continue;
        // A path met for the first time gets an empty place here; an empty other below thus means
        // that no earlier entry named it.
        std::string &place = (*map)[ofd_absolute_path(path)];
        const std::string other = place;
        place = ofd_absolute_path(stored);
        // Set when a path has two different places, or when it is encrypted elsewhere while the
        // archive also holds something under its own name. A part encrypted in its own place is no
        // such case. The flag is never cleared here, so one finding is enough.
        doc->has_two_places = doc->has_two_places || (!other.empty() && other != place)
            || (place != ofd_absolute_path(path) && ofd_has_archive_entry(ctx, doc, path));
    }
    kw_drop_xml_tree(ctx, root);
    return valid;
}

// The maps of other users may name other places, and can only be read with this key.
static void compareMaps(fz_context *ctx, ofd_document *doc, ofd_encryption *encryption)
{
    // Works on a copy: the other maps serve for comparison alone and must not change where this
    // user's parts are read. A map that this key cannot open can't be compared, and so counts as a
    // second place.
    parts_map all = encryption->map;
    for (const ofd_encrypt_info &info : ofd_read_encrypt_infos(ctx, doc))
        if (info.map != encryption->info.map && !readMap(ctx, doc, info.map, encryption, &all))
            doc->has_two_places = true;
}

void ofd_name_protected_parts(const ofd_document *doc, std::vector<std::string> *names)
{
    if (!doc->encryption)
        return;
    parts_map parts;
    // The map is turned round, from place to part. With "/Doc_0/Page.xml" stored at "/x/1.dat",
    // the name "/x/1.dat" in the list becomes "/Doc_0/Page.xml"; names that are no such place stay
    // as they are.
    for (const auto &[path, place] : doc->encryption->map)
        parts[place] = path;
    for (std::string &name : *names)
        if (const auto part = parts.find(name); part != parts.end())
            name = part->second;
}

bool ofd_read_protected_places(fz_context *ctx, ofd_document *doc)
{
    ofd_encryption *encryption = doc->encryption;
    if (!encryption)
        return true;
    // While a removal, a protection of everything or another key is pending, the map is left as it
    // is and the caller is told so.
    if (encryption->dropped || encryption->protect_all || encryption->key.wk != encryption->next_key.wk)
        return false;
    // The map is emptied by the swap, so entries gone from the file do not linger. If reading
    // fails, the second swap brings the former ones back, and whatever was half read goes with
    // before.
    parts_map before;
    before.swap(encryption->map);
    const bool done = readMap(ctx, doc, encryption->info.map, encryption, &encryption->map);
    if (!done)
        before.swap(encryption->map);
    return done;
}

// ---- users and passwords ----

// The user's own IV; packages without one use this.
static void setIv(sm4crypto *key, ofd_xml *user)
{
    const char *text = kw_xml_get_text(fz_xml_find_down(user, "IVValue"));
    // A value that cannot be used is treated like a missing one. The replacement is sixteen
    // characters '0', not sixteen zero bytes.
    if (!text || !sm4crypto_set_iv(key, text))
        key->iv.assign(16, '0');
}

// Finds the user and unwraps his key; 0, or the code of what is wrong.
static int unlock(
    fz_context *ctx, ofd_document *doc, const char *user, const char *password, ofd_encryption *encryption)
{
    // The user may stand in several seed files, so a failure does not end the search. If none
    // opens, the code tells of the last file that names him; it stays at wrong user when no file
    // does.
    int code = OFD_ERROR_WRONG_USER;
    for (const ofd_encrypt_info &info : ofd_read_encrypt_infos(ctx, doc)) {
        const ofd_seed_file seed(ctx, doc, info.seed);
        ofd_xml *node = seed.user(user);
        if (!node)
            continue;
        const char *wrapped = kw_xml_get_text(fz_xml_find_down(node, "EncryptedWK"));
        setIv(&encryption->key, node);
        if (wrapped && sm4crypto_set_encryptwk(&encryption->key, wrapped, password)) {
            // User, info and wrapped key are stored together, and only on success. From here
            // next_key equals key; protect() later replaces next_key alone, so that stored parts
            // remain readable with the old one.
            encryption->user = user;
            encryption->info = info;
            encryption->wrapped = wrapped;
            encryption->next_key = encryption->key;
            return 0;
        }
        code = wrapped ? int(OFD_ERROR_WRONG_PASSWORD) : int(OFD_ERROR_NO_NODE);
    }
    return code;
}

static bool passwordFits(const ofd_encryption *encryption, const char *password)
{
    // Unwrapping writes into the key, so a copy is tried and a wrong password does no harm to the
    // open record. It is checked against the wrapped key in memory, which also holds a change that
    // has not been saved.
    sm4crypto key = encryption->next_key;
    return sm4crypto_set_encryptwk(&key, encryption->wrapped.c_str(), password);
}

// Reads the bodies of a package whose OFD.xml has just become readable.
static int loadPackage(fz_context *ctx, ofd_document *doc)
{
    // An error raised while loading becomes a code here, so that the caller can still take back
    // what it has set up.
    int code = 0;
    fz_var(code);
    fz_try(ctx) ofd_load_package(ctx, doc);
    fz_catch(ctx)
    {
        code = ofd_caught(ctx);
        fz_warn(ctx, "[ofd_open_encrypt_document] catch error %s", fz_caught_message(ctx));
    }
    return code;
}

static void showUnlockedPages(fz_context *ctx, ofd_document *doc)
{
    for (fixpage *fix : doc->pages) {
        // The path must be known before it can be looked up in the map. Pages outside the map were
        // readable all along and keep what they have.
        ofd_locate_page(ctx, doc, fix);
        if (!ofd_is_protected_part(doc, fix->path.c_str()))
            continue;
        ofd_refresh_page(ctx, doc, fix);
        if (fix->loaded)
            ofd_reload_page_paths(ctx, fix->loaded);
    }
}

int ofd_open_encrypt_document(fz_context *ctx, ofd_document *doc, const char *user, const char *password)
{
    if (!doc || !user || !password)
        return OFD_ERROR_ARGUMENT;
    if (doc->encryption_state == KWPW_UNPROTECTED)
        return 0;
    // Once opened, nothing is loaded again: the call only checks name and password. The name must
    // match exactly, including the case of its letters.
    if (doc->encryption) {
        if (doc->encryption->user != user)
            return OFD_ERROR_WRONG_USER;
        return passwordFits(doc->encryption, password) ? 0 : int(OFD_ERROR_WRONG_PASSWORD);
    }
    ofd_encryption *encryption = new ofd_encryption;
    int code = unlock(ctx, doc, user, password, encryption);
    // The key was unwrapped, but its map did not open. If the archive holds the file, the password
    // is blamed; otherwise the part is reported as missing.
    if (!code && !readMap(ctx, doc, encryption->info.map, encryption, &encryption->map))
        code = ofd_has_archive_entry(ctx, doc, encryption->info.map.c_str()) ? int(OFD_ERROR_WRONG_PASSWORD)
                                                                             : int(OFD_ERROR_NO_PART);
    if (code) {
        delete encryption;
        return code;
    }
    compareMaps(ctx, doc, encryption);
    // The record must hang at the document before loading, for ofd_read_protected looks for key
    // and map there.
    doc->encryption = encryption;
    // Kept across the loading and put back afterwards, whatever that does to the state.
    const int state = doc->encryption_state;
    if (state == KWPW_PROTECTED)
        code = loadPackage(ctx, doc);
    doc->encryption_state = state;
    // Bodies read halfway go together with the key, so that the next attempt starts from the
    // locked state again.
    if (code) {
        ofd_drop_bodies(ctx, doc);
        ofd_drop_encryption(ctx, doc);
    } else if (state == KWPW_PAGES_PROTECTED)
        showUnlockedPages(ctx, doc);
    return code;
}

void ofd_drop_encryption(fz_context *ctx, ofd_document *doc)
{
    // This needs the record, so it comes before the delete. The flag below goes, too, since it was
    // found out with the maps of this record.
    if (doc->encryption)
        ofd_encrypt_parts_done(ctx, doc, false);
    delete doc->encryption;
    doc->encryption = nullptr;
    doc->has_two_places = false;
}

// ---- protecting ----

static std::string joined(const std::vector<int> &numbers)
{
    std::string text;
    for (const int number : numbers)
        text += (text.empty() ? "" : ",") + std::to_string(number);
    return text;
}

std::vector<int> ofd_page_numbers(const std::string &text)
{
    std::vector<int> numbers;
    // Commas and blanks both separate: "1, 3 7" gives 1, 3 and 7. An empty text gives no numbers.
    // joined() writes the form with commas alone.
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
    // Info and key are changed as copies and given to the record at the very end, so a failure on
    // the way leaves the record as it was.
    ofd_encrypt_info info = encryption->info;
    if (info.id.empty()) {
        // The first protection gets ID 1 and "/decryptseed.dat". Where 1 and 3 exist already, the
        // new one is 4 with "/decryptseed_4.dat", so no file of another user is overwritten.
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
    // A user who is in the seed file already keeps his entry and its IV; just the wrapped key is
    // replaced. The file itself is made new only if there is none.
    if (!user) {
        if (!seed.root)
            seed.create(info.id);
        user = seed.addUser(encryption->user.c_str());
        if (!sm4crypto_get_iv(&key, &iv) || !ofd_set_child_text(ctx, user, "IVValue", iv.c_str()))
            return OFD_ERROR_GENERIC;
    }
    if (!sm4crypto_get_encryptwk(&key, &wrapped, password))
        return 1;
    // The seed file is saved before the info that names it, and the first failure keeps the later
    // steps from running.
    if (!ofd_set_child_text(ctx, user, "EncryptedWK", wrapped.c_str()) || !seed.save()
        || !ofd_write_encrypt_info(ctx, doc, info))
        return OFD_ERROR_GENERIC;
    encryption->info = info;
    encryption->next_key = key;
    encryption->wrapped = wrapped;
    return 0;
}

// The protection that the operation goes on with, or a new one for the user; null with the code of what is
// wrong. A protection that is being removed counts as none.
static ofd_encryption *beginProtection(ofd_document *doc, const char *user, int *code)
{
    // Without an open record a protected package can't be changed. With one, the user must be the
    // same, though here the case of the letters does not matter, unlike at opening.
    ofd_encryption *encryption = doc->encryption;
    *code = 0;
    if (doc->encryption_state != KWPW_UNPROTECTED && !encryption)
        *code = OFD_ERROR_NOT_OPENED;
    else if (encryption && doc->encryption_state != KWPW_UNPROTECTED
        && strcasecmp(encryption->user.c_str(), user))
        *code = OFD_ERROR_WRONG_USER;
    if (*code)
        return nullptr;
    // A new record belongs to no document yet: endProtection() either hangs it there or deletes
    // it.
    if (!encryption)
        encryption = new ofd_encryption;
    if (doc->encryption_state == KWPW_UNPROTECTED)
        encryption->user = user;
    return encryption;
}

static int endProtection(ofd_document *doc, ofd_encryption *encryption, int code, int state)
{
    // On failure a record that the document already owns must survive, since parts are still read
    // through it; only one made for this operation is deleted.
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
    // Protected already with this very password, so there is nothing to do. The record is the
    // document's own in this state, and returning without endProtection() loses nothing.
    if (doc->encryption_state == KWPW_PROTECTED && passwordFits(encryption, password))
        return 0;
    code = protect(ctx, doc, encryption, password, false);
    // A failure must not take back the mark that an earlier call has set for the next saving.
    encryption->protect_all = encryption->protect_all || !code;
    return endProtection(doc, encryption, code, KWPW_PROTECTED);
}

int ofd_document_pwd_encrypt_pages(
    fz_context *ctx, ofd_document *doc, const char *user, const char *password, const int *pages, int count)
{
    if (!doc || !user || !password || !*password || !pages || count < 1)
        return OFD_ERROR_ARGUMENT;
    // All numbers are checked before anything changes, so a single wrong one refuses the whole
    // call.
    for (int i = 0; i < count; ++i) {
        if (!ofd_find_page(doc, pages[i]))
            return OFD_ERROR_ARGUMENT;
    }
    int code;
    ofd_encryption *encryption = beginProtection(doc, user, &code);
    if (!encryption)
        return code;
    const bool known = doc->encryption_state != KWPW_UNPROTECTED;
    // More pages can be added only with the password in use; this call does not change it.
    if (known && !passwordFits(encryption, password))
        return OFD_ERROR_WRONG_PASSWORD;
    if (doc->encryption_state == KWPW_PROTECTED)
        return 0; // these pages are protected with all the others

    // The list is set in the record before writing, because protect() copies its info from there.
    // The former text is kept to undo that on failure.
    const std::string before = encryption->info.pages;
    std::vector<int> numbers = ofd_page_numbers(before);
    numbers.insert(numbers.end(), pages, pages + count);
    // Sorted first, since unique() removes only equal neighbours: "2,5" with the new pages 5 and 1
    // becomes "1,2,5".
    std::sort(numbers.begin(), numbers.end());
    numbers.erase(std::unique(numbers.begin(), numbers.end()), numbers.end());
    encryption->info.pages = joined(numbers);
    if (!known)
        code = protect(ctx, doc, encryption, password, true);
    else if (!ofd_write_encrypt_info(ctx, doc, encryption->info))
        code = OFD_ERROR_GENERIC;
    if (code)
        encryption->info.pages = before;
    return endProtection(doc, encryption, code, KWPW_PAGES_PROTECTED);
}

int ofd_document_pwd_decrypt(fz_context *ctx, ofd_document *doc, const char *user, const char *password)
{
    if (!doc || !user || !password)
        return OFD_ERROR_ARGUMENT;
    // Opening serves as the check of the password, and also loads key and map if nobody has opened
    // the package before.
    const int code = ofd_open_encrypt_document(ctx, doc, user, password);
    if (code || !doc->encryption || doc->encryption_state == KWPW_UNPROTECTED)
        return code;
    // The parts are still read through the map; saving writes them in plain.
    ofd_encryption *encryption = doc->encryption;
    ofd_delete_entry(ctx, doc, encryption->info.seed.c_str());
    ofd_delete_entry(ctx, doc, "/Encryptions.xml");
    encryption->dropped = true;
    encryption->protect_all = false;
    encryption->info.pages.clear();
    // The record stays while the state says unprotected. beginProtection() takes this pair as no
    // protection, and a second call of this function ends early.
    doc->encryption_state = KWPW_UNPROTECTED;
    return 0;
}

int ofd_document_change_pwd(
    fz_context *ctx, ofd_document *doc, const char *user, const char *old_password, const char *new_password)
{
    if (!doc || !user || !old_password || !new_password || !*new_password)
        return OFD_ERROR_ARGUMENT;
    // A record of its own, so the password can be changed whether or not the package is open, and
    // a failed attempt leaves the open record alone.
    ofd_encryption temporary;
    if (doc->encryption_state == KWPW_UNPROTECTED)
        return OFD_ERROR_NO_PART; // Encryptions.xml
    if (unlock(ctx, doc, user, old_password, &temporary))
        return OFD_ERROR_GENERIC;
    // Compared only after the old password has proved right, so a wrong one is never answered with
    // success.
    if (!strcmp(old_password, new_password))
        return 0;
    std::string wrapped;
    const ofd_seed_file seed(ctx, doc, temporary.info.seed);
    ofd_xml *node = seed.user(user);
    // Only the wrapping of the key is renewed. The key stays the same, so the encrypted parts and
    // the map need no new writing.
    if (!sm4crypto_rewrap_encryptwk(&temporary.key, &wrapped, new_password)
        || !ofd_set_child_text(ctx, node, "EncryptedWK", wrapped.c_str()))
        return OFD_ERROR_GENERIC;
    if (ofd_xml *certificate = fz_xml_find_down(node, "UserCert"))
        kw_xml_remove(ctx, certificate);
    kw_xml_set_attribute(ctx, seed.root, "EncryptCaseId", "1.1.1");
    if (!seed.save())
        return OFD_ERROR_GENERIC;
    // The open record follows, or passwordFits() would go on asking for the old password.
    if (doc->encryption && doc->encryption->user == user)
        doc->encryption->wrapped = wrapped;
    return 0;
}

// ---- protected pages ----

bool ofd_is_page_locked(fz_context *ctx, ofd_document *doc, int number)
{
    // Concerns single protected pages alone: for a package protected as a whole the answer is
    // false, as it is once the package is open.
    if (doc->encryption_state != KWPW_PAGES_PROTECTED || doc->encryption)
        return false;
    const std::vector<int> numbers = ofd_page_numbers(ofd_get_page_encrypt(ctx, doc));
    return std::find(numbers.begin(), numbers.end(), number) != numbers.end();
}

std::vector<int> ofd_protected_page_ids(fz_context *ctx, ofd_document *doc)
{
    std::vector<int> ids;
    if (!doc || doc->encryption_state != KWPW_PAGES_PROTECTED)
        return ids;
    // Numbers shift when pages are moved or deleted, while IDs stay with their page. A number
    // without a page is passed over.
    for (const int number : ofd_page_numbers(ofd_get_page_encrypt(ctx, doc))) {
        if (const fixpage *fix = ofd_find_page(doc, number))
            ids.push_back(fix->id);
    }
    return ids;
}

void ofd_set_protected_page_ids(fz_context *ctx, ofd_document *doc, const std::vector<int> &ids)
{
    if (doc->encryption_state != KWPW_PAGES_PROTECTED)
        return;
    std::vector<int> numbers;
    // Back from IDs to present numbers, in page order: if pages 2 and 3 are protected and page 1
    // goes, the text becomes "1,2". IDs whose page is gone drop out.
    for (const fixpage *fix : doc->pages) {
        if (std::find(ids.begin(), ids.end(), fix->id) != ids.end())
            numbers.push_back(fix->number);
    }
    for (ofd_encrypt_info &info : ofd_read_encrypt_infos(ctx, doc)) {
        // A list that fits already is not written again, so a call after which no number differs
        // leaves the package unchanged.
        if (!info.has_pages || info.pages == joined(numbers))
            continue;
        info.pages = joined(numbers);
        ofd_write_encrypt_info(ctx, doc, info);
        // The record's copy must follow, because ofd_document_pwd_encrypt_pages() adds new pages
        // to that list.
        if (doc->encryption && doc->encryption->info.id == info.id)
            doc->encryption->info.pages = info.pages;
        break;
    }
}

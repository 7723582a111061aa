// What is stored encrypted, and where, when a protected package is written.
#include "engine/fitz/util.h"
#include "engine/ofd/protect/encryption.h"
#include "engine/ofd/protect/encryption_state.h"
#include "engine/ofd/protect/page_pictures.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/page.h"
#include "engine/ofd/read/paths.h"

#include <unordered_set>

// "/Doc_0/Content.xml" is stored as "/Doc_0/content.dat", or "content_3.dat" for protection 3. Two parts may
// differ in their extensions alone, so a name in use gets a number.
static std::string encryptedName(
    const std::string &path, const std::string &id, std::unordered_set<std::string> *used)
{
    // The file name is put in lower case, the folder is left as it is. A name without a dot is
    // taken whole, since rfind then gives npos.
    const std::string folder = ofd_path_folder(path), file = kw_ascii_lower(path.substr(folder.size()));
    const std::string stem = folder + file.substr(0, file.rfind('.')) + (id == "1" ? "" : "_" + id);
    std::string name = stem + ".dat";
    // The insertion both tests and reserves a name, in lower case so that names differing in case
    // alone count as equal. With "Content.xml" stored as "content.dat", a "Content.res" beside it
    // finds that taken and becomes "content-2.dat".
    for (int number = 2; !used->insert(kw_ascii_lower(name)).second; ++number)
        name = stem + "-" + std::to_string(number) + ".dat";
    return name;
}

// Remembers the part before it is changed for saving. The reference goes to the list.
static void remember(ofd_encryption *encryption, ofd_entry *entry, bool fresh, bool replace)
{
    // State and path are copied before the caller alters them, which is why remember() has to come
    // first.
    part_change change = { entry, fresh, replace, false, entry->state, entry->encrypted_path, nullptr,
        nullptr, nullptr };
    // The swap moves the former contents into the list and leaves the entry empty for new ones.
    // From then on the list owns them, and ofd_encrypt_parts_done either swaps them back or drops
    // them.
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
    // Made before anything is remembered, so that a failure here leaves nothing to undo.
    fz_buffer *buffer = ofd_new_bytes(ctx, bytes.data(), bytes.size());
    if (!buffer)
        return false;
    ofd_entry *entry = ofd_lookup_entry(doc, path.c_str());
    if (entry) {
        remember(doc->encryption, entry, false, true);
        entry->bytes = buffer;
    } else {
        entry = ofd_put_entry(ctx, doc, nullptr, path.c_str(), buffer);
        // Fresh: the document had no entry for this path, so ofd_encrypt_parts_done forgets it
        // whatever came of the saving.
        remember(doc->encryption, entry, true, false);
    }
    // ENTRY_CLEAN as an argument asks for ordinary writing: an added entry stays added, any other
    // becomes changed. Other states, such as ENTRY_DELETED, are set as they are.
    if (state != ENTRY_CLEAN)
        entry->state = state;
    else if (entry->state != ENTRY_ADDED)
        entry->state = ENTRY_CHANGED;
    return true;
}

static void deleteForSaving(fz_context *ctx, ofd_document *doc, const std::string &path)
{
    // A path that the archive does not hold needs no marker.
    if (ofd_has_archive_entry(ctx, doc, path.c_str()))
        putForSaving(ctx, doc, path, sm4_bytes(), ENTRY_DELETED);
}

static bool storeEncrypted(fz_context *ctx, ofd_document *doc, const std::string &path, fz_buffer *plain)
{
    unsigned char *data = nullptr;
    const size_t length = fz_buffer_storage(ctx, plain, &data);
    sm4_bytes encrypted;
    // Encrypts with the key of the package being written. The present key stays in place until
    // ofd_encrypt_parts_done, because stored forms in the old archive still need it.
    return sm4crypto_encrypt(&doc->encryption->next_key, data, length, &encrypted)
        && putForSaving(ctx, doc, path, encrypted, ENTRY_CLEAN);
}

// Stores one part encrypted and keeps its plain form out of the written package.
static bool encryptPart(
    fz_context *ctx, ofd_document *doc, const std::string &path, const std::string &stored)
{
    fz_buffer *plain = ofd_read_entry_buffer(ctx, doc, path.c_str());
    if (!plain || !storeEncrypted(ctx, doc, stored, plain)) {
        fz_drop_buffer(ctx, plain);
        return false;
    }
    // The plain form is then kept out in one of two ways: a cached entry changes its state, and a
    // part that lies plain in the archive alone gets an empty marker. A part that is neither has
    // no plain form to hold back.
    bool done = true;
    if (ofd_entry *entry = ofd_lookup_entry(doc, path.c_str())) {
        remember(doc->encryption, entry, false, false);
        entry->state = ENTRY_DECRYPTED;
        entry->encrypted_path = stored;
        if (entry->xml) { // the archive will have no plain form that digests could see
            // The change is the one that remember() has just added. It takes over the former
            // stored bytes, so that they can be swapped back after a failure.
            part_change &change = doc->encryption->changes.back();
            change.new_stored = true;
            change.stored = entry->stored;
            entry->stored = fz_keep_buffer(ctx, plain);
        }
    } else if (ofd_has_archive_entry(ctx, doc, path.c_str())) {
        done = putForSaving(ctx, doc, path, sm4_bytes(), ENTRY_DECRYPTED);
    }
    fz_drop_buffer(ctx, plain);
    return done;
}

// These files must stay readable without a key, since they are what leads to it. The 12 is the
// length of "/decryptseed", so any path of the root folder that begins so matches,
// "/DecryptSeed.dat" for example, but not "/Doc_0/DecryptSeed.dat".
static bool describesProtection(const std::string &path)
{
    const std::string name = kw_ascii_lower(path);
    return name == "/encryptions.xml" || !name.compare(0, 12, "/decryptseed");
}

// The parts that the written package holds encrypted.
static std::vector<std::string> partsToProtect(fz_context *ctx, ofd_document *doc)
{
    const ofd_encryption *encryption = doc->encryption;
    std::unordered_set<std::string> stored = { encryption->info.map }, seen;
    std::vector<std::string> parts;
    // Leaves out folders, the files describing the protection, and stored forms, which would
    // otherwise be encrypted a second time. Keeps a part named by several sources from being
    // listed twice.
    const auto add = [&](const std::string &path) {
        if (path.back() != '/' && !describesProtection(path) && !stored.count(path)
            && seen.insert(path).second)
            parts.push_back(path);
    };
    // Has to be complete before the first add(), which looks places up in it.
    for (const auto &[path, place] : encryption->map)
        stored.insert(place);
    ofd_shown_files shown;
    if (doc->encryption_state == KWPW_PAGES_PROTECTED) {
        std::unordered_set<std::string> contents;
        for (const int number : ofd_page_numbers(encryption->info.pages)) {
            // A listed number that has no page is skipped.
            const fixpage *fix = ofd_find_page(doc, number);
            const std::string annots = fix ? ofd_page_get_annot_path(ctx, doc, fix) : std::string();
            if (fix)
                contents.insert(fix->path);
            if (!annots.empty())
                contents.insert(annots);
        }
        // Of a scanned page the picture is all there is.
        shown = ofd_files_of_pages(ctx, doc, contents);
        for (const auto *files : { &contents, &shown.own })
            for (const std::string &path : *files)
                if (ofd_has_part(ctx, doc, path)) // pages name pictures that nobody packed
                    add(path);
    }
    // Parts protected so far stay so, unless that protection was dropped and the new one does not
    // cover everything. A picture that unprotected pages show too is left out, and restoreParts
    // then has it written in plain. Without protection by page, shown is empty and excludes
    // nothing.
    for (const auto &[path, place] : encryption->map) {
        if ((!encryption->dropped || encryption->protect_all) && !shown.shared.count(path))
            add(path);
    }
    // With protection by page, other changed or added parts stay plain.
    if (doc->encryption_state == KWPW_PAGES_PROTECTED)
        return parts;
    if (encryption->protect_all) {
        for (const std::string &path : ofd_archive_parts(ctx, doc))
            add(path);
    }
    // Under protection of the whole package new and edited parts are encrypted even when
    // protect_all is not set. Some of them may not be in the archive yet, so they come from the
    // cache.
    for (const ofd_entry *entry : doc->entries) {
        if (entry->state == ENTRY_CHANGED || entry->state == ENTRY_ADDED)
            add(entry->path);
    }
    return parts;
}

// Lists next_map, so it must run after protectParts has filled that. After a failed append the
// loop adds nothing more, and no map is stored.
static bool storeMap(fz_context *ctx, ofd_document *doc)
{
    const ofd_encryption *encryption = doc->encryption;
    ofd_xml *root = ofd_new_root(ctx, "EncryptedEntries");
    kw_xml_set_attribute(ctx, root, "ID", encryption->info.id.c_str());
    bool done = root != nullptr;
    for (const auto &[path, place] : encryption->next_map)
        done = done
            && kw_xml_append_child(ctx, root, "EncryptEntry",
                kw_xml_new_attribute_list(ctx, 2, "Path", path.c_str(), "EPath", place.c_str()));
    fz_buffer *text = done ? kw_xml_to_buffer(ctx, root) : nullptr;
    done = text && storeEncrypted(ctx, doc, encryption->info.map, text);
    fz_drop_buffer(ctx, text);
    kw_drop_xml_tree(ctx, root);
    return done;
}

static bool protectParts(fz_context *ctx, ofd_document *doc)
{
    ofd_encryption *encryption = doc->encryption;
    // Under a new key every part has to be encrypted again, as the map will be read with that key
    // too.
    const bool newKey = encryption->key.wk != encryption->next_key.wk;
    // Names that a new stored form must not take: those in the archive, those in the cache and
    // that of the entries map.
    std::unordered_set<std::string> used;
    for (const std::string &path : ofd_archive_parts(ctx, doc))
        used.insert(kw_ascii_lower(path));
    for (const ofd_entry *entry : doc->entries)
        used.insert(kw_ascii_lower(entry->path));
    used.insert(kw_ascii_lower(encryption->info.map));

    for (const std::string &path : partsToProtect(ctx, doc)) {
        ofd_entry *entry = ofd_lookup_entry(doc, path.c_str());
        // A part that is not cached counts as decrypted and unchanged. The state is copied because
        // the reference is given back at once.
        const int state = entry ? entry->state : int(ENTRY_DECRYPTED);
        ofd_drop_entry(ctx, entry);
        const auto old = encryption->map.find(path);
        const bool stored = old != encryption->map.end();
        // A deleted part takes its stored form with it and does not get into next_map.
        if (state == ENTRY_DELETED) {
            if (stored)
                deleteForSaving(ctx, doc, old->second);
            continue;
        }
        // A part keeps the place it had, so an edit alone does not alter the map.
        const std::string place = stored ? old->second : encryptedName(path, encryption->info.id, &used);
        const bool changed = !stored || newKey || state == ENTRY_CHANGED || state == ENTRY_ADDED
            || ofd_is_cut(doc, path);
        // An unchanged part is not encrypted anew: its stored form stays as it is in the archive,
        // and the line below carries it into the new map.
        if (changed && !encryptPart(ctx, doc, path, place))
            return false;
        encryption->next_map[path] = place;
    }
    // When one of ten protected parts was edited, that part is encrypted again, but key and map
    // are the same and the stored map can stay.
    return (!newKey && encryption->next_map == encryption->map) || storeMap(ctx, doc);
}

// Has a part that is stored encrypted written in plain.
static bool restorePart(fz_context *ctx, ofd_document *doc, const std::string &path, const std::string &place)
{
    deleteForSaving(ctx, doc, place);
    ofd_entry *entry = ofd_lookup_entry(doc, path.c_str());
    // The plain form is cached already; the other state lets it be written instead of passed over.
    if (entry && entry->state == ENTRY_DECRYPTED) {
        remember(doc->encryption, entry, false, false);
        entry->state = ENTRY_DECRYPTING;
        return true;
    }
    ofd_drop_entry(ctx, entry);
    if (entry)
        return true; // changed or deleted: saving knows what to do
    // Not cached: the stored form is opened with the present key, not next_key, since it was
    // encrypted before this saving.
    sm4_bytes plain;
    return ofd_decrypt_stored(ctx, doc, doc->encryption->key, place, &plain)
        && putForSaving(ctx, doc, path, plain, ENTRY_DECRYPTING);
}

// The parts of an ended protection that the present one does not protect, and pictures that other pages show
// by now.
static bool restoreParts(fz_context *ctx, ofd_document *doc)
{
    const ofd_encryption *encryption = doc->encryption;
    // What the old map has and the new one lacks is to be plain. When the package is no longer
    // protected, protectParts has not run and next_map is empty, so this covers every part of the
    // old map.
    for (const auto &[path, place] : encryption->map) {
        if (!encryption->next_map.count(path) && !restorePart(ctx, doc, path, place))
            return false;
    }
    // Otherwise the path still belongs to the entries map of the protection that goes on.
    if (doc->encryption_state == KWPW_UNPROTECTED)
        deleteForSaving(ctx, doc, encryption->info.map);
    return true;
}

int ofd_encrypt_parts(fz_context *ctx, ofd_document *doc)
{
    if (!doc->encryption)
        return 0;
    bool done = doc->encryption_state == KWPW_UNPROTECTED || protectParts(ctx, doc);
    // Must follow protectParts, whose next_map tells what remains protected. Protection by page
    // needs it without a dropped protection too, as a page may have been deleted or its picture
    // become shared.
    if (done && (doc->encryption->dropped || doc->encryption_state == KWPW_PAGES_PROTECTED))
        done = restoreParts(ctx, doc);
    if (done)
        return 0;
    // Undoes what was prepared up to the failure. The caller's own call afterwards finds the list
    // empty and changes nothing.
    ofd_encrypt_parts_done(ctx, doc, false);
    fz_warn(ctx, "[ofd_encrypt_parts] a part cannot be encrypted or decrypted");
    return OFD_ERROR_RESOURCE;
}

void ofd_encrypt_parts_done(fz_context *ctx, ofd_document *doc, bool moved)
{
    ofd_encryption *encryption = doc->encryption;
    if (!encryption)
        return;
    // Goes from the last change to the first, because one entry can be in the list twice. For a
    // deleted part under protection by page, protectParts and then restorePart both mark its
    // stored form: the second change has to be undone before the first entry is forgotten.
    for (; !encryption->changes.empty(); encryption->changes.pop_back()) {
        part_change &change = encryption->changes.back();
        ofd_entry *entry = change.entry;
        if (change.fresh) {
            ofd_forget_entry(ctx, doc, entry); // the archive has it now, or never had it
        } else if (!moved) {
            if (change.replaced) {
                std::swap(entry->xml, change.xml);
                std::swap(entry->bytes, change.bytes);
            }
            if (change.replaced || change.new_stored)
                std::swap(entry->stored, change.stored);
            entry->state = change.state;
            entry->encrypted_path = change.encrypted_path;
        }
        // Whatever the change holds by now is no longer needed: the former contents after a
        // success, those made for saving after an undo.
        kw_drop_xml_tree(ctx, change.xml);
        fz_drop_buffer(ctx, change.bytes);
        fz_drop_buffer(ctx, change.stored);
        ofd_drop_entry(ctx, entry);
    }
    // The package is plain now, so the next ofd_encrypt_parts has nothing to do.
    if (moved && doc->encryption_state == KWPW_UNPROTECTED) {
        delete encryption;
        doc->encryption = nullptr;
        return;
    }
    // What was prepared becomes what is stored. After a failure or a copy, the old map, key and
    // flags stay, so the next saving does the same work again.
    if (moved) {
        encryption->map.swap(encryption->next_map);
        encryption->key = encryption->next_key;
        encryption->protect_all = encryption->dropped = false;
    }
    // After the swap this holds the old map. It must be empty before the next saving, which would
    // otherwise take its leftovers for protected parts.
    encryption->next_map.clear();
}

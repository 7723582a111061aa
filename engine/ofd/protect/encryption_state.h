// The protection of an opened package, shared by reading and saving it.
#ifndef ENGINE_OFD_PROTECT_ENCRYPTION_STATE_H
#define ENGINE_OFD_PROTECT_ENCRYPTION_STATE_H

#include "crypto/sm4crypto.h"
#include "engine/ofd/protect/encryption_files.h"

// What a cached part was before saving changed it.
struct part_change {
    ofd_entry *entry; // a reference
    bool fresh;       // made for this saving
    bool replaced;    // the content below was taken out
    bool new_stored;  // only `stored` was
    int state;
    std::string encrypted_path;
    ofd_xml *xml;
    fz_buffer *bytes, *stored;
};

using parts_map = std::unordered_map<std::string, std::string>; // part, where its encrypted form is stored

// The protection of an opened package. What the package on disk holds is read with `key` and `map`; what the
// next saving writes has `next_key` and gets `next_map`. Passwords are not kept: the wrapped key tells them.
struct ofd_encryption {
    std::string user;
    ofd_encrypt_info info;
    sm4crypto key, next_key;
    std::string wrapped;
    parts_map map, next_map;
    bool protect_all = false; // parts that are plain on disk, too
    bool dropped = false;     // the protection on disk ended: the next saving keeps none of it
    std::vector<part_change> changes;
};

// Plain C++, or caught inside: none of these raises.
std::string ofd_absolute_path(const char *path);
std::vector<int> ofd_page_numbers(const std::string &text); // "1,3"
// Encrypted parts are read from the archive alone: a map that names its own parts leads nowhere.
bool ofd_decrypt_stored(
    fz_context *ctx, ofd_document *doc, const sm4crypto &key, const std::string &path, sm4_bytes *plain);

#endif

// The files in which a protected package describes its protection: Encryptions.xml, which lists protections,
// and the decrypt-seed file of each, which holds its users' wrapped keys.
#ifndef ENGINE_OFD_PROTECT_ENCRYPTION_FILES_H
#define ENGINE_OFD_PROTECT_ENCRYPTION_FILES_H

#include "engine/ofd/package.h"

// One EncryptInfo element.
struct ofd_encrypt_info {
    std::string id, seed, map; // "1"; paths of the decrypt-seed file and of the encrypted entries map
    bool has_pages = false;
    std::string pages; // numbers of the protected pages, joined with ","
};
std::vector<ofd_encrypt_info> ofd_read_encrypt_infos(fz_context *ctx, ofd_document *doc);
// Writes the description into the element with its ID, which is added when missing, and the file when the
// package has none. False when there is no memory.
bool ofd_write_encrypt_info(fz_context *ctx, ofd_document *doc, const ofd_encrypt_info &info);

// A decrypt-seed file: XML despite its name. Changes count once save was called.
struct ofd_seed_file {
    ofd_seed_file(fz_context *ctx, ofd_document *doc, const std::string &path);
    ~ofd_seed_file();
    ofd_seed_file(const ofd_seed_file &) = delete;
    ofd_seed_file &operator=(const ofd_seed_file &) = delete;

    ofd_xml *user(const char *name) const;
    void create(const std::string &id);       // an empty file for that protection
    ofd_xml *addUser(const char *name) const; // null without memory
    bool save() const;

    fz_context *ctx;
    ofd_document *doc;
    std::string path;
    ofd_xml *root; // null when the file is missing
};

#endif

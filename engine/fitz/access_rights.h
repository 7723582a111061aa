// Who may read and write a file that takes the place of another.
#ifndef ENGINE_FITZ_ACCESS_RIGHTS_H
#define ENGINE_FITZ_ACCESS_RIGHTS_H

struct stat;

// Gives the open file the owner, group, mode and access list of the old one. Only an administrator can give a
// file to somebody else: where owner or group cannot stay, they keep their rights by name, and nobody else
// gets them.
void kw_copy_access_rights(int file, const char *old_path, const struct stat &old);

#endif

// What a package lacks of what it was written with. Directories of packages stand at their end, and each part
// has a sum there.
#ifndef ENGINE_OFD_SIGN_DAMAGE_H
#define ENGINE_OFD_SIGN_DAMAGE_H

#include "engine/ofd/package.h"
#include "engine/records/damage.h"

// May raise.
void ofd_find_damage(fz_context *ctx, ofd_document *doc, kw_damage_search search, kw_losses *found);

// For the user: the page that it draws, else its name.
std::string ofd_place_of_part(const ofd_document *doc, const std::string &path);

#endif

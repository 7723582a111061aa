#include "engine/fitz/access_rights.h"

#include <algorithm>
#include <cstdint>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>
#include <vector>

namespace {

const char attribute[] = "system.posix_acl_access";

// The kernel's form of an access list: a version, then entries in the order of their tags.
enum tag : uint16_t { OWNER = 1, USER = 2, OWNING_GROUP = 4, GROUP = 8, MASK = 16, OTHERS = 32 };
const uint32_t version = 2, nobody = 0xffffffff;
struct entry {
    uint16_t tag, rights;
    uint32_t id;
};
using access_list = std::vector<entry>;

access_list readList(const char *path, mode_t mode)
{
    uint32_t words[1 + 2 * 500];
    const ssize_t length = getxattr(path, attribute, words, sizeof words);
    access_list list;
    for (ssize_t i = 1; (i + 2) * 4 <= length; i += 2)
        list.push_back({ uint16_t(words[i]), uint16_t(words[i] >> 16), words[i + 1] });
    if (!list.empty())
        return list;
    const auto rights = [mode](int shift) { return uint16_t(mode >> shift & 7); };
    return { { OWNER, rights(6), nobody }, { OWNING_GROUP, rights(3), nobody },
        { OTHERS, rights(0), nobody } };
}

bool writeList(int file, const access_list &list)
{
    std::vector<uint32_t> bytes = { version };
    for (const entry &one : list) {
        bytes.push_back(one.tag | uint32_t(one.rights) << 16);
        bytes.push_back(one.id);
    }
    return fsetxattr(file, attribute, bytes.data(), bytes.size() * 4, 0) == 0;
}

entry *find(access_list *list, tag tag, uint32_t id = nobody)
{
    const auto found = std::find_if(
        list->begin(), list->end(), [=](const entry &one) { return one.tag == tag && one.id == id; });
    return found == list->end() ? nullptr : &*found;
}

// The mask bounds what groups and named people get. Programs that know no lists take it for the group's
// rights, so it allows no more than somebody has.
void grant(access_list *list, tag tag, uint32_t id, uint16_t rights)
{
    const entry *old = find(list, MASK);
    const uint16_t bound = old ? old->rights : 7;
    if (!find(list, tag, id))
        list->push_back({ tag, 0, id });
    if (!old)
        list->push_back({ MASK, 0, nobody });
    uint16_t all = rights;
    for (entry &one : *list)
        if (one.tag == USER || one.tag == OWNING_GROUP || one.tag == GROUP)
            all |= one.rights &= bound;
    find(list, tag, id)->rights = rights;
    find(list, MASK)->rights = all;
    std::stable_sort(
        list->begin(), list->end(), [](const entry &a, const entry &b) { return a.tag < b.tag; });
}

} // namespace

void kw_copy_access_rights(int file, const char *old_path, const struct stat &old)
{
    // The group first: giving the file away takes the right to change it.
    const bool sameGroup = fchown(file, uid_t(-1), old.st_gid) == 0;
    const bool sameOwner = fchown(file, old.st_uid, gid_t(-1)) == 0;
    access_list list = readList(old_path, old.st_mode);
    const size_t plainSize = 3;
    const entry *others = find(&list, OTHERS);
    const uint16_t othersMay = others ? others->rights : 0;
    if (!sameGroup)
        if (entry *group = find(&list, OWNING_GROUP)) {
            const uint16_t rights = group->rights;
            group->rights = othersMay;
            grant(&list, GROUP, old.st_gid, rights);
        }
    const entry *owner = find(&list, OWNER);
    if (!sameOwner && owner)
        grant(&list, USER, old.st_uid, owner->rights);
    // A plain list is written, too: the new file may have inherited one from its folder.
    if (writeList(file, list) && list.size() > plainSize)
        return;
    mode_t mode = old.st_mode & 07777;
    if (!sameGroup || list.size() > plainSize) // the group's bits may stand for people named in a list
        mode &= ~070u | mode_t(othersMay) << 3;
    fchmod(file, mode);
}

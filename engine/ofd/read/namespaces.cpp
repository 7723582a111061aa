/*
 * Finds elements whose prefix does not fit the OFD namespace their part declares, and gives them
 * the right one. ofd_check_xml_namespace takes the prefix from the root and has walk compare the
 * tree with it, either just to find out or to repair. The two functions at the end apply this to
 * the archive's parts: one reports, the other takes faulty parts into the cache and marks them
 * changed.
 */
#include "engine/ofd/read/namespaces.h"

#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/paths.h"
#include "engine/ofd/read/schema_check.h"

#include <algorithm>
#include <strings.h>

static bool isOfd(const char *uri)
{
    // Compares the host without its terminating zero, so whatever year follows it is accepted.
    return uri && !strncasecmp(uri, OFD_NAMESPACE_HOST, sizeof OFD_NAMESPACE_HOST - 1);
}

// Sets the prefix of every element that has another one; answers whether there was any.
static bool walk(
    fz_context *ctx, ofd_xml *element, const char *prefix, std::vector<std::string> foreign, bool fix)
{
    for (ofd_xml_attr *each = kw_xml_first_attribute(element); each; each = kw_xml_next_attribute(each)) {
        const char *name = kw_xml_attribute_name(each);
        // Remembers "dc" from xmlns:dc="..." when the URI is not OFD's. The list is passed by
        // value, so a declaration holds for this element and those below it but not for its
        // siblings.
        if (!strncasecmp(name, "xmlns:", 6) && !isOfd(kw_xml_attribute_value(each)))
            foreign.push_back(name + 6);
    }
    const char *own = kw_xml_prefix(element);
    const std::string present = own ? own : "";
    // An element without a prefix counts as wrong too, since the empty string differs from the one
    // wanted; prefixes of other namespaces are left as they are.
    const bool wrong = present != prefix
        && std::find(foreign.begin(), foreign.end(), present) == foreign.end();
    if (wrong && fix)
        kw_xml_set_prefix(ctx, element, prefix);
    bool any = wrong;
    // A check may stop at the first wrong element, but a repair has to visit them all.
    for (ofd_xml *child = fz_xml_down(element); child && (fix || !any); child = fz_xml_next(child)) {
        if (fz_xml_tag(child))
            any |= walk(ctx, child, prefix, foreign, fix);
    }
    return any;
}

bool ofd_check_xml_namespace(fz_context *ctx, ofd_xml *root, bool fix)
{
    const char *tag = fz_xml_tag(root);
    // A part whose root name is unknown to ofd_part_root is left alone and reported as right.
    if (!tag || !ofd_part_root(tag))
        return false;
    std::string prefix;
    for (ofd_xml_attr *each = kw_xml_first_attribute(root); each && prefix.empty();
         each = kw_xml_next_attribute(each)) {
        const char *name = kw_xml_attribute_name(each);
        if (!strncasecmp(name, "xmlns:", 6) && isOfd(kw_xml_attribute_value(each)))
            prefix = name + 6;
    }
    if (!prefix.empty())
        return walk(ctx, root, prefix.c_str(), {}, fix);
    if (fix) {
        // Declared before the walk, which reads the root's attributes and must find "ofd" bound to
        // this namespace.
        kw_xml_set_attribute(ctx, root, "xmlns:ofd", OFD_NAMESPACE);
        walk(ctx, root, "ofd", {}, true);
    }
    return true;
}

static bool needsRepair(fz_context *ctx, ofd_document *doc, const std::string &path)
{
    // Read without a push, so that checking does not fill the cache with the whole package.
    ofd_entry *entry = ofd_read_entry(ctx, doc, path.c_str());
    const bool needed = entry && entry->xml && ofd_check_xml_namespace(ctx, entry->xml, false);
    ofd_drop_entry(ctx, entry);
    return needed;
}

int ofd_fixing_xml_namespace_(fz_context *ctx, ofd_document *doc)
{
    for (const std::string &path : ofd_archive_parts(ctx, doc)) {
        // The first faulty part settles the answer; the error code here means that a repair is
        // needed.
        if (needsRepair(ctx, doc, path))
            return OFD_ERROR_NO_NODE;
    }
    return 0;
}

int ofd_fix_all_namespaces(fz_context *ctx, ofd_document *doc)
{
    // Stays so when no part needed a repair; 0 means that at least one was mended.
    int code = OFD_ERROR_GENERIC;
    for (const std::string &path : ofd_archive_parts(ctx, doc)) {
        if (!needsRepair(ctx, doc, path))
            continue; // a part that is right does not stay in memory
        ofd_entry *entry = ofd_read_entry_push(ctx, doc, nullptr, path.c_str());
        ofd_check_xml_namespace(ctx, entry->xml, true);
        // Without the mark, saving would take the old text from the archive.
        ofd_set_entry_state(entry, ENTRY_CHANGED);
        ofd_drop_entry(ctx, entry);
        code = 0;
    }
    return code;
}

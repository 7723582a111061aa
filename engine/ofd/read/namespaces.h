// Parts whose elements lack the OFD namespace or mix its prefixes. Other programs refuse them.
#ifndef ENGINE_OFD_READ_NAMESPACES_H
#define ENGINE_OFD_READ_NAMESPACES_H

#include "engine/ofd/package.h"

// Whether the part needs repair; with fix it is repaired. Elements of other declared namespaces stay.
bool ofd_check_xml_namespace(fz_context *ctx, ofd_xml *root, bool fix);
int ofd_fixing_xml_namespace_(fz_context *ctx, ofd_document *doc); // 0, or 7 when a part needs repair
int ofd_fix_all_namespaces(fz_context *ctx, ofd_document *doc);    // 0 when a part was repaired, else 2

#endif

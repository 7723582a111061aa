// How the tree of xml.h is kept, for the files that build, edit and write it.
//
// Elements of a parsed part lie in one pool together with its text, which the parser cuts in place; elements
// made later are blocks of their own. A pool lives as long as one of its elements does, so elements may move
// between trees. The text of an element is always a text node below it.
#ifndef ENGINE_FITZ_XML_NODE_H
#define ENGINE_FITZ_XML_NODE_H

#include "engine/fitz/xml.h"

struct ofd_xml_pool {
    size_t live; // elements in use
    char *text;
};

struct ofd_xml_attr {
    const char *name;
    const char *value;
    ofd_xml_attr *next;
    bool pooled; // lies in a pool
    bool ownsValue;
};

struct ofd_xml {
    ofd_xml *parent, *down, *last, *prev, *next;
    ofd_xml_attr *attributes;
    const char *string; // the name, with "prefix\0" before it; or the text of a text node
    ofd_xml_pool *pool; // null: a block of its own
    unsigned prefixLength;
    bool isText;
    bool ownsString;
};

void ofd_xml_link(ofd_xml *parent, ofd_xml *node); // as its last child

#endif

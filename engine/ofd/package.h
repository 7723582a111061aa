// The records of an open OFD package that reading, drawing, writing and signing share.
//
// Records that C++ makes with new may hold std:: members; their functions follow the rule of errors.h: no
// object with a destructor lives in a function across a call that can raise.
#ifndef ENGINE_OFD_PACKAGE_H
#define ENGINE_OFD_PACKAGE_H

#include "engine/fitz/errors.h"
#include "engine/fitz/text_advances.h"
#include "engine/fitz/xml.h"
#include "engine/records/box.h"
#include "engine/table/kwpw_ops.h"

#include <string>
#include <unordered_map>
#include <unordered_set>
#include <vector>

struct kwpw_document;
struct ofd_document;
struct ofd_page;
struct ofd_run_context;   // run/context.h
struct ofd_annot;         // read/annots.h
struct ofd_signature;     // sign/signatures.h
struct ofd_encryption;    // protect/encryption.h
struct kwpw_outline;      // records/outline.h
struct ofd_resources;     // run/resources.h: what was loaded by ID
struct ofd_font_list;     // run/fonts.h
struct ofd_known_parts;   // sign/known_parts.h
struct ofd_actions_chain; // read/actions.h
struct ofd_page_objects;  // edit/objects.h
struct ofd_snapshot;      // edit/history.h
struct ofd_history;
struct ofd_cut; // write/fonts_subset.h
struct ofd_stored_letters;

// ---- package parts (read/entry.h) ----

enum ofd_entry_state {
    ENTRY_CLEAN = 0,
    ENTRY_CHANGED = 1,
    ENTRY_ADDED = 2, // the archive does not hold it
    ENTRY_DELETED = 3,
    ENTRY_DECRYPTED = 4,  // plain form of an encrypted part
    ENTRY_DECRYPTING = 5, // the same while the protection is being removed
};

// One part of the package: a parsed XML tree or bytes.
struct ofd_entry {
    int refs = 1;
    int state = ENTRY_CLEAN;
    std::string path;           // with one leading "/"
    std::string encrypted_path; // of the part it was decrypted from
    bool cached = false;
    ofd_xml *xml = nullptr;     // owned; exactly one of xml and bytes is set
    fz_buffer *bytes = nullptr; // owned
    // Of a resource file: its elements by kind and ID, made by the first search. A change empties it.
    std::unordered_map<std::string, ofd_xml *> resources;
    fz_buffer *stored = nullptr; // the bytes that xml was parsed from, or last written as: what digests see
};

// A part that was changed, or deleted, for one writing alone.
struct ofd_left_out {
    ofd_entry *entry; // kept
    ofd_xml *xml;     // as it was; null: it has the same content
    int state;        // from before; -1: it was not in the cache
};

// ---- document bodies ----

struct ofd_version {
    std::string base_loc; // the version's own file
    int index = 0;
    bool current = false;
    std::string doc_root;
};

struct ofd_template_page {
    int id = 0;
    std::string base_loc;
    bool hidden = false;
    bool in_front = false; // of the pages that don't say otherwise
};

enum ofd_box_kind { BOX_PHYSICAL = 0, BOX_APPLICATION = 1, BOX_BLEED = 2, BOX_CONTENT = 3 };

// One DocBody of OFD.xml.
struct pagewell {
    std::string doc_root;   // path of Document.xml; the current version's once activated
    std::string named_root; // the same as OFD.xml names it
    std::string folder;     // with its last "/"
    std::vector<ofd_version> versions;
    int current_version = -1; // place in versions
    std::vector<std::string> public_res, document_res;
    std::vector<std::string> resource_files() const // both
    {
        std::vector<std::string> files = document_res;
        files.insert(files.end(), public_res.begin(), public_res.end());
        return files;
    }
    std::string attachments, annotations, custom_tags, signatures, fields;
    bool lacks_signatures = false; // OFD.xml names a list of them that is not there
    ofd_box boxes[4];              // by ofd_box_kind: the defaults of the body's pages
    kwpw_outline *outline = nullptr, *bookmarks = nullptr, *tags = nullptr; // read when first asked for
};

// ---- pages ----

// A page descriptor: what Document.xml says of a page, completed from its content when it is first loaded.
struct fixpage {
    std::string path;   // of its Content.xml
    std::string folder; // with its last "/"
    int id = 0;
    int number = 0; // from 1: its place in ofd_document::pages + 1; 0 once the page was deleted
    bool completed = false;
    bool body_hidden = false; // of its content only templates and annotations are shown
    ofd_box boxes[4];
    bool has_rotation = false;
    bool has_actions = false; // known once the page was loaded
    float rotation = 0;
    fz_matrix matrix = fz_identity; // mm of the page to mm of the page as shown, with its corner at 0, 0
    ofd_page *loaded = nullptr;
};

// A loaded page. MuPDF's record comes first, so it is an fz_page, too.
struct ofd_page {
    fz_page super;
    ofd_document *doc;                  // kept by super
    fixpage *fix;                       // never null, also after the page was deleted
    bool encrypted;                     // loaded while its content could not be read
    bool content_stale;                 // the recorded drawing no longer fits
    std::vector<std::string> resources; // PageRes files, its own before those of its templates
    std::string annotation_path;
    std::vector<ofd_annot *> annots;
    std::vector<ofd_entry *> held; // parts it changed
    ofd_entry *content;            // what loading has read, for the first ofd_read_page_content
    ofd_xml *stand_in;             // drawn in place of its content for the moment, or null
    ofd_actions_chain *actions;    // where a run puts the click actions that it finds
    ofd_page_objects *objects;
    std::vector<const ofd_xml *> concealed; // not drawn, since something else shows them for the moment
};

// ---- the document ----

enum ofd_run_flags {
    RUN_PLAIN_DEVICE = 1, // it draws no shadings and no masks, as MuPDF's PDF device
    RUN_OUTLINES = 2,     // there, texts as shapes: no font is needed to show them
    RUN_MILLIMETRES = 4,  // the device's unit, which is no pixel, for it writes a page anew
    RUN_HIDDEN = 8,       // also the templates and page bodies that the user hides
    RUN_UNSEEN_TEXT = 16, // such as that of a scanned page: it is read, not looked at
    RUN_UNBLENDED = 32,   // as the standard has it: nothing shines through a white ground, or is left out
};

// One open package. MuPDF's record comes first, so it is an fz_document, too.
struct ofd_document {
    fz_document super;
    kwpw_document *handle;
    float dpi; // 72: one unit of device space is a point
    int output_resolution;
    std::string file_name;   // empty for folders and streams
    std::string marked_file; // that holds older content (write/old_content.h)
    bool progressive;        // still being downloaded
    int run_flags, option_flags;
    int type; // a kwpw_document_type: OFD or OFD-A
    int encryption_state;
    bool has_two_places; // for a protected part: another password, or none, may show another under its name
    fz_archive *archive;
    int torn_parts;                          // how often one was read
    int torn_reads;                          // and how often that is missing on a page
    std::unordered_set<std::string> lacking; // pictures and fonts that pages named so far, and it has not

    std::vector<pagewell *> bodies;
    pagewell *active;
    std::vector<fixpage *> pages;             // of the active body
    int max_unit_id;                          // the next free object ID; ofd_take_unit_id gives new ones
    bool unit_ids_checked;                    // no resource has a higher one
    bool all_ids_checked;                     // nothing has
    bool pages_parted;                        // no two have the same ID, content or annotation file
    int default_colorspace;                   // -1: none
    std::vector<ofd_template_page> templates; // those in front stand last

    std::vector<ofd_entry *> entries; // the cached parts in order of arrival
    std::unordered_map<std::string, ofd_entry *> entry_index;
    // Their names in small letters, and the number that ofd_free_part put behind one last: so it doesn't begin
    // again for each of 100,000 parts.
    std::unordered_map<std::string, int> names_taken;
    // What deleted pages used, until the next saving: IDs of resources and templates, and resource files.
    std::unordered_set<std::string> deleted_uses, deleted_resources;
    bool idle_letters; // fonts may have some that no text shows, as the archive's words don't tell
    ofd_cut *cut;      // while it is written
    ofd_stored_letters *stored_letters; // for the next time
    std::vector<ofd_left_out> left_out; // then, too
    // While a sorted copy is made: the parts in the order of reading, an empty name behind each page.
    std::vector<std::string> *read_log;

    ofd_snapshot *recording; // parts are recorded there before they change; null: nowhere
    ofd_history *history;

    ofd_encryption *encryption;
    ofd_resources *resources;
    ofd_font_list *fonts;
    std::vector<ofd_signature *> signatures;
    ofd_known_parts *known_parts;
    ofd_run_context *run; // of the drawing in progress
    bool gray_seals, hide_annots;
    kw_text_face typed_face; // of the line that was written last

    std::string hidden_keyword;
    std::unordered_map<std::string, ofd_xml *> tag_index; // "%05d%010d" of page ID and object ID
};

// Whether changes of a page can still be taken back.
bool ofd_may_come_back(const ofd_document *doc);

// The body's signatures from its Signatures.xml (sign/signatures.h).
void ofd_parse_signatures_xml(fz_context *ctx, ofd_document *doc, const char *path);
// A signature that has no stamp shows where the annotation lies that names it, if it covers that.
void ofd_stamp_by_annot(fz_context *ctx, const ofd_annot *annot);

// Each of these belongs to the file that owns the record, frees what hangs there and leaves null behind.
void ofd_drop_signatures(fz_context *ctx, ofd_document *doc);
void ofd_drop_known_parts(fz_context *ctx, ofd_document *doc);
void ofd_drop_resources(fz_context *ctx, ofd_document *doc);
void ofd_drop_font_list(fz_context *ctx, ofd_document *doc);
void ofd_drop_outlines(fz_context *ctx, pagewell *body); // bookmarks, too
void ofd_drop_page_objects(ofd_page *page);
void ofd_history_drop(fz_context *ctx, ofd_document *doc);
void ofd_drop_stored_letters(fz_context *ctx, ofd_document *doc);
// Before a part of the package changes, while something records.
void ofd_record_part(fz_context *ctx, ofd_document *doc, const std::string &path);
// While fonts are written with fewer letters: whether that changes the part, and what is written of it in
// place of these bytes, which are taken over.
bool ofd_is_cut(ofd_document *doc, const std::string &path);
fz_buffer *ofd_cut_part(fz_context *ctx, ofd_document *doc, const std::string &path, fz_buffer *bytes);

#endif

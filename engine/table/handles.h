// What stands behind the handles of the table, and the lock of a document.
#ifndef ENGINE_TABLE_HANDLES_H
#define ENGINE_TABLE_HANDLES_H

#include "engine/fitz/errors.h"
#include "engine/mupdf/time_limit.h"
#include "engine/table/handlers.h"
#include "engine/ofd/package.h"
#include "engine/records/damage.h"
#include "engine/table/kwpw_functions.h"

#include <chrono>
#include <mutex>

struct kwpw_stream; // the growing bytes of a download

struct kw_pdf_checked_values;

struct kwpw_kind; // kind.h: what the document can do
extern const kwpw_kind kwpw_shown_kind;

// What table/whole.h has learned.
struct kwpw_known_damage {
    kw_losses found;
    kw_losses seen;        // by who has drawn pages
    int count = -1;        // the kind's own, when `found` was
    bool searched = false; // all of the document was read for it
    int pages = -1;        // that it had then
    bool torn = false;     // something was unpacked that has a wrong sum, besides what `seen` tells
};

struct kwpw_document {
    std::recursive_timed_mutex mutex;
    fz_context *ctx = nullptr;
    fz_document *doc = nullptr; // null before a download has arrived
    const kwpw_kind *kind = &kwpw_shown_kind;
    // For the functions of these kinds alone; everybody else asks the kind.
    ofd_document *ofd = nullptr; // doc, when it is an OFD package
    pdf_document *pdf = nullptr; // doc, when it is a PDF document that can be read and changed
    bool needs_password = false; // asked once: MuPDF forgets the right password when it is asked
    std::string password;        // the accepted one, to return to after a wrong one
    bool owned = false;          // it was the one of a PDF document's owner, who may do everything
    kwpw_document_type type = KWPW_TYPE_UNKNOWN; // an OFD package says more: ofd->type
    std::string file_name;                       // where it is saved
    kw_costs costs = {};
    float dpi = 96;   // of every px
    int rotation = 0; // turns pictures of whole pages only
    int doc_index = 0, doc_version = -1;
    bool rgb = false;
    bool hide_annots = false;
    int option_flags = 0;
    kwpw_stream *stream = nullptr;
    kwpw_outline *outline = nullptr;             // of a PDF document; a package's belongs to its body
    std::vector<kwpw_font *> fonts;              // the same, once they were asked for
    std::vector<ofd_signature *> pdf_signatures; // as last read
    bool signatures_read = false;
    bool verdicts_stand = false; // a window sees to it that its seals are judged when they have to be
    kw_pdf_checked_values *checked_values = nullptr; // of these signatures
    pdf_xref *old_looks = nullptr;     // of comments, from before a change; they go when a page is drawn
    std::vector<kwpw_page *> pages;    // loaded and not yet dropped
    std::vector<kwpw_page *> recorded; // those that hold a recorded drawing, the latest used last
    kwpw_known_damage damage;
    std::string last_error;                             // text of the last error caught in this handle
    std::unordered_map<std::string, std::string> texts; // what getters hand out as the handle's own
};

struct kwpw_page {
    kwpw_document *doc;
    fz_page *page;
    ofd_page *ofd;         // page, when it is one of an OFD package
    ofd_page *sheet;       // of a PDF page: where its annotations are edited (pdf/annots.h), once asked for
    fz_display_list *list; // the recorded drawing, or null
    kwpw_text *text;       // its characters, once they were asked for
    bool endless;          // recording it was given up
    bool stale;            // it no longer fits: whoever changes what the page shows sets this
    bool looked_into;      // for damage, after it was drawn with errors
    fz_cookie cookie;
};

// px of the table to points of MuPDF, and back.
inline float kwpw_scale(const kwpw_document *doc) { return doc->dpi / 72; }

// A pixmap of the table is MuPDF's own.
inline fz_pixmap *kwpw_pixels(kwpw_pixmap *pixmap) { return reinterpret_cast<fz_pixmap *>(pixmap); }
inline kwpw_pixmap *kwpw_handle(fz_pixmap *pixmap) { return reinterpret_cast<kwpw_pixmap *>(pixmap); }

// So is an annotation the record of its page, or of a PDF page's sheet.
inline ofd_annot *kwpw_record(kwpw_annot *annot) { return reinterpret_cast<ofd_annot *>(annot); }
inline kwpw_annot *kwpw_handle(ofd_annot *annot) { return reinterpret_cast<kwpw_annot *>(annot); }

// Takes the lock of the document that an operation's first argument belongs to.
class kwpw_lock {
public:
    explicit kwpw_lock(kwpw_document *doc)
        : mutex(doc ? &doc->mutex : nullptr)
        , taken(true)
    {
        if (mutex)
            mutex->lock();
    }
    kwpw_lock(kwpw_document *doc, std::chrono::milliseconds patience)
        : mutex(doc ? &doc->mutex : nullptr)
        , taken(!mutex || mutex->try_lock_for(patience))
    {
    }
    ~kwpw_lock()
    {
        if (mutex && taken)
            mutex->unlock();
    }
    explicit operator bool() const { return taken; } // false: others have it
    // Others may have it while the steps run, unless this thread had it before.
    template <class Steps> void lend(const Steps &steps)
    {
        mutex->unlock();
        steps();
        mutex->lock();
    }
    kwpw_lock(const kwpw_lock &) = delete;
    kwpw_lock &operator=(const kwpw_lock &) = delete;

private:
    std::recursive_timed_mutex *const mutex;
    const bool taken;
};

// The document that a handle belongs to. A family that gives out annotations, blocks, objects, action lists
// or templates adds the line of that type here; other handles lock nothing.
inline kwpw_document *kwpw_owner(kwpw_document *doc) { return doc; }
inline kwpw_document *kwpw_owner(kwpw_page *page) { return page ? page->doc : nullptr; }
kwpw_document *kwpw_owner(kwpw_annot *annot);
kwpw_document *kwpw_owner(kwpw_actions *actions);
kwpw_document *kwpw_owner(kwpw_block *block);
kwpw_document *kwpw_owner(kwpw_object *object);
kwpw_document *kwpw_owner(kwpw_template *form);
kwpw_document *kwpw_owner(kwpw_sheets *sheets);

#endif

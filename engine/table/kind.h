// A kind of document is a record of functions. A function of the table checks what it was given and has one
// of them run by kwpw_run or kwpw_ask; what a kind lacks answers "not provided" by itself.
//
// What only packages have (custom tags, form templates, their passwords) stands in no record: the same
// templates run a function of the package itself.
#ifndef ENGINE_TABLE_KIND_H
#define ENGINE_TABLE_KIND_H

#include "engine/convert/source.h"
#include "engine/ofd/read/docinfo.h"
#include "engine/ofd/sign/sign.h"
#include "engine/pdf/text.h"
#include "engine/records/outline.h"
#include "engine/table/guard.h"

struct print_job;

struct kwpw_rights : ofd_permissions {
    bool assemble = false; // pages may be moved and turned, even where nothing else may change
};

// How a page was cut, in millimetres of the page itself.
struct kwpw_crop {
    fz_rect whole, shown;
    int turns; // quarters that the page is shown turned by
};

// How MuPDF serves every document that it can show.
fz_page *kwpw_shown_page(fz_context *ctx, fz_document *doc, int page);
fz_rect kwpw_shown_page_box(fz_context *ctx, kwpw_document *doc, int page, int kind);
// Its number from 0, the first one's for 0, which stands for the document. Raises when there is none.
int kwpw_page_index(fz_context *ctx, kwpw_document *doc, int page);
int kwpw_shown_crop(fz_context *ctx, kwpw_document *doc, int page, kwpw_crop *crop);
void kwpw_print_shown_page(
    fz_context *ctx, const print_job *job, fz_device *device, unsigned flags, fz_cookie *cookie);

// Functions with a context may raise. Those that answer an int give 0 or a code, if nothing else is said.
// Pages count from 1; null where a kind lacks the operation.
struct kwpw_kind {
    // Whether the document that was opened, or has got its password, is of this kind. Then the handle gets
    // what the functions below need.
    bool (*take)(kwpw_document *doc);
    void (*leave)(kwpw_document *doc); // before the document goes

    // ---- the file ----
    // `own`: it is the file that the document came from.
    int (*save)(fz_context *ctx, kwpw_document *doc, const char *file, bool own);
    fz_buffer *(*write)(fz_context *ctx, kwpw_document *doc); // as saving would
    // For whole.h. It may raise.
    int (*find_damage)(fz_context *ctx, kwpw_document *doc, kw_damage_search search, kw_losses *found);
    // What these pages lack, where drawing them does not find all of it.
    int (*find_page_damage)(
        fz_context *ctx, kwpw_document *doc, const std::vector<int> &pages, kw_losses *found);
    int (*count_damage)(const kwpw_document *doc); // another number when it may find more by now

    // ---- what it says of itself ----
    bool (*get_info)(
        fz_context *ctx, kwpw_document *doc, const char *name, std::string *text); // never raises
    int (*set_info)(fz_context *ctx, kwpw_document *doc, const char *name, const char *text);
    kwpw_rights (*rights)(kwpw_document *doc); // everything is allowed
    // Tries the password that opens what the document forbids: KWPW_WRONG_PASSWORD, or KWPW_NO_PASSWORD where
    // there is none.
    int (*open_rights)(fz_context *ctx, kwpw_document *doc, const char *password);

    // ---- pages ----
    fz_page *(*load_page)(fz_context *ctx, fz_document *doc, int page) = kwpw_shown_page;
    int (*page_number)(fz_context *ctx, kwpw_document *doc, const kwpw_page *page);
    kwpw_text *(*read_text)(fz_context *ctx, fz_page *page) = kw_pdf_page_load_text; // a new record
    // In mm, as the page is shown; the document's default for page 0.
    fz_rect (*page_box)(fz_context *ctx, kwpw_document *doc, int page, int kind) = kwpw_shown_page_box;
    int (*get_crop)(fz_context *ctx, kwpw_document *doc, int page, kwpw_crop *crop) = kwpw_shown_crop;
    int (*get_rotation)(fz_context *ctx, kwpw_document *doc, int page); // degrees
    int (*set_rotation)(fz_context *ctx, kwpw_document *doc, int page, int degrees);
    int (*insert_page)(fz_context *ctx, kwpw_document *doc, int position, ofd_box box);
    int (*delete_page)(fz_context *ctx, kwpw_document *doc, int page);
    int (*move_page)(fz_context *ctx, kwpw_document *doc, int from, int to);
    int (*copy_page)(fz_context *ctx, kwpw_document *doc, int from, int to);
    // Of another document, as ofd_import_pages does it.
    kwpw_result (*import_pages)(kwpw_document *doc, fz_document *source, kwpw_document_type type,
        const std::vector<int> &pages, int position, int flags);
    void (*print_page)(
        fz_context *ctx, const print_job *job, fz_device *device, unsigned flags, fz_cookie *cookie)
        = kwpw_print_shown_page;
    bool has_pdf_pages; // which a PDF file takes over as they are

    // ---- fonts and actions ----
    kwpw_font *(*first_font)(fz_context *ctx, kwpw_document *doc);
    kwpw_font *(*next_font)(fz_context *ctx, kwpw_document *doc, kwpw_font *font);
    int (*count_fonts)(fz_context *ctx, kwpw_document *doc);
    ofd_action *(*click_actions)(fz_context *ctx, kwpw_document *doc, const kwpw_page *page);

    // ---- annotations: all are edited as those of an OFD page; who has one has a link_target ----
    ofd_page *(*annot_page)(kwpw_page *page);
    bool (*has_annots)(kwpw_page *page); // null: the page that has them costs nothing
    // Takes over what was changed on that page; null: it is the document's own.
    int (*write_annot)(fz_context *ctx, kwpw_document *doc, const kwpw_page *page, ofd_annot *annot);
    int (*has_watermark)(fz_context *ctx, kwpw_document *doc); // 1 when a page has one among them
    bool links_play_media; // or open attachments, not only pages and addresses
    // What the file names the target of such a link by; nothing when it cannot lead there.
    void (*link_target)(
        fz_context *ctx, kwpw_document *doc, int action, int number, char *target, size_t size);

    // ---- attachments: positions count from 0 ----
    int (*count_attachments)(fz_context *ctx, kwpw_document *doc);
    // Or null. `pins`: also those that are pinned to a page alone, behind the others.
    kwpw_attachment *(*get_attachment)(fz_context *ctx, fz_document *doc, int position, bool pins);
    kwpw_attachment *(*find_attachment)(fz_context *ctx, kwpw_document *doc, int id); // as links name it
    fz_buffer *(*read_attachment)(fz_context *ctx, fz_document *doc, const kwpw_attachment *attachment);
    int (*add_attachment)(fz_context *ctx, kwpw_document *doc, kwpw_attachment *attachment, int conflict);
    int (*remove_attachment)(fz_context *ctx, kwpw_document *doc, int position);

    // ---- outline: points are device units ----
    kwpw_outline **(*outline)(fz_context *ctx, kwpw_document *doc); // its first entry
    int (*outline_page)(fz_context *ctx, kwpw_document *doc, const kwpw_outline *item, fz_point *point);
    int (*add_outline)(fz_context *ctx, kwpw_document *doc, const char *title, kwpw_outline *item,
        ofd_outline_place place, kwpw_outline **out);
    int (*delete_outline)(fz_context *ctx, kwpw_document *doc, kwpw_outline *item);
    int (*move_outline)(
        fz_context *ctx, kwpw_document *doc, kwpw_outline *item, kwpw_outline *parent, kwpw_outline *next);
    int (*rename_outline)(fz_context *ctx, kwpw_document *doc, kwpw_outline *item, const char *title);
    int (*set_outline_dest)(
        fz_context *ctx, kwpw_document *doc, kwpw_outline *item, int page, fz_point point);

    // ---- signatures: a kind has all of these functions or none, but for the two that say so; none raises
    const std::vector<ofd_signature *> &(*signatures)(const kwpw_document *doc);
    void (*read_signatures)(kwpw_document *doc); // anew; null: editing takes none away
    bool (*is_last_signature)(const kwpw_document *doc, const ofd_signature *signature);
    // The point is in px of the page as it is shown; null when there is none.
    ofd_signature *(*signature_at)(kwpw_document *doc, int page, fz_point point);
    int (*stamp_page)(const kwpw_document *doc, const ofd_page_signature *stamp);
    fz_matrix (*stamp_to_pixels)(kwpw_document *doc, int page);
    ofd_signature_files (*signature_files)(
        fz_context *ctx, kwpw_document *doc, const ofd_signature *signature);
    // In words for the user; null while the document takes further signatures. It may raise.
    const char *(*why_not_sign)(fz_context *ctx, kwpw_document *doc);
    // May be null.
    bool (*has_signed_value)(fz_context *ctx, kwpw_document *doc, const ofd_signature *signature);
    const ofd_provider_info &(*signature_provider)(
        fz_context *ctx, kwpw_document *doc, ofd_signature *signature);
    int (*verify)(
        fz_context *ctx, kwpw_document *doc, ofd_provider *provider, ofd_signature *signature, int online);
    int (*describe)(fz_context *ctx, kwpw_document *doc, ofd_provider *provider, ofd_signature *signature);
    int (*count_unlisted_signatures)(fz_context *ctx, kwpw_document *doc); // it may raise
    // The first page that says something else on paper than on the screen; 0 when there is none. It may
    // raise.
    int (*find_two_faced_page)(fz_context *ctx, kwpw_document *doc);
    // Why else a seal would be in doubt from its first moment, in words for the user; null when it would not.
    // It may raise.
    const char *(*sealing_doubt)(fz_context *ctx, kwpw_document *doc);
    kwpw_result (*digest_ahead)(kwpw_document *doc, int signature, kwpw_lock *lock); // lends it
    bool takes_verdicts; // of callers, who then say which signatures are crossed

    // ---- signing, as in ofd/sign/place.h and sign.h: all or none, too; none raises ----
    ofd_sheets (*sheets)(fz_context *ctx, kwpw_document *doc);
    int (*sign)(fz_context *ctx, kwpw_document *doc, ofd_provider *provider, const ofd_sign_request &request);
    int (*cancel_signature)(
        fz_context *ctx, kwpw_document *doc, ofd_provider *provider, ofd_signature *signature);
};

extern const kwpw_kind kwpw_ofd_kind, kwpw_pdf_kind;
// Finds the kind of a document that was opened, or has got its password.
void kwpw_find_kind(kwpw_document *doc);

// For conversions; asks for the rights of whoever has opened it.
kw_source kwpw_source(kwpw_document *doc);

// Whether it is more than a document to look at: a picture is not, nor what still lacks its password.
inline bool kwpw_is_editable(const kwpw_document *doc) { return doc && doc->kind != &kwpw_shown_kind; }
// Protected with a password that nobody has given yet.
bool kwpw_is_locked(kwpw_document *doc);
// The answer to an edit that the document does not take.
inline kwpw_result kwpw_why_not_edit(const kwpw_document *doc)
{
    return !kwpw_is_editable(doc) && doc->needs_password ? KWPW_ENCRYPTED : KWPW_NOT_PROVIDED;
}

// A step is a function of the record (&kwpw_kind::add_outline), or one of a package, whose first arguments
// are the context, if it wants it, and the package.
template <class Step> bool kwpw_has(const kwpw_document *doc, const Step &step)
{
    if constexpr (std::is_member_object_pointer_v<Step>)
        return doc && doc->kind->*step;
    else
        return doc && doc->ofd;
}

template <class Step, class... Arguments>
auto kwpw_call(fz_context *ctx, kwpw_document *doc, const Step &step, Arguments... arguments)
{
    static_assert((std::is_trivially_destructible_v<Arguments> && ...), "an error would jump over it");
    if constexpr (std::is_member_object_pointer_v<Step>)
        return (doc->kind->*step)(ctx, doc, arguments...);
    else if constexpr (std::is_invocable_v<const Step &, fz_context *, ofd_document *, Arguments...>)
        return step(ctx, doc->ofd, arguments...);
    else
        return step(doc->ofd, arguments...);
}

// Has the step run: checked, caught, logged and answered in one place.
//     return kwpw_run(doc, __func__, &kwpw_kind::remove_attachment, index);
template <class Step, class... Arguments>
kwpw_result kwpw_run(
    kwpw_document *doc, const char *operation, const Step &step, const Arguments &...arguments)
{
    if (!doc)
        return KWPW_BAD_ARGUMENT;
    if (!kwpw_has(doc, step))
        return std::is_member_object_pointer_v<Step> ? kwpw_why_not_edit(doc) : KWPW_NOT_PROVIDED;
    return kwpw_guard(
        doc, operation, [&](fz_context *ctx) { return kwpw_call(ctx, doc, step, arguments...); });
}

// The step's own answer, as it is; `otherwise` where the kind lacks it, and after an error.
template <class Answer, class Step, class... Arguments>
Answer kwpw_ask(kwpw_document *doc, const char *operation, Answer otherwise, const Step &step,
    const Arguments &...arguments)
{
    Answer answer = otherwise;
    if (kwpw_has(doc, step))
        kwpw_guard(
            doc, operation, [&](fz_context *ctx) { answer = kwpw_call(ctx, doc, step, arguments...); });
    return answer;
}

// Makes a record's function out of one that takes the kind's own document.
template <auto document, auto function> struct kwpw_own;
template <class Own, Own *kwpw_document::*document, class Result, class... Arguments,
    Result (*function)(fz_context *, Own *, Arguments...)>
struct kwpw_own<document, function> {
    static std::conditional_t<std::is_void_v<Result>, int, Result> call(
        fz_context *ctx, kwpw_document *doc, Arguments... arguments)
    {
        if constexpr (std::is_void_v<Result>) {
            function(ctx, doc->*document, arguments...);
            return 0;
        } else
            return function(ctx, doc->*document, arguments...);
    }
};

#endif

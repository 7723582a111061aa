// Document handles: opening, closing, bodies, display parameters and messages.
#include "engine/table/handle_life.h"

#include "engine/fitz/progress.h"
#include "engine/ofd/read/bodies.h"
#include "engine/ofd/sign/verify.h"
#include "engine/ofd/write/shared_file.h"
#include "engine/table/drawn_last.h"
#include "engine/table/kind.h"
#include "engine/table/library.h"
#include "engine/table/signed_pdf.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <filesystem>
#include <malloc.h>
#include <new>
#include <unistd.h>

kwpw_document *kwpw_new_handle()
{
    kwpw_document *doc = new (std::nothrow) kwpw_document;
    // Without a context the handle is of no use, so callers get either a complete one or null.
    if (doc && !(doc->ctx = kwpw_new_context())) {
        delete doc;
        return nullptr;
    }
    return doc;
}

// No secret stays in freed memory.
static void wipe(std::string *secret)
{
    // explicit_bzero is not optimised away as a plain memset before a release may be; clear()
    // alone would leave the characters in place.
    explicit_bzero(&(*secret)[0], secret->size());
    secret->clear();
}

void kwpw_drop_pages(kwpw_document *doc)
{
    // Ends because kwpw_drop_page takes the page out of doc->pages.
    while (!doc->pages.empty())
        kwpw_drop_page(doc->pages.back());
}

// Takes over opened, which may be null, as when closing. Everything that belongs to the former
// document goes first, in the order pages, kind, document; then the state of the handle is set
// back.
void kwpw_set_document(kwpw_document *doc, fz_document *opened, kwpw_document_type type)
{
    kwpw_drop_pages(doc);
    if (doc->kind->leave)
        doc->kind->leave(doc);
    fz_drop_document(doc->ctx, doc->doc);
    doc->doc = opened;
    doc->type = type;
    doc->needs_password = opened && fz_needs_password(doc->ctx, opened);
    // A password belongs to one document and must not be tried on the next.
    wipe(&doc->password);
    doc->owned = false;
    doc->hide_annots = kwpw_get_defaults().hide_annots;
    doc->kind = &kwpw_shown_kind;
    doc->damage = {};
    // A locked document keeps kwpw_shown_kind until kwpw_authenticate_password finds its real
    // kind.
    if (opened && !doc->needs_password)
        kwpw_find_kind(doc);
}

// Nothing of the version that was asked for is there. The pages of another one must not pass for it.
static bool lacksVersion(const ofd_document *ofd, int wanted)
{
    const pagewell *body = ofd->active;
    // Without a wanted version, or without a current one, there is nothing to compare.
    if (wanted < 0 || !body || body->current_version < 0)
        return false;
    const ofd_version &version = body->versions[size_t(body->current_version)];
    // If version 2 is wanted and the current one has index 2 but an empty doc_root, the version is
    // listed but has no document behind it.
    return version.index == wanted && version.doc_root.empty();
}

kwpw_result kwpw_activate_body(kwpw_document *doc)
{
    // Kinds that cannot set a version have nothing to activate, which is not an error.
    if (!kwpw_has(doc, set_active_version))
        return KWPW_OK;
    return kwpw_run(doc, __func__, [doc](ofd_document *ofd) {
        if (ofd->bodies.empty())
            return KWPW_OK;
        if (doc->doc_index == 0 && doc->doc_version < 0 && ofd->active == ofd->bodies.front())
            return KWPW_OK; // opening has read it
        // The answer of this call is not looked at; lacksVersion below finds out whether the
        // version is really there.
        if (doc->doc_version >= 0)
            set_active_version(ofd, doc->doc_index, doc->doc_version);
        const kwpw_result result = kwpw_switch_doc(doc, doc->doc_index);
        return result == KWPW_OK && lacksVersion(ofd, doc->doc_version) ? KWPW_FAILED : result;
    });
}

void kwpw_read_query(kwpw_document *doc, std::string *name)
{
    doc->doc_index = 0;
    doc->doc_version = -1;
    const size_t query = name->find('?');
    // A file whose real name contains a question mark exists under the full name, and is then
    // opened without reading a query.
    if (query == std::string::npos || access(name->c_str(), F_OK) == 0)
        return;
    const auto number = [&](const char *key, int otherwise) {
        const size_t at = name->find(key, query);
        // atoi stops at the first character that is not a digit: "a.ofd?docIndex=1&docVersion=2"
        // gives body 1, version 2 and, after the resize below, the name "a.ofd". A missing key
        // gives the default.
        return at == std::string::npos ? otherwise : atoi(name->c_str() + at + strlen(key));
    };
    doc->doc_index = number("docIndex=", 0);
    doc->doc_version = number("docVersion=", -1);
    name->resize(query);
}

fz_matrix kwpw_px_to_page(const ofd_page *page)
{
    const float mm = kwpw_mm(page->doc->handle, 1);
    // fz_concat applies its left matrix first: display units become millimetres, and then the
    // page's own matrix is undone.
    return fz_concat(fz_scale(mm, mm), fz_invert_matrix(page->fix->matrix));
}

// The caller frees the copy. Empty text is answered as null, not as an empty string.
char *kwpw_new_text(const std::string &text) { return text.empty() ? nullptr : strdup(text.c_str()); }

kwpw_result kwpw_export_text(kwpw_document *doc, const char *operation,
    fz_buffer *(*make)(fz_context *ctx, ofd_document *doc), int missing, char **text, int *length)
{
    // Both results are cleared before the arguments are checked, so a caller finds null and 0
    // after a failure too.
    if (text)
        *text = nullptr;
    if (length)
        *length = 0;
    if (!doc || !text || !length)
        return KWPW_BAD_ARGUMENT;
    return kwpw_run(doc, operation, [&](fz_context *ctx, ofd_document *ofd) -> int {
        fz_buffer *bytes = make(ctx, ofd);
        // make may answer null without raising; the caller of this function chose the code that
        // stands for it.
        if (!bytes)
            return missing;
        *length = kwpw_hand_out(ctx, bytes, text);
        return 0;
    });
}

void kwpw_forget_drawings(kwpw_document *doc)
{
    // Only marks the pages; nothing is drawn here.
    for (kwpw_page *page : doc->pages)
        page->stale = true;
}

static kwpw_result openFile(const char *file, kwpw_document **out)
{
    kwpw_log("[KWPW][kwpw_open_document] ... call");
    if (out)
        *out = nullptr;
    // Done before any check, so that an older failure of this thread cannot be taken for the
    // reason of this one.
    kwpw_forget_failure();
    if (!file || !out)
        return KWPW_BAD_ARGUMENT;
    kwpw_document *doc = kwpw_new_handle();
    if (!doc)
        return KWPW_NO_MEMORY;
    doc->file_name = file;
    // Splits the query off doc->file_name in place, so that opening and later saving use the bare
    // path.
    kwpw_read_query(doc, &doc->file_name);

    fz_document *opened = nullptr;
    kwpw_document_type type = KWPW_TYPE_UNKNOWN;
    // The answer is not needed: opened stays null if an error was raised, and the guard has
    // already recorded why.
    kwpw_guard(doc, "kwpw_open_document",
        [&](fz_context *ctx) { opened = kw_open_document(ctx, doc->file_name.c_str(), &type); });
    if (!opened) {
        // The handle goes, and its last_error with it, but the thread's record stays for
        // kwpw_get_last_failure.
        kwpw_close_document(doc);
        return kwpw_fail_to_open();
    }
    // kwpw_set_document clears the damage, so what the opening found out is carried over it by
    // hand.
    const bool isTorn = doc->damage.torn; // the list of its objects, which nobody reads again
    kwpw_set_document(doc, opened, type);
    doc->damage.torn = isTorn;
    const kwpw_result result = kwpw_activate_body(doc);
    // From here on the handle owns the opened document, and closing the handle releases both.
    if (result != KWPW_OK) {
        kwpw_close_document(doc);
        return kwpw_fail_to_open();
    }
    *out = doc;
    return KWPW_OK;
}

kwpw_result kwpw_open_document(const char *file, kwpw_document **out, int)
{
    kw_watch_reads(true);
    const kwpw_result result = openFile(file, out);
    // Every return of openFile comes through here, so the watching ends after a failure as well.
    kw_watch_reads(false);
    return result;
}

// Freed memory stays with the process, which makes drawing quick. Much of it is given back when a document
// goes.
static void returnMemory()
{
    const size_t worthIt = 16 << 20;
    // fordblks is the number of free bytes that the allocator holds. Up to 16 MiB are left with
    // it, since trimming after each small document would gain little.
    if (mallinfo2().fordblks > worthIt)
        malloc_trim(0);
}

kwpw_result kwpw_close_document(kwpw_document *doc)
{
    if (!doc)
        return KWPW_BAD_ARGUMENT;
    kwpw_forget_drawn(doc);
    // A null document makes this the clean-up: pages, kind, document and password all go.
    kwpw_set_document(doc, nullptr, KWPW_TYPE_UNKNOWN);
    kwpw_drop_stream(doc);
    // The stream and the document are released with this context, so it must outlive them.
    fz_drop_context(doc->ctx);
    delete doc;
    returnMemory();
    return KWPW_OK;
}

int kwpw_count_doc_bodies(kwpw_document *doc)
{
    if (!doc)
        return KWPW_BAD_ARGUMENT;
    return kwpw_ask(doc, __func__, KWPW_FAILED, ofd_count_doc_bodies);
}

kwpw_result kwpw_switch_doc(kwpw_document *doc, int doc_index)
{
    if (!doc || doc_index < 0)
        return KWPW_BAD_ARGUMENT;
    // Kinds that cannot switch have a single body, number 0; asking for that one succeeds without
    // doing anything.
    if (!kwpw_has(doc, set_active_doc))
        return doc_index == 0 ? KWPW_OK : KWPW_FAILED;
    // The open pages belong to the body that is being left. They are gone even if the switch then
    // fails, while doc_index keeps its old value.
    kwpw_drop_pages(doc);
    if (kwpw_run(doc, __func__, set_active_doc, doc_index) != KWPW_OK)
        return KWPW_FAILED;
    doc->doc_index = doc_index;
    return KWPW_OK;
}

int kwpw_get_doc_versions(kwpw_document *doc, int doc_index, int **versions)
{
    if (versions)
        *versions = nullptr;
    return versions ? kwpw_ask(doc, __func__, 0, get_doc_versions, doc_index, versions) : 0;
}

int kwpw_get_doc_default_version(kwpw_document *doc, int doc_index)
{
    return kwpw_ask(doc, __func__, 0, get_doc_default_version, doc_index);
}

static bool isOwnFile(const kwpw_document *doc, const char *path)
{
    std::error_code ignored;
    // Compares the files themselves, so a link or another spelling of the path counts as the same
    // file. A path that does not exist yet sets the ignored error and gives false.
    return !path || std::filesystem::equivalent(path, doc->file_name, ignored);
}

// A null path is the document's own file.
static kwpw_result save(kwpw_document *doc, const char *path, const char *operation)
{
    if (!kwpw_has(doc, &kwpw_kind::save))
        return kwpw_why_not_edit(doc);
    const bool own = isOwnFile(doc, path);
    const kwpw_result result = kwpw_guard(doc, operation, [&](fz_context *ctx) {
        const char *file = path ? path : doc->file_name.c_str();
        // Only a null path can lead here with an empty name, on a handle that was not opened from
        // a file.
        if (!*file)
            ofd_throw(ctx, OFD_ERROR_GENERIC, "the document has no file yet");
        return doc->kind->save(ctx, doc, file, own);
    });
    // These three tell the caller something definite and are passed on. Any other failure is
    // answered as KWPW_IN_USE, and its true reason is in doc->last_error.
    if (result == KWPW_FILE_CHANGED || result == KWPW_DAMAGED || result == KWPW_NOT_PROVIDED)
        return result;
    if (result != KWPW_OK)
        return KWPW_IN_USE;
    doc->damage = {}; // the new file is in order
    // The document now belongs to the new path, so a later kwpw_save_document writes there.
    if (path)
        doc->file_name = path;
    return KWPW_OK;
}

kwpw_result kwpw_save_document(kwpw_document *doc)
{
    return doc && doc->doc ? save(doc, nullptr, __func__) : KWPW_BAD_ARGUMENT;
}

int kwpw_document_is_overtaken(kwpw_document *doc) { return kwpw_ask(doc, __func__, 1, ofd_is_overtaken); }

kwpw_result kwpw_save_document_as(kwpw_document *doc, const char *path)
{
    return doc && doc->doc && path && *path ? save(doc, path, __func__) : KWPW_BAD_ARGUMENT;
}

int kwpw_authenticate_password(kwpw_document *doc, const char *password)
{
    if (!doc || !doc->doc || !password)
        return KWPW_BAD_ARGUMENT;
    // A document that is not locked accepts whatever is given, without trying it.
    if (!doc->needs_password)
        return 1;
    int accepted = 0;
    kwpw_guard(doc, __func__, [&](fz_context *ctx) {
        accepted = fz_authenticate_password(ctx, doc->doc, password);
        // Every try derives the key anew, also that of a wrong password.
        if (!accepted && kwpw_is_editable(doc))
            fz_authenticate_password(ctx, doc->doc, doc->password.c_str());
    });
    // Refused: the stored password, the kind and the damage are left as they were.
    if (!accepted)
        return 0;
    // Wiped before the new one is assigned, as the assignment may move to other memory and leave
    // the old characters behind.
    wipe(&doc->password);
    doc->password = password;
    doc->damage = {};
    // What was read without it is cipher.
    pdf_document *locked = kwpw_is_editable(doc) ? nullptr
                                                 : pdf_document_from_fz_document(doc->ctx, doc->doc);
    // A PDF that is not yet editable is put into the handle anew from its own stream. If that
    // fails the password is wiped again and the answer is 0.
    if (locked && kwpw_put_pdf(doc, fz_keep_stream(doc->ctx, locked->file))) {
        wipe(&doc->password);
        return 0;
    }
    // MuPDF answers with bits: 2 for the user password, 4 for the owner's. An answer of 6 sets
    // owned, one of 2 does not.
    const int byOwner = 4;
    doc->owned = accepted & byOwner;
    // Put off by kwpw_set_document while the document was locked.
    kwpw_find_kind(doc);
    return 1;
}

int kwpw_count_pages(kwpw_document *doc)
{
    if (!doc || !doc->doc)
        return KWPW_BAD_ARGUMENT;
    // Stays 0 if counting raises, so that failure looks like a document without pages; the reason
    // is in doc->last_error.
    int count = 0;
    kwpw_guard(doc, __func__, [&](fz_context *ctx) { count = fz_count_pages(ctx, doc->doc); });
    return count;
}

kwpw_result kwpw_set_show_params(kwpw_document *doc, float scale, float rotate)
{
    if (!doc || !std::isfinite(scale) || !std::isfinite(rotate))
        return KWPW_BAD_ARGUMENT;
    fz_warn(doc->ctx, "[KWPW][kwpw_set_show_params]....scale=%f, rotate=%d", scale, int(rotate));
    // A scale of 1 is 96 dpi. The limits keep dpi between 0.96 and 6144, so it is never zero when
    // kwpw_get_show_params or a conversion divides.
    doc->dpi = 96 * std::clamp(scale, 0.01f, 64.f);
    rotate = std::fmod(rotate, 360.f);
    // Brings the angle into one positive turn: -90 becomes 270 and 725 becomes 5. A fraction of a
    // degree is cut off.
    doc->rotation = int(rotate < 0 ? rotate + 360 : rotate);
    return KWPW_OK;
}

kwpw_result kwpw_get_show_params(kwpw_document *doc, float *scale, int *rotate)
{
    if (!doc)
        return KWPW_BAD_ARGUMENT;
    if (scale)
        *scale = doc->dpi / 96;
    if (rotate)
        *rotate = doc->rotation;
    return KWPW_OK;
}

char *kwpw_error_message(kwpw_document *doc, kwpw_result code)
{
    static const struct {
        kwpw_result code;
        const char *text;
    } texts[] = {
        { KWPW_NO_MEMORY, "内存空间不足" },
        { KWPW_BAD_ARGUMENT, "无效参数" },
        { KWPW_OPEN_FAILED, "文档打开失败" },
        { KWPW_NO_DOCUMENT, "文档不存在" },
        { KWPW_EMPTY_DOCUMENT, "文档为空" },
        { KWPW_NO_WRITER, "创建输出设备失败" },
        { KWPW_CONVERT_FAILED, "文档转换失败" },
        { KWPW_IN_USE, "文档被占用" },
        { KWPW_ENCRYPTED, "文档已加密，请先输入口令" },
        { KWPW_FILE_CHANGED, "文件已被其他程序修改" },
        { KWPW_CLOSED, "文档已被签章封闭，不能再添加页面" },
        { KWPW_NO_SIGNED_VALUE, kw_verdict_text(NO_SIGNED_VALUE) },
        { KWPW_PARTLY_COVERED, kw_verdict_text(PARTLY_COVERED) },
    };
    // Codes with a fixed text win over the document's last error. Either way the caller gets a
    // copy of its own to free, which is empty if there is no document.
    for (const auto &known : texts) {
        if (known.code == code)
            return strdup(known.text);
    }
    return strdup(doc ? doc->last_error.c_str() : "");
}

kwpw_result kwpw_check_flag(int flag) { return flag ? KWPW_OK : KWPW_BAD_ARGUMENT; }
kwpw_result kwpw_check_flag_b(int flag) { return kwpw_check_flag(flag); }
kwpw_result kwpw_unsupported() { return KWPW_FAILED; }
kwpw_result kwpw_unsupported_b() { return KWPW_FAILED; }

// Callers rely on this answer, strange as it is.
kwpw_result kwpw_set_hide_keyword(const char *keyword)
{
    if (!keyword)
        return KWPW_BAD_ARGUMENT;
    // The keyword is stored although the answer is KWPW_FAILED.
    kwpw_set_default_keyword(keyword);
    return KWPW_FAILED;
}

kwpw_result kwpw_clear_hide_keyword()
{
    kwpw_set_default_keyword(nullptr);
    return KWPW_FAILED;
}

static kwpw_result setHideAnnots(kwpw_document *doc, bool hide)
{
    // The default is changed too, so documents opened later start with the same setting. Without a
    // document, that is all that happens.
    kwpw_set_default_hide_annots(hide);
    if (doc) {
        doc->hide_annots = hide;
        // The engine's own document has a flag besides the handle's, and both must agree. The
        // answer is ignored, since not every handle holds an OFD document.
        kwpw_run(doc, __func__, [hide](ofd_document *ofd) { ofd->hide_annots = hide; });
        // Pages drawn so far show the annotations the old way, and so count as stale.
        kwpw_forget_drawings(doc);
    }
    return KWPW_OK;
}

kwpw_result kwpw_hide_annots(kwpw_document *doc) { return setHideAnnots(doc, true); }
kwpw_result kwpw_show_annots(kwpw_document *doc) { return setHideAnnots(doc, false); }

kwpw_result kwpw_set_document_flags(kwpw_document *doc, int value)
{
    if (!doc)
        return KWPW_BAD_ARGUMENT;
    doc->option_flags = value;
    // The handle keeps the flags in any case; an OFD document, if there is one, gets them as well.
    kwpw_run(doc, __func__, [value](ofd_document *ofd) { ofd->option_flags = value; });
    return KWPW_OK;
}

/*
 * Lists, finds, adds and removes the files embedded in a PDF document. loadFiles flattens the name
 * trees into one dictionary, which is then searched and changed; storeFiles builds the trees anew
 * from it, so a change is lost unless that call follows. Positions run through the listed files
 * first and then through those that addPins finds on pages, and counting, reading and removing
 * rely on the same order. Files that are only pinned are not removed here: the attempt raises an
 * error that names their page.
 */
#include "engine/pdf/attachments.h"

#include "engine/fitz/ascii.h"
#include "engine/fitz/errors.h"
#include "engine/fitz/identifiers.h"
#include "engine/pdf/copy_fields.h"
#include "engine/pdf/save.h"

#include <algorithm>
#include <ctime>
#include <unordered_set>

namespace {

// Nodes at depths 0 to 64 are read, deeper ones are passed over. This bounds the recursion for
// nodes written directly in their parents, which have no number that `seen` could remember.
const int deepest = 64;

// PDF knows no hidden attachments. They have a tree of names that no other program lists.
const char hidden_files_key[] = "KWHiddenFiles", hidden_file_key[] = "KWHidden";

// Adds what a node of a name tree holds. Nodes that are named more than once, which no sound tree has, are
// read once: MuPDF's own reader would go all ways through them.
void readNames(fz_context *ctx, pdf_obj *node, std::unordered_set<int> *seen, pdf_obj *names, int depth)
{
    if (depth > deepest || (pdf_is_indirect(ctx, node) && !seen->insert(pdf_to_num(ctx, node)).second))
        return;
    pdf_obj *kids = pdf_dict_get(ctx, node, PDF_NAME(Kids)), *own = pdf_dict_get(ctx, node, PDF_NAME(Names));
    for (int i = 0; i < pdf_array_len(ctx, kids); ++i)
        readNames(ctx, pdf_array_get(ctx, kids, i), seen, names, depth + 1);
    // Names and files take turns in the array. A last name without a file is left out: of 5
    // entries, the pairs at 0 and 2 are read. Where a name comes twice, the later file replaces
    // the earlier one.
    for (int i = 0; i + 1 < pdf_array_len(ctx, own); i += 2) {
        const char *name = pdf_to_text_string(ctx, pdf_array_get(ctx, own, i));
        if (*name)
            pdf_dict_puts(ctx, names, name, pdf_array_get(ctx, own, i + 1));
    }
}

bool isHidden(fz_context *ctx, pdf_obj *file)
{
    return pdf_to_bool(ctx, pdf_dict_gets(ctx, file, hidden_file_key));
}

void putFile(fz_context *ctx, pdf_obj *files, const char *name, pdf_obj *file)
{
    char key[600];
    snprintf(key, sizeof key, "%s", name);
    // Nothing is replaced: a taken name becomes name_1, name_2 and so on. 580 bytes of it, the
    // underscore, the digits and the closing zero fit into 600. Uncut, a long name would push the
    // number out, the key would stay the same and the loop would not end.
    for (int number = 1; pdf_dict_gets(ctx, files, key); ++number)
        snprintf(key, sizeof key, "%.580s_%d", name, number);
    pdf_dict_puts(ctx, files, key, file);
}

// The embedded files by name, in the order of their names, and the hidden ones behind them.
pdf_obj *loadFiles(fz_context *ctx, pdf_document *pdf)
{
    pdf_obj *files = pdf_new_dict(ctx, pdf, 8), *hidden = nullptr;
    // On the heap, since an error in MuPDF leaves by longjmp, which runs no destructors; the
    // fz_always block deletes it.
    const auto seen = new std::unordered_set<int>;
    fz_var(hidden);
    fz_try(ctx)
    {
        pdf_obj *names = pdf_dict_getp(ctx, pdf_trailer(ctx, pdf), "Root/Names");
        readNames(ctx, pdf_dict_get(ctx, names, PDF_NAME(EmbeddedFiles)), seen, files, 0);
        // Read apart first, so that a hidden file with the name of a listed one gets a number from
        // putFile instead of replacing it. Both trees share `seen`: a node that hangs in both
        // counts for the first.
        hidden = pdf_new_dict(ctx, pdf, 1);
        readNames(ctx, pdf_dict_gets(ctx, names, hidden_files_key), seen, hidden, 0);
        for (int i = 0; i < pdf_dict_len(ctx, hidden); ++i)
            putFile(ctx, files, pdf_to_name(ctx, pdf_dict_get_key(ctx, hidden, i)),
                pdf_dict_get_val(ctx, hidden, i));
    }
    fz_always(ctx)
    {
        delete seen;
        pdf_drop_obj(ctx, hidden);
    }
    fz_catch(ctx)
    {
        pdf_drop_obj(ctx, files);
        fz_rethrow(ctx);
    }
    return files;
}

// `use(file, page)` for each file that is pinned to a page where people see it.
template <class Use> void eachPin(fz_context *ctx, pdf_document *pdf, const Use &use)
{
    const int unseen = PDF_ANNOT_IS_HIDDEN | PDF_ANNOT_IS_NO_VIEW;
    for (int page = 0, count = pdf_count_pages(ctx, pdf); page < count; ++page) {
        pdf_obj *const annots = pdf_dict_get(ctx, pdf_lookup_page_obj(ctx, pdf, page), PDF_NAME(Annots));
        for (int i = 0; i < pdf_array_len(ctx, annots); ++i) {
            pdf_obj *const annot = pdf_array_get(ctx, annots, i);
            // Pages are handed on counted from 1, which leaves 0 free for pageOfPin to mean none.
            if (kw_pdf_is_pin(ctx, annot) && !(pdf_dict_get_int(ctx, annot, PDF_NAME(F)) & unseen))
                use(pdf_dict_get(ctx, annot, PDF_NAME(FS)), page + 1);
        }
    }
}

// Answers `use(files)` for those that the document lists.
template <class Use> auto withListed(fz_context *ctx, pdf_document *pdf, const Use &use)
{
    // The array holds references of its own, so the dictionary can go before `use` runs. Whoever
    // wants a file for longer than that has to keep it, as kw_pdf_new_attachment does.
    return kw_with(ctx, pdf_new_array(ctx, pdf, 8), pdf_drop_obj, [=](pdf_obj *all) {
        kw_with(ctx, loadFiles(ctx, pdf), pdf_drop_obj, [=](pdf_obj *files) {
            for (int i = 0; i < pdf_dict_len(ctx, files); ++i)
                pdf_array_push(ctx, all, pdf_dict_get_val(ctx, files, i));
        });
        return use(all);
    });
}

// LaTeX and office programs pin files to pages, and list them nowhere: they stand behind the others.
void addPins(fz_context *ctx, pdf_document *pdf, pdf_obj *files)
{
    // Files are told apart by the object they resolve to, not by name. The set starts with the
    // listed ones, so a pinned file that is also listed is not added, and one pinned to three
    // pages is added once.
    kw_with_new<std::unordered_set<const pdf_obj *>>(ctx, [=](std::unordered_set<const pdf_obj *> *known) {
        for (int i = 0; i < pdf_array_len(ctx, files); ++i)
            known->insert(pdf_resolve_indirect(ctx, pdf_array_get(ctx, files, i)));
        eachPin(ctx, pdf, [=](pdf_obj *file, int) {
            if (known->insert(pdf_resolve_indirect(ctx, file)).second)
                pdf_array_push(ctx, files, file);
        });
    });
}

// Writes them back as trees of one node, which name them in order.
void storeFiles(fz_context *ctx, pdf_document *pdf, pdf_obj *files)
{
    pdf_obj *root = pdf_dict_get(ctx, pdf_trailer(ctx, pdf), PDF_NAME(Root));
    pdf_obj *names = kw_pdf_ensure_dict(ctx, root, PDF_NAME(Names));
    // A new hidden tree is made only when a hidden file is left, so the old one has to go here, or
    // the last one removed would stay in it.
    pdf_dict_dels(ctx, names, hidden_files_key);
    pdf_obj *list = pdf_dict_put_array(
        ctx, pdf_dict_put_dict(ctx, names, PDF_NAME(EmbeddedFiles), 1), PDF_NAME(Names), 8);
    pdf_obj *hidden = nullptr;
    pdf_sort_dict(ctx, files);
    // By their bytes: names in other scripts are stored as UTF-16, which stands behind ASCII.
    for (const bool plain : { true, false })
        for (int i = 0; i < pdf_dict_len(ctx, files); ++i) {
            pdf_obj *const file = pdf_dict_get_val(ctx, files, i);
            const char *name = pdf_to_name(ctx, pdf_dict_get_key(ctx, files, i));
            // The sorted dictionary has "aé" before "b", but as UTF-16 the first begins with the
            // byte FE. So the first pass writes "b" and the second "aé"; programs that search the
            // tree by halves would miss names in the wrong order.
            if (kw_is_ascii(name) != plain)
                continue;
            if (isHidden(ctx, file) && !hidden) {
                pdf_obj *tree = pdf_new_dict(ctx, pdf, 1);
                pdf_dict_puts_drop(ctx, names, hidden_files_key, tree);
                hidden = pdf_dict_put_array(ctx, tree, PDF_NAME(Names), 2);
            }
            pdf_obj *const to = isHidden(ctx, file) ? hidden : list;
            pdf_array_push_drop(ctx, to, pdf_new_text_string(ctx, name));
            pdf_array_push(ctx, to, file);
        }
}

// The place of the file that users know by this name, which is not always the one it is listed by; -1: none.
int findFile(fz_context *ctx, pdf_obj *files, const char *name)
{
    for (int i = 0; i < pdf_dict_len(ctx, files); ++i) {
        pdf_embedded_file_params about = {};
        pdf_obj *file = pdf_dict_get_val(ctx, files, i);
        // `about` stays zeroed for a specification that embeds nothing, so such a file has no name
        // here and is never found.
        if (pdf_is_embedded_file(ctx, file))
            pdf_get_embedded_file_params(ctx, file, &about);
        if (about.filename && !strcmp(about.filename, name))
            return i;
    }
    return -1;
}

// As the document says; else as much as it takes there.
int sizeOf(fz_context *ctx, pdf_obj *file, const pdf_embedded_file_params &about)
{
    pdf_obj *stream = pdf_dict_getl(ctx, file, PDF_NAME(EF), PDF_NAME(F), nullptr);
    // The fallback is the length of the stream as stored, which for a compressed file is usually
    // less than its real size. A negative or missing length gives 0.
    return std::max(0, about.size > 0 ? about.size : pdf_dict_get_int(ctx, stream, PDF_NAME(Length)));
}

int64_t dateOf(const std::string &text)
{
    // A text for which the parser gives 0 means now, so the moment 0 itself cannot be told from a
    // missing date.
    const int64_t seconds = ofd_parse_time(text.c_str());
    return seconds ? seconds : int64_t(time(nullptr));
}

} // namespace

bool kw_pdf_is_pin(fz_context *ctx, pdf_obj *annot)
{
    return pdf_name_eq(ctx, pdf_dict_get(ctx, annot, PDF_NAME(Subtype)), PDF_NAME(FileAttachment))
        && pdf_is_embedded_file(ctx, pdf_dict_get(ctx, annot, PDF_NAME(FS)));
}

int kw_pdf_count_attachments(fz_context *ctx, pdf_document *pdf)
{
    return withListed(ctx, pdf, [=](pdf_obj *files) {
        addPins(ctx, pdf, files);
        return pdf_array_len(ctx, files);
    });
}

kwpw_attachment *kw_pdf_new_attachment(fz_context *ctx, pdf_obj *file)
{
    kwpw_attachment *attachment = nullptr;
    if (pdf_is_embedded_file(ctx, file)) {
        pdf_embedded_file_params about = {};
        pdf_get_embedded_file_params(ctx, file, &about);
        attachment = ofd_new_attachment(ctx, about.filename ? about.filename : "", nullptr);
        attachment->file = pdf_keep_obj(ctx, file);
        // In units of 1024 bytes, rounded down: 1536 bytes give 1, and 1000 give 0.
        attachment->size = sizeOf(ctx, file, about) / 1024;
        attachment->created = about.created > 0 ? ofd_format_time(about.created) : "";
        attachment->modified = about.modified > 0 ? ofd_format_time(about.modified) : "";
    } else { // only named: it lies elsewhere
        pdf_obj *name = pdf_dict_get(ctx, file, PDF_NAME(UF));
        // A specification may be a plain string instead of a dictionary; then it is itself the
        // name. In a dictionary, UF goes before F.
        name = name ? name : pdf_is_dict(ctx, file) ? pdf_dict_get(ctx, file, PDF_NAME(F)) : file;
        attachment = ofd_new_attachment(ctx, pdf_to_text_string(ctx, name), nullptr);
    }
    // A specification written directly in its owner has no number and gets 0, which
    // kw_pdf_find_attachment turns down.
    attachment->id = pdf_to_num(ctx, file);
    attachment->usage = "none";
    attachment->visible = !isHidden(ctx, file);
    return attachment;
}

kwpw_attachment *kw_pdf_get_attachment(fz_context *ctx, pdf_document *pdf, int position, bool pins)
{
    return withListed(ctx, pdf, [=](pdf_obj *files) {
        // The pages are looked through only when the position lies behind the listed files. A
        // position past the end finds no object and gives null, like a negative one.
        if (pins && position >= pdf_array_len(ctx, files))
            addPins(ctx, pdf, files);
        pdf_obj *const file = position < 0 ? nullptr : pdf_array_get(ctx, files, position);
        return file ? kw_pdf_new_attachment(ctx, file) : nullptr;
    });
}

kwpw_attachment *kw_pdf_find_attachment(fz_context *ctx, pdf_document *pdf, int id)
{
    if (id < 1 || id >= pdf_xref_len(ctx, pdf))
        return nullptr;
    return kw_with(ctx, pdf_new_indirect(ctx, pdf, id, 0), pdf_drop_obj, [=](pdf_obj *named) {
        // The number may be that of the pin or of the specification. The attachment gets that of
        // the specification either way, so its id can differ from the one asked for.
        pdf_obj *const file = kw_pdf_is_pin(ctx, named) ? pdf_dict_get(ctx, named, PDF_NAME(FS)) : named;
        return pdf_is_embedded_file(ctx, file) ? kw_pdf_new_attachment(ctx, file) : nullptr;
    });
}

bool kw_pdf_lists_file(fz_context *ctx, pdf_document *pdf, pdf_obj *file)
{
    return withListed(ctx, pdf, [=](pdf_obj *files) {
        bool listed = false;
        for (int i = 0; i < pdf_array_len(ctx, files); ++i)
            listed |= pdf_resolve_indirect(ctx, pdf_array_get(ctx, files, i))
                == pdf_resolve_indirect(ctx, file);
        return listed;
    });
}

// When a file of that name is there, `conflict` decides: ATTACHMENT_RENAME numbers the new one,
// ATTACHMENT_KEEP_OLD leaves the document and attachment->file as they are without an error, and
// anything else replaces the old one.
void kw_pdf_add_attachment(fz_context *ctx, pdf_document *pdf, kwpw_attachment *attachment, int conflict)
{
    pdf_obj *files = loadFiles(ctx, pdf), *file = nullptr;
    fz_var(file);
    if (attachment->name.empty()) // PDF lists files by their names
        attachment->name = "附件";
    fz_try(ctx)
    {
        char name[512];
        snprintf(name, sizeof name, "%s", ofd_attachment_file_name(attachment).c_str());
        const int known = findFile(ctx, files, name);
        if (known >= 0 && conflict == ATTACHMENT_RENAME) {
            char first[sizeof name / 2]; // the number has to fit behind it
            snprintf(first, sizeof first, "%s", attachment->name.c_str());
            // Each try starts from `first`, so when "report_1" is taken too, the next is
            // "report_2" and not "report_1_2". The attachment keeps the name that was found.
            for (int number = 1; findFile(ctx, files, name) >= 0; ++number) {
                attachment->name = first + ("_" + std::to_string(number));
                snprintf(name, sizeof name, "%s", ofd_attachment_file_name(attachment).c_str());
            }
        }
        if (known < 0 || conflict != ATTACHMENT_KEEP_OLD) {
            const int64_t created = dateOf(attachment->created), modified = dateOf(attachment->modified);
            file = pdf_add_embedded_file(ctx, pdf, name, nullptr, attachment->content, created, modified, 1);
            if (!attachment->visible)
                pdf_dict_puts(ctx, file, hidden_file_key, PDF_TRUE);
            if (known >= 0 && conflict != ATTACHMENT_RENAME) {
                // This comes before putFile, which could otherwise find the name taken and number
                // the new file. `known` is still its place, as nothing has changed `files` since.
                pdf_dict_del(ctx, files, pdf_dict_get_key(ctx, files, known));
                kw_pdf_delete_for_good(ctx, pdf);
            }
            putFile(ctx, files, name, file);
            storeFiles(ctx, pdf, files);
            pdf_drop_obj(ctx, attachment->file);
            attachment->file = pdf_keep_obj(ctx, file);
        }
    }
    fz_always(ctx)
    {
        pdf_drop_obj(ctx, file);
        pdf_drop_obj(ctx, files);
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

// The page to which the file at that place is pinned, or 0.
static int pageOfPin(fz_context *ctx, pdf_document *pdf, int position)
{
    return withListed(ctx, pdf, [=](pdf_obj *files) {
        int found = 0;
        // The list has to be built as in kw_pdf_get_attachment, or the position would mean another
        // file.
        addPins(ctx, pdf, files);
        const pdf_obj *const wanted = pdf_resolve_indirect(ctx, pdf_array_get(ctx, files, position));
        eachPin(ctx, pdf, [=, &found](pdf_obj *file, int page) {
            // The first page stays: a file pinned to pages 3 and 7 gives 3.
            found = !found && pdf_resolve_indirect(ctx, file) == wanted ? page : found;
        });
        return found;
    });
}

int kw_pdf_remove_attachment(fz_context *ctx, pdf_document *pdf, int position)
{
    return kw_with(ctx, loadFiles(ctx, pdf), pdf_drop_obj, [=](pdf_obj *files) {
        pdf_obj *key = position < 0 ? nullptr : pdf_dict_get_key(ctx, files, position);
        // A position among the listed files has a key. One behind them has none and may be a pin,
        // whose page goes into the error. What is neither listed nor pinned, or is negative, gives
        // OFD_ERROR_GENERIC as the result without raising.
        if (const int page = key || position < 0 ? 0 : pageOfPin(ctx, pdf, position))
            ofd_throw(ctx, OFD_ERROR_GENERIC, "附件附在第 %d 页上，请在“批注”中删除", page);
        if (!key)
            return int(OFD_ERROR_GENERIC);
        pdf_dict_del(ctx, files, key);
        storeFiles(ctx, pdf, files);
        kw_pdf_delete_for_good(ctx, pdf);
        return 0;
    });
}

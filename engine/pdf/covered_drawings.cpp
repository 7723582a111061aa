/*
 * Rewrites what copied drawings say beside what they show: strings of marked content, remarks, and
 * the names of fonts, inks and resources. A walk over the copied pages renames the entries of
 * dictionaries and lists the streams that hold drawing operators; the listed streams are then
 * edited. Both steps take new names from one table, so that a name in a stream still finds its
 * resource. Streams are known by object number, so one that pages share is edited once. While all
 * this runs, text that drawings state of their signs is left out of what pages are taken to show.
 */
#include "engine/pdf/covered_drawings.h"

#include "engine/fitz/errors.h"
#include "engine/mupdf/actual_text.h"
#include "engine/pdf/drawing_words.h"
#include "engine/pdf/entries.h"
#include "engine/pdf/save.h"

#include <algorithm>
#include <map>
#include <set>
#include <string>

namespace {

// The object is borrowed, not kept: it has to live in the document until the edits are done.
struct Drawing {
    pdf_obj *object;
    int page; // where it was found, from 1 in the source
};

// The bytes from `from` up to, but not including, `to` give way to `text`.
struct Edit { // of a drawing's bytes
    size_t from, to;
    std::string text;
};

struct Word {
    size_t from, to;
    bool isName;
};

struct Work {
    const kw_covered_text &covered;
    std::vector<Drawing> drawings;
    std::set<int> known;                      // their numbers
    std::map<std::string, std::string> names; // that tell something, with their new ones; else the same
    kw_pdf_part_walk walk;
};

// What a drawing states of its signs proves nothing of what they show.
template <class Steps> void byTheirSigns(fz_context *ctx, const kw_covered_text &covered, const Steps &steps)
{
    using Known = std::pair<decltype(covered.read), decltype(covered.shown)>;
    // What was remembered of the pages so far may include stated text, so the work starts with
    // empty stores. The same swap puts the old ones back at the end, together with the former
    // setting.
    kw_with_new<Known>(ctx, [&](Known *others) {
        const auto swap = [&](bool leaveOut) {
            std::swap(others->first, covered.read);
            std::swap(others->second, covered.shown);
            return kw_leave_out_actual_text(leaveOut);
        };
        bool before = swap(true);
        kw_with(
            ctx, &before, [&](fz_context *, const bool *was) { swap(*was); }, [&](bool *) { steps(); });
    });
}

// ---- names ----

const std::string &newNameOf(fz_context *ctx, Work *work, const char *name)
{
    // A name goes in as its own replacement first, so it is judged once. The size of the table,
    // which counts the new entry, makes the replacement unique: the third name becomes "Name3x".
    // The reference stays good while others are added, as a std::map does not move its entries.
    const auto [place, isNew] = work->names.try_emplace(name, name);
    // MuPDF answers a name that it has built in with a small constant below PDF_LIMIT instead of a
    // new object. Such names keep their spelling, since the format gives them a meaning.
    const auto isOfTheFormat = [=] {
        return kw_with(ctx, pdf_new_name(ctx, name), pdf_drop_obj,
            [](const pdf_obj *known) { return known < PDF_LIMIT; });
    };
    if (isNew && kw_tells_covered(ctx, work->covered, kw_for_programs, name) && !isOfTheFormat())
        place->second = "Name" + std::to_string(work->names.size()) + "x";
    return place->second;
}

// Keys of the dictionary, as drawings ask for them.
void renameKeys(fz_context *ctx, Work *work, pdf_obj *list)
{
    for (int i = pdf_dict_len(ctx, list) - 1; i >= 0; --i) {
        const char *const name = pdf_to_name(ctx, pdf_dict_get_key(ctx, list, i));
        const std::string &other = newNameOf(ctx, work, name);
        if (other == name)
            continue;
        // Deleting the key drops the dictionary's hold on the value, so it is kept until it stands
        // under the new key.
        kw_with(ctx, pdf_keep_obj(ctx, pdf_dict_get_val(ctx, list, i)), pdf_drop_obj, [&](pdf_obj *value) {
            pdf_dict_dels(ctx, list, name);
            pdf_dict_puts(ctx, list, other.c_str(), value);
        });
    }
}

// That of a font goes by itself: others find a font that a file lacks by its name.
void renameFont(fz_context *ctx, Work *work, pdf_obj *font)
{
    const size_t tag = 7; // "ABCDEF+"
    // A composite font has its descriptor in its descendant, a simple one has it itself.
    pdf_obj *const inner = pdf_array_get(ctx, pdf_dict_get(ctx, font, PDF_NAME(DescendantFonts)), 0),
                   *const about = pdf_dict_get(ctx, inner ? inner : font, PDF_NAME(FontDescriptor));
    if (!pdf_dict_get(ctx, about, PDF_NAME(FontFile)) && !pdf_dict_get(ctx, about, PDF_NAME(FontFile2))
        && !pdf_dict_get(ctx, about, PDF_NAME(FontFile3)))
        return;
    // The font, its descendant and the descriptor repeat one name; through the table they all get
    // the same new one. A holder without the key gives an empty name and is passed over.
    for (pdf_obj *holder : { font, inner, about })
        for (pdf_obj *key : { PDF_NAME(BaseFont), PDF_NAME(FontName) }) {
            const char *const name = pdf_dict_get_name(ctx, holder, key);
            // The tag of a subset stays, and the rest is looked up without it: if "Secret" becomes
            // "Name4x", "ABCDEF+Secret" becomes "ABCDEF+Name4x".
            const size_t own = strlen(name) > tag && name[tag - 1] == '+' ? tag : 0;
            const std::string &other = newNameOf(ctx, work, name + own);
            if (*name && other != name + own)
                kw_with_new<std::string>(ctx, [&](std::string *whole) {
                    whole->assign(name, own).append(other);
                    pdf_dict_put_drop(ctx, holder, key, pdf_new_name(ctx, whole->c_str()));
                });
        }
}

// Those of special colours; the others mean something.
void renameInks(fz_context *ctx, Work *work, pdf_obj *colour, int depth = 0)
{
    static const std::set<std::string, std::less<>> process = { "All", "None", "Cyan", "Magenta", "Yellow", "Black" };
    // Colour spaces hold others, and a reference can lead back to one that is already open; the
    // depth ends that.
    const int deepest = 8;
    pdf_obj *const kind = pdf_array_get(ctx, colour, 0);
    const bool many = pdf_name_eq(ctx, kind, PDF_NAME(DeviceN));
    const auto rename = [&](pdf_obj *list, int i) {
        const char *const name = pdf_to_name(ctx, pdf_array_get(ctx, list, i));
        if (!process.count(name) && newNameOf(ctx, work, name) != name)
            pdf_array_put_drop(ctx, list, i, pdf_new_name(ctx, newNameOf(ctx, work, name).c_str()));
    };
    // A Separation has its one name at index 1, a DeviceN an array of names there.
    if (pdf_name_eq(ctx, kind, PDF_NAME(Separation)))
        rename(colour, 1);
    for (int i = 0; many && i < pdf_array_len(ctx, pdf_array_get(ctx, colour, 1)); ++i)
        rename(pdf_array_get(ctx, colour, 1), i);
    // Colorants has the names of inks as keys and their own colour spaces as values, so both need
    // the names that the list above got.
    if (pdf_obj *const own = many ? pdf_dict_gets(ctx, pdf_array_get(ctx, colour, 4), "Colorants")
                                  : nullptr) {
        for (int i = 0; i < pdf_dict_len(ctx, own) && depth < deepest; ++i)
            renameInks(ctx, work, pdf_dict_get_val(ctx, own, i), depth + 1);
        renameKeys(ctx, work, own);
    }
    for (int i = 1; i < pdf_array_len(ctx, colour) && !many && depth < deepest; ++i) // such as a palette's
        if (pdf_is_array(ctx, pdf_array_get(ctx, colour, i)))
            renameInks(ctx, work, pdf_array_get(ctx, colour, i), depth + 1);
}

// ---- what stands in a drawing ----

bool isStatement(const char *operation)
{
    // These are the operators of marked content. Strings before others, such as those that Tj
    // shows, are left alone.
    return !strcmp(operation, "BDC") || !strcmp(operation, "DP") || !strcmp(operation, "BMC")
        || !strcmp(operation, "MP");
}

bool tells(fz_context *ctx, const Work *work, int page, const std::string &bytes)
{
    // As a PDF string the bytes may be UTF-16 or PDFDocEncoding; MuPDF turns either into the UTF-8
    // that is compared.
    return kw_with(ctx, pdf_new_string(ctx, bytes.data(), bytes.size()), pdf_drop_obj, [=](pdf_obj *text) {
        return kw_tells_covered(ctx, work->covered, { page, page }, pdf_to_text_string(ctx, text));
    });
}

// Only collects the edits and leaves the bytes as they are. Operands stand before their operator,
// so a string waits in `latest` until the next keyword tells whether it belongs to marked content.
void findEdits(fz_context *ctx, Work *work, int page, fz_buffer *bytes, std::vector<Edit> *edits)
{
    struct Latest {
        // The bytes before this are dealt with.
        size_t end = 0;
        std::vector<std::pair<Edit, std::string>> texts; // since the last operator, with what they say
        Word before = {};
    };
    kw_with_new<Latest>(ctx, [&](Latest *latest) {
        // Between two words stand blanks and remarks alone, so a % there begins a remark; one
        // within a string lies inside a word and is not looked at. The line break keeps the words
        // on both sides apart.
        const auto passOver = [&](size_t to) { // remarks
            if (std::find(bytes->data + latest->end, bytes->data + to, '%') != bytes->data + to)
                edits->push_back({ latest->end, to, "\n" });
        };
        kw_pdf_each_word(ctx, bytes, [&](pdf_token kind, const pdf_lexbuf &word, size_t from, size_t to) {
            passOver(from);
            if (kind == PDF_TOK_NAME) {
                const std::string &other = newNameOf(ctx, work, word.scratch);
                if (other != word.scratch)
                    edits->push_back({ from, to, "/" + other });
            } else if (kind == PDF_TOK_STRING) {
                latest->texts.push_back({ { from, to, "()" }, std::string(word.scratch, word.len) });
                // A name right before the string is taken as its key, and both go: `/Span
                // <</ActualText (abc)>> BDC` becomes `/Span << >> BDC`. A string without one
                // becomes an empty string, so that the operator keeps its count of operands.
                if (latest->before.isName) // it is one entry less
                    latest->texts.back().first = { latest->before.from, to, " " };
            } else if (kind == PDF_TOK_KEYWORD) {
                if (isStatement(word.scratch))
                    for (const auto &[edit, text] : latest->texts)
                        if (tells(ctx, work, page, text))
                            edits->push_back(edit);
                latest->texts.clear();
            }
            latest->before = { from, to, kind == PDF_TOK_NAME };
            // After ID come the raw bytes of a picture. They are no words, and a % among them is
            // no remark, so reading takes up again behind them.
            latest->end = kind == PDF_TOK_KEYWORD && !strcmp(word.scratch, "ID")
                ? kw_pdf_end_of_picture(bytes, to)
                : to;
            return true;
        });
        // A remark may follow the last word.
        passOver(bytes->len);
    });
}

fz_buffer *newEdited(fz_context *ctx, const fz_buffer *bytes, std::vector<Edit> *edits)
{
    // Of two edits that begin at one byte the longer comes first. If a key is renamed (10 to 21)
    // and also goes with its string (10 to 30), the second wins and the rename is passed over.
    std::sort(edits->begin(), edits->end(), [](const Edit &one, const Edit &other) {
        return one.from != other.from ? one.from < other.from : one.to > other.to;
    });
    fz_buffer *const out = fz_new_buffer(ctx, bytes->len + 16);
    size_t done = 0;
    fz_try(ctx)
    {
        for (const Edit &edit : *edits) {
            if (edit.from < done)
                continue; // the name of an entry that has gone
            fz_append_data(ctx, out, bytes->data + done, edit.from - done);
            fz_append_data(ctx, out, edit.text.data(), edit.text.size());
            done = edit.to;
        }
        fz_append_data(ctx, out, bytes->data + done, bytes->len - done);
    }
    fz_catch(ctx)
    {
        fz_drop_buffer(ctx, out);
        fz_rethrow(ctx);
    }
    return out;
}

void forgetIn(fz_context *ctx, pdf_document *pdf, Work *work, const Drawing &drawing)
{
    kw_with(ctx, pdf_load_stream(ctx, drawing.object), fz_drop_buffer, [&](fz_buffer *bytes) {
        // MuPDF raises by longjmp, which runs no destructors, so the list is held by kw_with_new
        // instead of standing here as a local.
        kw_with_new<std::vector<Edit>>(ctx, [&](std::vector<Edit> *edits) {
            findEdits(ctx, work, drawing.page, bytes, edits);
            if (!edits->empty())
                kw_with(ctx, newEdited(ctx, bytes, edits), fz_drop_buffer,
                    [=](const fz_buffer *edited) { kw_pdf_put_packed(ctx, pdf, drawing.object, edited); });
        });
    });
}

// ---- all of them ----

void addDrawing(fz_context *ctx, Work *work, pdf_obj *object, int page)
{
    // The contents of a page are one stream or an array of them; a stream has array length 0 and
    // goes straight to the test below. A shared stream keeps the page where it was met first.
    for (int i = 0; i < pdf_array_len(ctx, object); ++i)
        addDrawing(ctx, work, pdf_array_get(ctx, object, i), page);
    if (pdf_is_stream(ctx, object) && work->known.insert(pdf_to_num(ctx, object)).second)
        work->drawings.push_back({ object, page });
}

void lookAt(fz_context *ctx, Work *work, const kw_pdf_part &part, int page)
{
    // The stream of an image holds picture data instead of operators, so it is not listed. Fonts,
    // colours and resources are renamed at once, in the copied objects.
    if (part.kind == KIND_PAGE)
        addDrawing(ctx, work, pdf_dict_get(ctx, part.object, PDF_NAME(Contents)), page);
    else if (part.kind == KIND_LETTER
        || (part.kind == KIND_DRAWING
            && !pdf_name_eq(ctx, pdf_dict_get(ctx, part.object, PDF_NAME(Subtype)), PDF_NAME(Image))))
        addDrawing(ctx, work, part.object, page);
    else if (part.kind == KIND_FONT)
        renameFont(ctx, work, part.object);
    else if (part.kind == KIND_COLOUR)
        renameInks(ctx, work, part.object);
    else if (part.kind == KIND_RESOURCES)
        for (int i = 0; i < pdf_dict_len(ctx, part.object); ++i)
            renameKeys(ctx, work, pdf_dict_get_val(ctx, part.object, i));
}

} // namespace

void kw_pdf_forget_in_drawings(fz_context *ctx, pdf_document *pdf, int first, const std::vector<int> &pages,
    const kw_covered_text &covered)
{
    byTheirSigns(ctx, covered, [&] {
        Work *const made = new Work{ covered, {}, {}, {}, {} };
        kw_with(
            ctx, made, [](fz_context *, Work *work) { delete work; },
            [&](Work *work) {
                // Page pages[i] of the source is page first + i here: with `first` 5, pages 2 and
                // 8 stand at 5 and 6.
                for (size_t i = 0; i < pages.size(); ++i) {
                    const bool isAnew = covered.masked.count(pages[i]); // only its fonts have old names
                    work->walk.open.assign(1, { pdf_lookup_page_obj(ctx, pdf, first + int(i)), KIND_PAGE });
                    kw_pdf_find_part(ctx, &work->walk, [&](const kw_pdf_part &part) {
                        if (!isAnew || part.kind == KIND_FONT)
                            lookAt(ctx, work, part, pages[i]);
                        return false;
                    });
                }
                for (const Drawing &drawing : work->drawings)
                    forgetIn(ctx, pdf, work, drawing);
            });
    });
}

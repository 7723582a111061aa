/*
 * Runs a page's content through a MuPDF processor that draws nothing and collects the codes that
 * strings decode to, filed by the number of the font's object. The page's own content goes first,
 * then the forms, patterns and annotations it leads to; forms and the little drawings of letters
 * are read by recursion. One reader serves them all, so each drawing puts its own resources, font
 * and list of strings in place and restores the outer ones afterwards. Results gather in a record
 * that outlasts the call, where drawings already read are skipped.
 */
#include "engine/pdf/shown_codes.h"

#include "engine/fitz/errors.h"
#include "engine/mupdf/form_resources.h"

namespace {

// An entry of the stack of graphics states; the last one is the font in use. The number is 0 when
// no font is set or the font is not an object of its own.
struct Font {
    pdf_font_desc *loaded; // null: none
    int number;
    bool inherited; // from the drawing that this one stands in
};

// MuPDF allocates and frees this as plain memory, so no constructor or destructor runs: the
// vectors stand behind pointers. The processor must stay the first member, or the cast in reader()
// fails.
struct Reader {
    pdf_processor super;
    kw_pdf_shown_codes *shown;
    pdf_document *pdf;
    pdf_obj *resources; // of the drawing itself
    pdf_obj *state;     // that is being set
    std::vector<Font> *fonts;
    std::vector<pdf_font_desc *> *loaded;
    std::vector<kw_pdf_shown_strings> *strings; // of the drawing
    int depth;
    // Set once the drawing being read relies on something its own resources do not list.
    bool borrows;
};

Reader &reader(pdf_processor *processor) { return *reinterpret_cast<Reader *>(processor); }

// Finds it in what the drawing lists, or beyond.
pdf_obj *findResource(fz_context *ctx, Reader &own, pdf_obj *kind, const char *name)
{
    pdf_obj *const found = kw_find_resource(ctx, kind, name);
    pdf_obj *const key = pdf_new_name(ctx, name);
    // A drawing without resources lists nothing, so all that is found for it counts as borrowed.
    own.borrows |= found && !pdf_dict_get(ctx, pdf_dict_get(ctx, own.resources, kind), key);
    pdf_drop_obj(ctx, key);
    return found;
}

void noteStrings(kw_pdf_shown_codes *shown, int number, const std::vector<kw_pdf_shown_strings> &strings)
{
    const auto [known, isNew] = shown->drawings.try_emplace(number, strings);
    if (isNew || known->second == strings)
        return;
    // The same drawing came out differently, say as font 5 with 2 strings of 9 bytes, then as font
    // 6 with the same. Both 5 and 6 are noted.
    for (const kw_pdf_shown_strings &row : known->second)
        shown->mixed.insert(row.font);
    for (const kw_pdf_shown_strings &row : strings)
        shown->mixed.insert(row.font);
}

void readDrawing(fz_context *ctx, Reader &own, pdf_obj *drawing, pdf_obj *resources, pdf_obj *outer)
{
    const int deepest = 20, number = pdf_to_num(ctx, drawing);
    // A drawing is marked as read only after its content, so one that shows itself is stopped by
    // the depth alone. Drawings without a number are read each time.
    if (own.depth >= deepest || own.shown->read.count(number))
        return;
    pdf_obj *const before = own.resources;
    const size_t saved = own.fonts->size();
    const bool borrowed = own.borrows;
    std::vector<kw_pdf_shown_strings> *const outerStrings = own.strings;
    own.strings = new std::vector<kw_pdf_shown_strings>;
    // It starts with the font in use outside. Only the copy is flagged, so text shown before
    // another font is set makes the drawing a borrower.
    own.fonts->push_back(own.fonts->back());
    own.fonts->back().inherited = true;
    own.resources = resources;
    own.borrows = false;
    ++own.depth;
    fz_try(ctx)
    {
        pdf_process_contents(ctx, &own.super, own.pdf, resources ? resources : outer, drawing, nullptr);
        noteStrings(own.shown, number, *own.strings);
    }
    fz_always(ctx)
    {
        delete own.strings;
        own.strings = outerStrings;
        --own.depth;
        // Removes also what a q without its Q, or an error halfway, has left on the stack.
        own.fonts->resize(saved);
        own.resources = before;
    }
    fz_catch(ctx) fz_rethrow(ctx);
    // Not reached after an error, so a drawing that failed does not count as read.
    if (number)
        own.borrows ? own.shown->borrowers.insert(number).second : own.shown->read.insert(number).second;
    // A borrower makes the drawing around it one, too: if the outer one were skipped next time,
    // the inner one would be as well.
    own.borrows |= borrowed;
}

// Letters that are little drawings may show others.
void readLetters(fz_context *ctx, Reader &own, pdf_obj *font)
{
    pdf_obj *const resources = pdf_dict_get(ctx, font, PDF_NAME(Resources)),
                   *const letters = pdf_dict_get(ctx, font, PDF_NAME(CharProcs));
    // Letters without resources of their own use those around them, so they must be read. Fonts
    // that have no CharProcs pass through the loop below without a step.
    if (resources && !pdf_dict_get(ctx, resources, PDF_NAME(Font))
        && !pdf_dict_get(ctx, resources, PDF_NAME(XObject)))
        return;
    for (int i = 0; i < pdf_dict_len(ctx, letters); ++i)
        if (pdf_is_stream(ctx, pdf_dict_get_val(ctx, letters, i)))
            readDrawing(ctx, own, pdf_dict_get_val(ctx, letters, i), resources, own.resources);
}

// Serves the Tf operator and also a graphics state that sets a font. The latter holds an array of
// font and size, hence the element 0.
void setFont(fz_context *ctx, pdf_processor *processor, const char *name, pdf_font_desc *loaded, float)
{
    Reader &own = reader(processor);
    pdf_obj *const font = own.state ? pdf_array_get(ctx, pdf_dict_get(ctx, own.state, PDF_NAME(Font)), 0)
                                    : findResource(ctx, own, PDF_NAME(Font), name);
    const int number = pdf_to_num(ctx, font);
    own.fonts->back() = { pdf_is_dict(ctx, font) ? loaded : nullptr, number, false };
    if (!pdf_is_dict(ctx, font))
        return;
    // Codes are filed by number, so this font's cannot be kept. With a descriptor that leaves the
    // result unsure.
    if (!number) {
        own.shown->unsure |= pdf_dict_get(ctx, font, PDF_NAME(FontDescriptor)) != nullptr;
        return;
    }
    // The stack holds bare pointers. This reference keeps the font alive until the whole page is
    // done.
    own.loaded->push_back(pdf_keep_font(ctx, loaded));
    own.shown->fonts.try_emplace(number);
    // Marked before its letters are read, so that a font whose letters use it again is not entered
    // twice.
    if (own.shown->read.insert(number).second)
        readLetters(ctx, own, font);
}

void showText(fz_context *, pdf_processor *processor, char *text, size_t length)
{
    Reader &own = reader(processor);
    const Font &font = own.fonts->back();
    if (length > 0) {
        // Strings in a row in one font share an entry: 2 and 3 bytes in font 5 give count 2,
        // length 5. A change to font 6 and back makes three entries.
        if (own.strings->empty() || own.strings->back().font != font.number)
            own.strings->push_back({ font.number, 0, 0 });
        ++own.strings->back().count;
        own.strings->back().length += length;
    }
    if (!font.loaded || !font.number)
        return;
    own.borrows |= font.inherited;
    std::set<unsigned> &codes = own.shown->fonts[font.number];
    unsigned char *at = reinterpret_cast<unsigned char *>(text), *const end = at + length;
    while (at < end) {
        unsigned code = 0;
        // Answers how many bytes the code took. With a two-byte encoding, 00 41 00 42 gives the
        // codes 0x41 and 0x42.
        at += pdf_decode_cmap(font.loaded->encoding, at, end, &code);
        codes.insert(code);
    }
}

// The numbers between the strings only move the pen. Each string counts by itself: two letters, a
// shift and one letter are 2 strings of 3 bytes.
void showTexts(fz_context *ctx, pdf_processor *processor, pdf_obj *texts)
{
    for (int i = 0; i < pdf_array_len(ctx, texts); ++i) {
        pdf_obj *const text = pdf_array_get(ctx, texts, i);
        if (pdf_is_string(ctx, text))
            showText(
                ctx, processor, const_cast<char *>(pdf_to_str_buf(ctx, text)), pdf_to_str_len(ctx, text));
    }
}

// Only sets the operators. The caller must fill in the pointers before anything is processed.
Reader *newReader(fz_context *ctx)
{
    Reader *const own = static_cast<Reader *>(pdf_new_processor(ctx, sizeof(Reader)));
    pdf_processor &super = own->super; // without a usage: all layers are read
    super.op_q = [](fz_context *, pdf_processor *processor) {
        std::vector<Font> *const fonts = reader(processor).fonts;
        fonts->push_back(Font(fonts->back()));
    };
    super.op_Q = [](fz_context *, pdf_processor *processor) { reader(processor).fonts->pop_back(); };
    // MuPDF calls op_Tf between these two when the state has a font; setFont then looks there, not
    // among the resources.
    super.op_gs_begin = [](fz_context *, pdf_processor *processor, const char *, pdf_obj *state) {
        reader(processor).state = state;
    };
    super.op_gs_end = [](fz_context *, pdf_processor *processor) { reader(processor).state = nullptr; };
    super.op_Tf = setFont;
    super.op_Tj = super.op_squote = showText;
    super.op_Tw = [](fz_context *, pdf_processor *processor, float room) {
        reader(processor).shown->spaces |= room != 0;
    };
    super.op_dquote = [](fz_context *ctx, pdf_processor *processor, float room, float, char *text,
                          size_t length) {
        reader(processor).shown->spaces |= room != 0;
        showText(ctx, processor, text, length);
    };
    super.op_TJ = showTexts;
    super.op_Do_form = [](fz_context *ctx, pdf_processor *processor, const char *name, pdf_obj *form,
                           pdf_obj *resources) {
        // Called for its mark alone: a form that the drawing does not list itself makes it a
        // borrower.
        findResource(ctx, reader(processor), PDF_NAME(XObject), name);
        readDrawing(ctx, reader(processor), form, pdf_xobject_resources(ctx, form), resources);
    };
    return own;
}

// What the page leads to, such as looks that a field has in other states.
void readParts(fz_context *ctx, Reader &own, pdf_obj *page)
{
    kw_pdf_part_walk *const walk = &own.shown->walk;
    walk->open.assign(1, { page, KIND_PAGE });
    kw_pdf_find_part(ctx, walk, [&](const kw_pdf_part &part) {
        // A font that no text uses gets an empty set, which tells it from one that was not met.
        if (part.kind == KIND_FONT && pdf_to_num(ctx, part.object))
            own.shown->fonts.try_emplace(pdf_to_num(ctx, part.object));
        // Of the patterns only tiling ones, type 1, have content that could show text.
        if (part.kind == KIND_DRAWING && pdf_is_stream(ctx, part.object)
            && (pdf_name_eq(ctx, pdf_dict_get(ctx, part.object, PDF_NAME(Subtype)), PDF_NAME(Form))
                || pdf_dict_get_int(ctx, part.object, PDF_NAME(PatternType)) == 1))
            readDrawing(ctx, own, part.object, kw_pdf_own_resources(ctx, part), part.resources);
        return false;
    });
}

} // namespace

void kw_pdf_add_shown_codes(fz_context *ctx, pdf_document *pdf, pdf_obj *page, kw_pdf_shown_codes *shown)
{
    Reader *const own = newReader(ctx);
    own->shown = shown;
    own->pdf = pdf;
    own->resources = pdf_dict_get_inheritable(ctx, page, PDF_NAME(Resources));
    // One empty entry at the bottom, so that there is a last font before the first Tf.
    own->fonts = new std::vector<Font>(1);
    own->loaded = new std::vector<pdf_font_desc *>;
    own->strings = new std::vector<kw_pdf_shown_strings>;
    fz_try(ctx)
    {
        pdf_process_contents(
            ctx, &own->super, pdf, own->resources, pdf_dict_get(ctx, page, PDF_NAME(Contents)), nullptr);
        noteStrings(shown, pdf_to_num(ctx, page), *own->strings);
        // The page's content may end with a font set, which its other parts must not inherit.
        own->fonts->assign(1, {});
        readParts(ctx, *own, page);
    }
    fz_always(ctx)
    {
        for (pdf_font_desc *font : *own->loaded)
            pdf_drop_font(ctx, font);
        delete own->loaded;
        delete own->strings;
        delete own->fonts;
        pdf_drop_processor(ctx, &own->super);
    }
    fz_catch(ctx)
    {
        // Lack of memory goes to the caller. After other errors the codes found so far stay,
        // marked as incomplete.
        if (fz_caught(ctx) == FZ_ERROR_MEMORY)
            fz_rethrow(ctx);
        fz_warn(ctx, "nobody knows what letters a page shows: %s", fz_caught_message(ctx));
        shown->unsure = true;
    }
}

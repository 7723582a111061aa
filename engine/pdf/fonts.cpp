/*
 * Lists the fonts of a PDF, and reads from a font dictionary how its letters look. Collecting goes
 * page by page through resource dictionaries, down into their XObjects and into annotation
 * appearances, and ends in addFont, which loads a font and lists it unless it is known. One Search
 * serves the whole document, so numbered resources that pages share are read once. The list owns
 * its entries until kw_pdf_drop_fonts. The style reader and the test for a font file look at
 * dictionaries alone and load nothing.
 */
#include "engine/pdf/fonts.h"

#include "engine/fitz/errors.h"
#include "engine/fitz/font_rules.h"
#include "engine/pdf/entries.h"

#include <algorithm>
#include <cstring>

namespace {

struct Search {
    std::vector<kwpw_font *> *fonts;
    std::vector<int> visited; // resource dictionaries: they may lead back to themselves
};

// A composite font keeps its descriptor in the descendant, so that one is asked where it exists.
// Type3 counts as having a file, since its glyphs are drawings within the PDF.
bool hasFile(fz_context *ctx, pdf_obj *font)
{
    pdf_obj *below = pdf_array_get(ctx, pdf_dict_get(ctx, font, PDF_NAME(DescendantFonts)), 0);
    pdf_obj *descriptor = pdf_dict_get(ctx, below ? below : font, PDF_NAME(FontDescriptor));
    return pdf_dict_get(ctx, descriptor, PDF_NAME(FontFile))
        || pdf_dict_get(ctx, descriptor, PDF_NAME(FontFile2))
        || pdf_dict_get(ctx, descriptor, PDF_NAME(FontFile3))
        || pdf_name_eq(ctx, pdf_dict_get(ctx, font, PDF_NAME(Subtype)), PDF_NAME(Type3));
}

void addFont(fz_context *ctx, pdf_document *pdf, pdf_obj *resources, pdf_obj *object, Search *search)
{
    pdf_font_desc *loaded = pdf_load_font(ctx, pdf, resources, object);
    // Kept before the descriptor is dropped, which may hold the last other reference.
    fz_font *font = fz_keep_font(ctx, loaded->font);
    pdf_drop_font(ctx, loaded);
    kwpw_font *made = new kwpw_font;
    made->id = int(search->fonts->size()) + 1;
    made->name = kw_font_own_name(pdf_to_name(ctx, pdf_dict_get(ctx, object, PDF_NAME(BaseFont))));
    made->embedded = hasFile(ctx, object);
    // Known means the same loaded font, or the same name where neither has a file. Embedded fonts
    // of one name stay apart, as each may hold other glyphs. A repeat is deleted before it is
    // listed, so ids have no gaps: after two fonts, a repeat made with id 3 leaves 3 to the next.
    for (const kwpw_font *known : *search->fonts)
        if (known->base == font || (!made->embedded && !known->embedded && known->name == made->name)) {
            fz_drop_font(ctx, font);
            delete made;
            return;
        }
    made->base = font;
    if (!made->embedded) {
        kw_font_request request;
        request.name = made->name.c_str();
        kw_font_match match = FONT_NONE;
        kw_lookup_font(request, &match);
        int length = 0; // MuPDF brings the standard fonts along
        made->missing = match != FONT_INSTALLED && !fz_lookup_base14_font(ctx, made->name.c_str(), &length);
    }
    search->fonts->push_back(made);
}

void searchResources(fz_context *ctx, pdf_document *pdf, pdf_obj *resources, Search *search)
{
    const int number = pdf_to_num(ctx, resources);
    auto &visited = search->visited;
    // Numbers catch what was searched before, on earlier pages too. Direct dictionaries have
    // number 0, and for them the mark stops a loop. Marking comes last, so a return here leaves no
    // new mark behind.
    if (!resources || (number && std::find(visited.begin(), visited.end(), number) != visited.end())
        || pdf_mark_obj(ctx, resources))
        return;
    if (number)
        visited.push_back(number);
    fz_try(ctx)
    {
        pdf_obj *fonts = pdf_dict_get(ctx, resources, PDF_NAME(Font));
        for (int i = 0; i < pdf_dict_len(ctx, fonts); ++i) {
            // A font that fails to load costs a warning; those after it are still read.
            fz_try(ctx) addFont(ctx, pdf, resources, pdf_dict_get_val(ctx, fonts, i), search);
            fz_catch(ctx) fz_warn(ctx, "[kw_pdf_collect_font] %s", fz_caught_message(ctx));
        }
        pdf_obj *objects = pdf_dict_get(ctx, resources, PDF_NAME(XObject));
        for (int i = 0; i < pdf_dict_len(ctx, objects); ++i)
            searchResources(
                ctx, pdf, pdf_dict_get(ctx, pdf_dict_get_val(ctx, objects, i), PDF_NAME(Resources)), search);
    }
    // Needed after an error too, or a later search would take the dictionary for one still being
    // read.
    fz_always(ctx) pdf_unmark_obj(ctx, resources);
    fz_catch(ctx) fz_rethrow(ctx);
}

void searchPage(fz_context *ctx, pdf_document *pdf, int index, Search *search)
{
    pdf_obj *page = pdf_lookup_page_obj(ctx, pdf, index);
    searchResources(ctx, pdf, pdf_dict_get_inheritable(ctx, page, PDF_NAME(Resources)), search);
    pdf_obj *annots = pdf_dict_get(ctx, page, PDF_NAME(Annots));
    for (int i = 0; i < pdf_array_len(ctx, annots); ++i) {
        pdf_obj *shown = pdf_dict_getp(ctx, pdf_array_get(ctx, annots, i), "AP/N");
        searchResources(ctx, pdf, pdf_dict_get(ctx, shown, PDF_NAME(Resources)), search);
    }
}

} // namespace

void kw_pdf_read_font_style(fz_context *ctx, pdf_obj *font, kw_pdf_font_style *style)
{
    enum { MONO = 1, ITALIC = 1 << 6, BOLD = 1 << 18 }; // of the descriptor
    pdf_obj *below = pdf_array_get(ctx, pdf_dict_get(ctx, font, PDF_NAME(DescendantFonts)), 0);
    pdf_obj *descriptor = pdf_dict_get(ctx, below ? below : font, PDF_NAME(FontDescriptor));
    const char *base = pdf_to_name(ctx, pdf_dict_get(ctx, font, PDF_NAME(BaseFont)));
    const int flags = pdf_dict_get_int(ctx, descriptor, PDF_NAME(Flags));
    const int weight = pdf_to_int(ctx, pdf_dict_gets(ctx, descriptor, "FontWeight"));

    const std::string name = kw_font_own_name(base), key = kw_font_key(name);
    bool bold = flags & BOLD, italic = flags & ITALIC, unused = false;
    kw_font_key_family(key, &bold, &italic);
    const int named = ofd_font_weight_from_name(name.c_str());
    // The descriptor's number wins, then a weight found in the name. With neither, bold gives 700
    // and the rest 400.
    style->weight = weight > 0 ? weight : named ? named : bold ? 700 : 400;
    style->italic = italic;
    style->mono = flags & MONO || key.find("courier") == 0;
    // "Arial,Bold" and "Arial-BoldMT" are Arial, "Adobe-Song" is itself.
    const size_t end = name.find_last_of(",-");
    // The tail is a style if, put behind an "x", it adds nothing to the family. A mark at the very
    // start cuts nothing off, as the family would be empty.
    const bool styled = end != std::string::npos && end > 0
        && kw_font_key_family("x" + kw_font_key(name.substr(end)), &unused, &unused) == "x";
    const std::string family = styled ? name.substr(0, end) : name;
    snprintf(style->family, sizeof style->family, "%s",
        family.size() < sizeof style->family ? family.c_str() : "宋体"); // no half characters
    for (const auto &[standard, usual] :
        { std::pair("Times", "Times New Roman"), { "Courier", "Courier New" } })
        if (family == standard)
            strcpy(style->family, usual);
}

void kw_pdf_collect_font(fz_context *ctx, pdf_document *pdf, std::vector<kwpw_font *> *fonts)
{
    Search search = { fonts, {} };
    int count = 0;
    // Set inside fz_try and read after it. If counting fails it stays 0, and no page is searched.
    fz_var(count);
    fz_try(ctx) count = pdf_count_pages(ctx, pdf);
    fz_catch(ctx) fz_warn(ctx, "[kw_pdf_collect_font] %s", fz_caught_message(ctx));
    for (int i = 0; i < count; ++i) {
        fz_try(ctx) searchPage(ctx, pdf, i, &search);
        fz_catch(ctx) fz_warn(ctx, "[kw_pdf_collect_font] %s", fz_caught_message(ctx));
    }
}

bool kw_pdf_lacks_fonts(fz_context *ctx, pdf_obj *page)
{
    return kw_with_new<kw_pdf_part_walk>(ctx, [=](kw_pdf_part_walk *walk) {
        walk->open.push_back({ page, KIND_PAGE });
        return kw_pdf_find_part(ctx, walk,
            [=](const kw_pdf_part &part) { return part.kind == KIND_FONT && !hasFile(ctx, part.object); });
    });
}

void kw_pdf_drop_fonts(fz_context *ctx, std::vector<kwpw_font *> *fonts)
{
    // Each entry holds one reference to its font, taken in addFont.
    for (kwpw_font *font : *fonts) {
        fz_drop_font(ctx, font->base);
        delete font;
    }
    fonts->clear();
}

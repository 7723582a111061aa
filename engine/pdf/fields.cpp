/*
 * Gives form fields and text boxes the looks that a page is drawn with, from their values, where
 * the document brings none or asks for new ones. First the old looks are dropped and the values
 * prepared, then MuPDF draws its own, and then those are changed where MuPDF's are not enough:
 * chosen lines of lists, shaped words, places for signatures. The order matters, as the last step
 * edits streams that the middle one writes. Changes go into the local xref of an annotation, so
 * code that asks outside of it sees the document's own entries.
 */
#include "engine/pdf/fields.h"

#include "engine/fitz/ascii.h"
#include "engine/fitz/errors.h"
#include "engine/fitz/font_rules.h"
#include "engine/mupdf/open_pages.h"
#include "engine/mupdf/pdf_writer.h"
#include "engine/mupdf/recording.h"
#include "engine/pdf/masks.h"
#include "engine/pdf/struck_seals.h"
#include "engine/pdf/text_lines.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <map>
#include <string>
#include <unordered_map>
#include <unordered_set>

namespace {

// A value that the field's own script formats cannot be drawn better than it was.
bool wantsLooks(fz_context *ctx, pdf_annot *widget, bool allFields)
{
    const int type = pdf_widget_type(ctx, widget);
    pdf_obj *field = pdf_annot_obj(ctx, widget);
    if (type == PDF_WIDGET_TYPE_CHECKBOX || type == PDF_WIDGET_TYPE_RADIOBUTTON) { // some are only named
        pdf_obj *const looks = pdf_dict_get(
            ctx, pdf_dict_getp(ctx, field, "AP/N"), pdf_dict_get(ctx, field, PDF_NAME(AS)));
        // The entry for the current state has to be there without being a drawing. A state with a
        // stream keeps its looks, and one that AP/N does not mention at all stays as it is.
        return looks && !pdf_is_stream(ctx, looks);
    }
    if (type != PDF_WIDGET_TYPE_TEXT && type != PDF_WIDGET_TYPE_COMBOBOX && type != PDF_WIDGET_TYPE_LISTBOX)
        return false;
    // Looks that are there are replaced only if the form asks for it by NeedAppearances, and then
    // not where a format script (AA/F) stands on the field or above it.
    return !pdf_dict_getp(ctx, field, "AP/N")
        || (allFields && !pdf_dict_get(ctx, pdf_dict_get_inheritable(ctx, field, PDF_NAME(AA)), PDF_NAME(F)));
}

// A secret is seen as one asterisk a character.
void hideSecret(fz_context *ctx, pdf_annot *widget)
{
    // Room for 64 asterisks and the final zero; longer secrets are shown as 64.
    char asterisks[65];
    size_t count = 0;
    for (const char *value = pdf_annot_field_value(ctx, widget); value && *value; ++value)
        if ((*value & 0xc0) != 0x80 && count + 1 < sizeof asterisks) // else the character goes on
            asterisks[count++] = '*';
    asterisks[count] = 0;
    pdf_dict_put_text_string(ctx, pdf_annot_obj(ctx, widget), PDF_NAME(V), asterisks);
}

// An option may have a name for programs beside the one that people read. Many fields may share one list.
using Labels = std::map<const pdf_obj *, std::unordered_map<std::string, std::string>>;

void showLabel(fz_context *ctx, pdf_annot *widget, Labels *lists)
{
    pdf_obj *const field = pdf_annot_obj(ctx, widget);
    // Resolved, so that fields which refer to the same list get the same pointer, which is the key
    // in `lists`.
    pdf_obj *const options = pdf_resolve_indirect_chain(
        ctx, pdf_dict_get_inheritable(ctx, field, PDF_NAME(Opt)));
    const char *const value = pdf_annot_field_value(ctx, widget);
    if (!value || !options)
        return;
    // The list is read for the first field that has it; the others find it filled. With the option
    // [(de) (Germany)] a value of "de" becomes "Germany".
    const auto [list, isNew] = lists->try_emplace(options);
    for (int i = 0; isNew && i < pdf_array_len(ctx, options); ++i) {
        pdf_obj *const option = pdf_array_get(ctx, options, i);
        // An option that is a plain string has length 0 here. It needs no label, as its name is
        // what people read.
        if (pdf_array_len(ctx, option) > 1)
            list->second.emplace(
                pdf_array_get_text_string(ctx, option, 0), pdf_array_get_text_string(ctx, option, 1));
    }
    const auto label = list->second.find(value);
    if (label != list->second.end())
        pdf_dict_put_text_string(ctx, field, PDF_NAME(V), label->second.c_str());
}

// A field that leaves its size to the reader shows all lines, if they can be read so.
void fitLines(fz_context *ctx, pdf_annot *widget)
{
    const float least = 4, lineHeight = 1.116f; // MuPDF's
    const char *const value = pdf_annot_field_value(ctx, widget), *font;
    pdf_obj *const field = pdf_annot_obj(ctx, widget);
    const fz_rect box = pdf_dict_get_rect(ctx, field, PDF_NAME(Rect));
    float width = box.x1 - box.x0, height = box.y1 - box.y0, given, color[4] = {};
    // For a field turned by 90 or 270 degrees the lines run along the other side of the box.
    if (pdf_to_int(ctx, pdf_dict_getp(ctx, field, "MK/R")) % 180 != 0)
        std::swap(width, height);
    // Twice the border's width on either side, taken off both width and height.
    const float edge = 4 * pdf_annot_border(ctx, widget);
    int parts, lines = 0;
    pdf_annot_default_appearance(ctx, widget, &font, &given, &parts, color);
    fz_buffer *text = nullptr;
    float size = given > 0 ? given : 12;
    // Goes down from 12 by whole points until the lines fit or the least size is reached. A size
    // that the field states is used at once, even if lines are lost. In a box 44 high with a
    // border of 1, 40 are left: three lines need 40.2 at 12 points but 36.8 at 11.
    for (;; --size) {
        // The width is given in units of the letter size, so smaller letters allow longer lines.
        text = kw_new_text_in_lines(ctx, value ? value : "", (width - edge) / size, &lines);
        if (given > 0 || size <= least || float(lines) * size * lineHeight <= height - edge)
            break;
        // Only the text of a size that was given up; the last one is needed after the loop.
        fz_drop_buffer(ctx, text);
    }
    pdf_dict_put_text_string(ctx, field, PDF_NAME(V), fz_string_from_buffer(ctx, text));
    fz_drop_buffer(ctx, text);
    // The field's own style then already states the size.
    if (given > 0)
        return;
    char style[128];
    // One, three or four numbers are grey, RGB or CMYK; with no colour the style names font and
    // size alone. The call passes all four numbers, and the shorter formats leave the rest unread.
    const char *const how = parts == 1 ? "/%s %g Tf %g g"
        : parts == 3                   ? "/%s %g Tf %g %g %g rg"
        : parts == 4                   ? "/%s %g Tf %g %g %g %g k"
                                       : "/%s %g Tf";
    fz_snprintf(style, sizeof style, how, font, double(size), double(color[0]), double(color[1]),
        double(color[2]), double(color[3]));
    pdf_dict_put_text_string(ctx, field, PDF_NAME(DA), style);
}

using Chosen = std::unordered_set<std::string>;

// A list's value is an array if several options are chosen and a string if one is. Anything else
// leaves the set empty.
void readChosen(fz_context *ctx, pdf_obj *value, Chosen *chosen)
{
    for (int i = 0; i < pdf_array_len(ctx, value); ++i)
        chosen->emplace(pdf_array_get_text_string(ctx, value, i));
    if (pdf_is_string(ctx, value))
        chosen->emplace(pdf_to_text_string(ctx, value));
}

// Reads how MuPDF has written the lines of a list: "x y Td" for the place above the first line, then each
// line begins with such a step down. An option that is too long for the box has several.
struct ListLines {
    const char *at; // behind what was read
    float y;        // of the line

    // Steps to the next line; the number of characters that it shows, or -1 behind the last.
    int next()
    {
        // Begins at a line that ends in " Td" and stops in front of the next such line without
        // reading it, so that the next call starts there. Steps are relative, hence `y` adds them
        // up.
        float x = 0, step = 0;
        int count = 0;
        bool begun = false;
        // "ET" ends the text. If no step was read before it, or the lines run out, the result is
        // -1.
        for (const char *end; (end = strchr(at, '\n')) && strncmp(at, "ET", 2) != 0; at = end + 1) {
            if (end - at > 3 && !strncmp(end - 3, " Td", 3)) {
                if (begun)
                    return count;
                begun = sscanf(at, "%f %f", &x, &step) == 2;
                y += step;
            } else if (end - at > 3 && !strncmp(end - 3, " Tj", 3)) {
                count += countCharacters(at, end - 3);
            }
        }
        return begun ? count : -1;
    }
    // Of "(a\)b)" or "<4e2d6587>".
    static int countCharacters(const char *text, const char *end)
    {
        // Four hex digits make one character: "<4e2d6587>" has 10 signs, without the brackets 8,
        // so 2 characters.
        if (*text == '<')
            return int(end - text - 2) / 4;
        int count = 0;
        // An escaped sign counts once: "(a\)b)" gives 3. A backslash before a digit from 0 to 7 is
        // taken as an octal code of three digits, so "(\344)" gives 1.
        for (++text; text < end - 1; ++text, ++count)
            if (*text == '\\')
                text += text[1] >= '0' && text[1] <= '7' ? 3 : 1;
        return count;
    }
};

// MuPDF draws all options of a list alike. The chosen ones get a coloured ground, and the first of them is
// moved into the box.
void putMarks(fz_context *ctx, pdf_obj *field, const Chosen &chosen, const char *text, fz_buffer *out)
{
    pdf_obj *const options = pdf_dict_get_inheritable(ctx, field, PDF_NAME(Opt));
    const char *const begin = strstr(text, "\nBT\n");
    ListLines lines = { begin ? begin + 4 : "", 0 };
    // Without a text block, or without a step in it, `out` stays empty, which tells markChosen to
    // keep the looks as they are.
    if (lines.next() < 0) // only the place above the first line
        return;
    const char *const first = lines.at;
    const float top = lines.y;
    float moved = 0;
    bool any = false;
    // The grounds are painted before "BT": paths may not stand within a text block, and the
    // letters have to come on top.
    fz_append_data(ctx, out, text, size_t(begin + 1 - text));
    for (int i = 0; i < pdf_array_len(ctx, options); ++i) {
        pdf_obj *option = pdf_array_get(ctx, options, i), *name = option; // or its name and what it shows
        if (pdf_is_array(ctx, option)) {
            name = pdf_array_get(ctx, option, 0);
            option = pdf_array_get(ctx, option, 1);
        }
        const float above = lines.y;
        int left = fz_utflen(pdf_to_text_string(ctx, option)), shown = 0;
        // Reads as many lines as the option's characters fill, and at least one, so that an empty
        // option uses up its line too. This happens before asking whether the option is chosen,
        // else the lines would no longer match the options after it.
        do {
            shown = lines.next();
            left -= shown;
        } while (left > 0 && shown >= 0);
        if (!chosen.count(pdf_to_text_string(ctx, name)))
            continue;
        // A first chosen option that ends below 0 is outside the box. With `top` at 100 and the
        // line above the option at -20, everything is moved up by 120, and the option stands where
        // the first one did. Later chosen ones do not change this.
        if (!any && lines.y < 0)
            moved = top - above;
        any = true;
        // From a line at 60 to the option's at 50 the height is 10 and `below` is 2, so the ground
        // reaches from 48 to 58.
        const float below = (above - lines.y) / 5; // the letters that reach under the line
        fz_append_printf(
            ctx, out, "q\n.6 .75 .87 rg\n0 %g 9999 %g re\nf\nQ\n", lines.y - below + moved, above - lines.y);
    }
    fz_append_data(ctx, out, begin + 1, size_t(first - begin - 1));
    // One more step before the first line moves every line behind it, since each is placed
    // relative to the one before.
    fz_append_printf(ctx, out, "0 %g Td\n%s", moved, first);
}

void markChosen(fz_context *ctx, pdf_annot *widget)
{
    // Made with `new`, as MuPDF's errors jump out of the block without running destructors;
    // fz_always deletes it.
    Chosen *const chosen = new Chosen;
    fz_buffer *before = nullptr, *after = nullptr;
    fz_var(before);
    fz_var(after);
    // The looks to change are those that MuPDF has written there, not the document's.
    pdf_annot_push_local_xref(ctx, widget);
    fz_try(ctx)
    {
        pdf_obj *looks = pdf_annot_ap(ctx, widget);
        before = pdf_load_stream(ctx, looks);
        after = fz_new_buffer(ctx, 1024);
        readChosen(ctx, pdf_dict_get_inheritable(ctx, pdf_annot_obj(ctx, widget), PDF_NAME(V)), chosen);
        putMarks(ctx, pdf_annot_obj(ctx, widget), *chosen, fz_string_from_buffer(ctx, before), after);
        if (after->len)
            pdf_update_stream(ctx, pdf_get_bound_document(ctx, looks), looks, after, 0);
    }
    fz_always(ctx)
    {
        pdf_annot_pop_local_xref(ctx, widget);
        fz_drop_buffer(ctx, before);
        fz_drop_buffer(ctx, after);
        delete chosen;
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

// ---- words whose letters join, or run from the right ----

// Of a field, or of a text box.
const char *wordsOf(fz_context *ctx, pdf_annot *annot)
{
    // What a text box says is in its contents, what a field says in its value. The result is never
    // null, so callers can loop over it.
    const bool isBox = pdf_annot_type(ctx, annot) == PDF_ANNOT_FREE_TEXT;
    const char *const words = isBox ? pdf_annot_contents(ctx, annot) : pdf_annot_field_value(ctx, annot);
    return words ? words : "";
}

fz_story *newStory(fz_context *ctx, pdf_annot *widget, float size)
{
    const char *font, *const aligned[] = { "", "text-align:center", "text-align:right" };
    float given, color[4] = {}, rgb[3] = {};
    int parts;
    char style[200];
    pdf_annot_default_appearance(ctx, widget, &font, &given, &parts, color);
    // The page style wants RGB. Without a colour `rgb` stays black.
    if (fz_colorspace *const space = parts == 1 ? fz_device_gray(ctx)
            : parts == 3                        ? fz_device_rgb(ctx)
            : parts == 4                        ? fz_device_cmyk(ctx)
                                                : nullptr)
        fz_convert_color(ctx, space, color, fz_device_rgb(ctx), rgb, nullptr, fz_default_color_params);
    const int align = pdf_to_int(ctx, pdf_dict_get_inheritable(ctx, pdf_annot_obj(ctx, widget), PDF_NAME(Q)));
    // A grey of .5 becomes 127, "7f" for each part. An alignment other than 1 or 2 adds nothing,
    // and the words begin at the side where their direction starts.
    fz_snprintf(style, sizeof style,
        "body,p{margin:0;font-family:sans-serif;white-space:pre-wrap;color:#%02x%02x%02x;%s}",
        int(rgb[0] * 255), int(rgb[1] * 255), int(rgb[2] * 255), aligned[align > 0 && align < 3 ? align : 0]);
    fz_buffer *const text = fz_new_buffer(ctx, 256);
    fz_story *story = nullptr;
    fz_var(story);
    fz_try(ctx)
    {
        fz_append_string(ctx, text, "<p dir=\"auto\">");
        // "<" and "&" are written as numbers so that the words are not read as markup. "\r\n" and
        // a lone "\r" both become "\n", which pre-wrap shows as one new line.
        for (const char *letter = wordsOf(ctx, widget); *letter; ++letter)
            if (strchr("<&", *letter))
                fz_append_printf(ctx, text, "&#%d;", *letter);
            else if (*letter != '\r' || letter[1] != '\n')
                fz_append_byte(ctx, text, *letter == '\r' ? '\n' : *letter);
        fz_append_string(ctx, text, "</p>");
        story = fz_new_story(ctx, text, style, size, nullptr);
    }
    fz_always(ctx) fz_drop_buffer(ctx, text);
    fz_catch(ctx) fz_rethrow(ctx);
    return story;
}

// Between the edges of a field; what has one line stands in its middle.
fz_display_list *newWords(fz_context *ctx, pdf_annot *widget, fz_rect box)
{
    const float least = 4, edge = 2 * pdf_annot_border(ctx, widget), height = box.y1 - box.y0 - 2 * edge,
                endless = 1e5f;
    // Has no real lower end, so that the whole text is placed and its full height can be measured,
    // even if it is more than the box holds.
    const fz_rect room = { box.x0 + edge, box.y0 + edge, box.x1 - edge, endless };
    const bool lines = pdf_annot_type(ctx, widget) == PDF_ANNOT_FREE_TEXT
        || (pdf_field_flags(ctx, pdf_annot_obj(ctx, widget)) & PDF_TX_FIELD_IS_MULTILINE);
    const char *font;
    float given, color[4];
    int parts;
    pdf_annot_default_appearance(ctx, widget, &font, &given, &parts, color);
    fz_display_list *words = nullptr;
    fz_var(words);
    // Tries 12, 11 and so on unless a size is given. A story is laid out for one size, so each
    // round makes a new one.
    for (float size = given > 0 ? given : 12; !words; --size) {
        fz_story *const story = newStory(ctx, widget, size);
        fz_try(ctx)
        {
            fz_rect filled = {};
            fz_place_story(ctx, story, room, &filled);
            const float left = height - (filled.y1 - room.y0);
            // At a stated size, or at the least one, the words are drawn even if they do not fit.
            if (left >= 0 || given > 0 || size <= least)
                words = kw_record(ctx, box, [&](fz_device *device) {
                    // A single line of 14 in a height of 20 leaves 6 and moves down by 3. Several
                    // lines begin at the top.
                    fz_draw_story(ctx, story, device, fz_translate(0, lines ? 0 : left / 2));
                });
        }
        fz_always(ctx) fz_drop_story(ctx, story);
        fz_catch(ctx) fz_rethrow(ctx);
    }
    return words;
}

// Each sign states its letters: of shaped ones the font knows others, or none.
void writeWords(fz_context *ctx, pdf_annot *widget, fz_rect box, pdf_obj *resources, fz_buffer *out)
{
    // The words are run twice: the first device collects the signs that are shown, the second
    // writes them as PDF with the letters stated for each.
    kw_shown_glyphs *const signs = new kw_shown_glyphs;
    fz_display_list *words = nullptr;
    fz_device *device = nullptr;
    fz_var(words);
    fz_var(device);
    fz_try(ctx)
    {
        words = newWords(ctx, widget, box);
        device = kw_new_glyph_device(ctx, signs);
        fz_run_display_list(ctx, words, device, fz_identity, fz_infinite_rect, nullptr);
        fz_close_device(ctx, device);
        // Has to happen between the two runs: the writer gets these signs and would otherwise use
        // what the font knows.
        for (auto &font : *signs)
            for (auto &sign : font.second)
                sign.second = kw_no_letter;
        fz_drop_device(ctx, device);
        // Cleared at once, since creating the next device may raise and fz_always would drop the
        // first one again.
        device = nullptr;
        // The list counts y downwards and PDF upwards. This flips the box onto itself: with edges
        // at 0 and 20, a y of 5 becomes 15.
        device = pdf_new_pdf_device(
            ctx, pdf_annot_page(ctx, widget)->doc, { 1, 0, 0, -1, 0, box.y0 + box.y1 }, resources, out);
        kw_pdf_complete_writer(device, signs);
        fz_run_display_list(ctx, words, device, fz_identity, fz_infinite_rect, nullptr);
        fz_close_device(ctx, device);
    }
    fz_always(ctx)
    {
        // The device goes first, as it was given `signs`, which are freed below.
        fz_drop_device(ctx, device);
        fz_drop_display_list(ctx, words);
        kw_drop_shown_glyphs(ctx, signs);
        delete signs;
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

// List boxes and buttons are left out, whatever their words are.
bool isShaped(fz_context *ctx, pdf_annot *annot)
{
    const int type = pdf_widget_type(ctx, annot);
    return (type == PDF_WIDGET_TYPE_TEXT || type == PDF_WIDGET_TYPE_COMBOBOX
               || pdf_annot_type(ctx, annot) == PDF_ANNOT_FREE_TEXT)
        && kw_changes_shape(wordsOf(ctx, annot));
}

// MuPDF draws dots for them in fields, but shapes them in books.
void drawShaped(fz_context *ctx, pdf_annot *widget)
{
    fz_buffer *before = nullptr, *after = nullptr;
    pdf_obj *resources = nullptr;
    fz_var(before);
    fz_var(after);
    fz_var(resources);
    // Within this, the value is what forgetLooks has left: asterisks for a secret, the label for
    // an option. So that is what gets drawn.
    pdf_annot_push_local_xref(ctx, widget);
    fz_try(ctx)
    {
        pdf_obj *const looks = pdf_annot_ap(ctx, widget);
        pdf_document *const pdf = pdf_get_bound_document(ctx, looks);
        before = pdf_load_stream(ctx, looks);
        // Only the first text block is replaced. Ground and border before it stay, and so does
        // what follows it. If either end is missing, the looks are not touched.
        const char *const text = fz_string_from_buffer(ctx, before), *const begin = strstr(text, "\nBT\n"),
                          *const end = begin ? strstr(begin, "\nET\n") : nullptr;
        if (end) {
            after = fz_new_buffer(ctx, 1024);
            resources = pdf_new_dict(ctx, pdf, 2);
            fz_append_data(ctx, after, text, size_t(begin + 1 - text));
            // Together with "Q" this keeps colours and matrices of the new words from reaching
            // what comes after them.
            fz_append_string(ctx, after, "q\n");
            writeWords(ctx, widget, pdf_dict_get_rect(ctx, looks, PDF_NAME(BBox)), resources, after);
            // Skips "\nET" but keeps the line break behind it, so "Q" stands on a line of its own.
            fz_append_printf(ctx, after, "\nQ%s", end + 3);
            // The writer has put the fonts of the new words in here, and the stream names them, so
            // both must be replaced together.
            pdf_dict_put(ctx, looks, PDF_NAME(Resources), resources);
            pdf_update_stream(ctx, pdf, looks, after, 0);
        }
    }
    fz_always(ctx)
    {
        pdf_annot_pop_local_xref(ctx, widget);
        fz_drop_buffer(ctx, before);
        fz_drop_buffer(ctx, after);
        pdf_drop_obj(ctx, resources);
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

// MuPDF draws what has no looks.
void forgetLooks(fz_context *ctx, pdf_annot *widget, Labels *labels)
{
    // The local xref has to exist before it can be pushed.
    pdf_annot_ensure_local_xref(ctx, widget);
    pdf_annot_push_local_xref(ctx, widget); // what is written now belongs to the picture alone
    fz_try(ctx)
    {
        pdf_obj *field = pdf_annot_obj(ctx, widget);
        pdf_dict_del(ctx, field, PDF_NAME(AP));
        // A secret is dealt with first, so that a field with both flags does not have its real
        // words broken into lines. Shaped words are left to drawShaped, which finds a size by
        // itself.
        if (pdf_widget_type(ctx, widget) == PDF_WIDGET_TYPE_TEXT
            && (pdf_field_flags(ctx, field) & PDF_TX_FIELD_IS_PASSWORD))
            hideSecret(ctx, widget);
        else if (pdf_widget_type(ctx, widget) == PDF_WIDGET_TYPE_TEXT
            && (pdf_field_flags(ctx, field) & PDF_TX_FIELD_IS_MULTILINE) && !isShaped(ctx, widget))
            fitLines(ctx, widget);
        if (pdf_widget_type(ctx, widget) == PDF_WIDGET_TYPE_COMBOBOX)
            showLabel(ctx, widget, labels);
    }
    fz_always(ctx) pdf_annot_pop_local_xref(ctx, widget);
    fz_catch(ctx) fz_rethrow(ctx);
}

// An empty place only; a signed one keeps what shows the signature.
bool isPlaceForSignature(fz_context *ctx, pdf_annot *widget)
{
    return pdf_widget_type(ctx, widget) == PDF_WIDGET_TYPE_SIGNATURE && !pdf_widget_is_signed(ctx, widget);
}

// Over a place for a signature MuPDF puts a label, which would cover what lies below. It looks as the
// document says, most often like nothing at all. Its own looks are copied each time: MuPDF writes into what
// it finds.
void forgetLabel(fz_context *ctx, pdf_annot *widget)
{
    pdf_document *pdf = pdf_annot_page(ctx, widget)->doc;
    pdf_obj *const field = pdf_annot_obj(ctx, widget), *const looks = pdf_dict_getp(ctx, field, "AP/N");
    fz_buffer *content = nullptr;
    pdf_obj *entries = nullptr;
    fz_var(content);
    fz_var(entries);
    pdf_annot_ensure_local_xref(ctx, widget);
    fz_try(ctx)
    {
        // Read before the push, while the document's own looks are the ones in sight.
        if (pdf_is_stream(ctx, looks)) {
            // The bytes are taken as they are stored, and the copied entries say how to decode
            // them. Hence the 1 for "compressed" when they are added again below.
            content = pdf_load_raw_stream(ctx, looks);
            entries = pdf_copy_dict(ctx, looks);
        }
        pdf_annot_push_local_xref(ctx, widget);
        fz_try(ctx)
        {
            // Drops the looks with the label. If the document has none of its own, the field is
            // left without looks and nothing is drawn for it.
            pdf_dict_del(ctx, field, PDF_NAME(AP));
            if (entries)
                pdf_dict_put_drop(ctx, pdf_dict_put_dict(ctx, field, PDF_NAME(AP), 1), PDF_NAME(N),
                    pdf_add_stream(ctx, pdf, content, entries, 1));
        }
        // An inner block, so that the pop happens only if the push has.
        fz_always(ctx) pdf_annot_pop_local_xref(ctx, widget);
        fz_catch(ctx) fz_rethrow(ctx);
    }
    fz_always(ctx)
    {
        pdf_drop_obj(ctx, entries);
        fz_drop_buffer(ctx, content);
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

// Others than those that every program brings along.
bool needsFonts(fz_context *ctx, pdf_annot *widget)
{
    const char *value = pdf_annot_field_value(ctx, widget);
    return value && !kw_is_ascii(value);
}

// Of another program, which leaves it to the reader to draw the words.
bool needsLines(fz_context *ctx, pdf_annot *box)
{
    pdf_obj *const dict = pdf_annot_obj(ctx, box);
    return pdf_annot_type(ctx, box) == PDF_ANNOT_FREE_TEXT && pdf_is_indirect(ctx, dict)
        && !pdf_dict_getp(ctx, dict, "AP/N")
        && !kw_is_ascii(pdf_dict_get_text_string(ctx, dict, PDF_NAME(Contents)));
}

// Only for MuPDF's picture of the box, like all that is written there.
void putWords(fz_context *ctx, pdf_annot *box, const char *words, bool newLooks)
{
    // With `newLooks` MuPDF will draw the box from these words. Without, the words are exchanged
    // and the looks stay.
    pdf_annot_ensure_local_xref(ctx, box);
    pdf_annot_push_local_xref(ctx, box);
    fz_try(ctx)
    {
        pdf_dict_put_text_string(ctx, pdf_annot_obj(ctx, box), PDF_NAME(Contents), words);
        if (newLooks)
            pdf_dict_del(ctx, pdf_annot_obj(ctx, box), PDF_NAME(AP));
    }
    fz_always(ctx) pdf_annot_pop_local_xref(ctx, box);
    fz_catch(ctx) fz_rethrow(ctx);
}

void breakLines(fz_context *ctx, pdf_annot *box)
{
    pdf_obj *const dict = pdf_annot_obj(ctx, box);
    const fz_rect area = pdf_dict_get_rect(ctx, dict, PDF_NAME(Rect));
    const char *font;
    float size, color[4];
    int parts, lines;
    pdf_annot_default_appearance(ctx, box, &font, &size, &parts, color);
    // A box 200 wide with a border of 1 has room for 196; at 12 points that is about 16.3 letter
    // sizes. A size of 0 counts as 12. Unlike fitLines this does not make letters smaller, so the
    // number of lines is not used.
    const float room = area.x1 - area.x0 - 4 * pdf_annot_border(ctx, box);
    fz_buffer *text = kw_new_text_in_lines(
        ctx, pdf_dict_get_text_string(ctx, dict, PDF_NAME(Contents)), room / (size > 0 ? size : 12), &lines);
    fz_try(ctx) putWords(ctx, box, fz_string_from_buffer(ctx, text), true);
    fz_always(ctx) fz_drop_buffer(ctx, text);
    fz_catch(ctx) fz_rethrow(ctx);
}

void renewLooks(fz_context *ctx, pdf_page *page)
{
    // Works in three steps: boxes are given words that MuPDF can draw, MuPDF draws, and then the
    // boxes are visited again. `any` spares pages without such boxes the second visit.
    bool any = false;
    for (pdf_annot *box = pdf_first_annot(ctx, page); box; box = pdf_next_annot(ctx, box))
        if (needsLines(ctx, box)) {
            // Shaped words keep their lines, as drawShaped lays them out anew; here they just lose
            // their looks so that MuPDF makes a frame for them.
            if (isShaped(ctx, box))
                putWords(ctx, box, wordsOf(ctx, box), true);
            else
                breakLines(ctx, box);
            any = true;
        }
    kw_pdf_renew_looks(ctx, page);
    // needsLines holds for the same boxes as before, because the new looks are in their local
    // xrefs and it asks outside of those.
    for (pdf_annot *box = any ? pdf_first_annot(ctx, page) : nullptr; box; box = pdf_next_annot(ctx, box))
        if (needsLines(ctx, box) && isShaped(ctx, box))
            drawShaped(ctx, box);
        else if (needsLines(ctx, box))
            putWords(
                ctx, box, pdf_dict_get_text_string(ctx, pdf_annot_obj(ctx, box), PDF_NAME(Contents)), false);
}

bool drawValues(fz_context *ctx, pdf_page *page)
{
    pdf_annot *const first = pdf_first_widget(ctx, page);
    if (!first) {
        renewLooks(ctx, page);
        return false;
    }
    // The form belongs to the document, so the answer holds for all fields of the page.
    pdf_obj *form = pdf_dict_getp(ctx, pdf_trailer(ctx, page->doc), "Root/AcroForm");
    const bool allFields = pdf_to_bool(ctx, pdf_dict_gets(ctx, form, "NeedAppearances"));
    // The labels live as long as this loop over the page, so that fields with the same options
    // share them.
    const bool fontsMissing = kw_with_new<Labels>(ctx, [=](Labels *labels) {
        bool missing = false;
        for (pdf_annot *widget = first; widget; widget = pdf_next_widget(ctx, widget)) {
            if (!wantsLooks(ctx, widget, allFields))
                continue;
            // For all fields before MuPDF draws, as it leaves alone what has looks.
            forgetLooks(ctx, widget, labels);
            missing |= needsFonts(ctx, widget);
        }
        return missing;
    });
    renewLooks(ctx, page);
    for (pdf_annot *widget = first; widget; widget = pdf_next_widget(ctx, widget)) {
        if (isPlaceForSignature(ctx, widget))
            forgetLabel(ctx, widget);
        // Asks again, so that only lists drawn by MuPDF are changed: ListLines can read its way of
        // writing, not that of other programs. The answer is the same as in the first loop, as the
        // looks dropped there are missing in the local xref alone.
        if (pdf_widget_type(ctx, widget) == PDF_WIDGET_TYPE_LISTBOX && wantsLooks(ctx, widget, allFields))
            markChosen(ctx, widget);
        else if (isShaped(ctx, widget) && wantsLooks(ctx, widget, allFields))
            drawShaped(ctx, widget);
    }
    kw_pdf_mark_seals(ctx, page);
    return fontsMissing;
}

} // namespace

// Tells whether a drawn value needs fonts beyond the usual ones. Pages of other formats are left
// alone and give false.
bool kw_pdf_fill_fields(fz_context *ctx, fz_page *page)
{
    pdf_page *pdf = pdf_page_from_fz_page(ctx, page);
    bool fontsMissing = false;
    fz_var(fontsMissing);
    fz_try(ctx)
    {
        if (pdf)
            fontsMissing = drawValues(ctx, pdf);
    }
    // Errors end here with a warning, so the page can still be shown with the looks it has got so
    // far. The result is then false.
    fz_catch(ctx) fz_warn(ctx, "form fields cannot be drawn: %s", fz_caught_message(ctx));
    return fontsMissing;
}

// The caller owns the page. Loading may raise; filling does not make it fail.
fz_page *kw_pdf_load_filled_page(fz_context *ctx, fz_document *doc, int index)
{
    fz_page *page = fz_load_page(ctx, doc, index);
    kw_pdf_fill_fields(ctx, page);
    return page;
}

// Asks whether the field can be seen, not whether it has a value: neither flag may be set, its
// layer must be on and no mask may cover it. Signatures do not count.
bool kw_pdf_is_filled_in(fz_context *ctx, pdf_annot *field)
{
    const int unseen = PDF_ANNOT_IS_HIDDEN | PDF_ANNOT_IS_NO_VIEW;
    pdf_obj *const layer = pdf_dict_get(ctx, pdf_annot_obj(ctx, field), PDF_NAME(OC));
    return pdf_widget_type(ctx, field) != PDF_WIDGET_TYPE_SIGNATURE && !(pdf_annot_flags(ctx, field) & unseen)
        && !pdf_is_ocg_hidden(ctx, pdf_annot_page(ctx, field)->doc, nullptr, "View", layer)
        && !kw_pdf_is_below_mask(ctx, field);
}

bool kw_pdf_is_turned(fz_context *ctx, pdf_annot *field)
{
    const int type = pdf_widget_type(ctx, field);
    if (type != PDF_WIDGET_TYPE_TEXT && type != PDF_WIDGET_TYPE_COMBOBOX && type != PDF_WIDGET_TYPE_LISTBOX)
        return false;
    pdf_obj *const page = pdf_annot_page(ctx, field)->obj;
    const int shown = pdf_to_int(ctx, pdf_dict_get_inheritable(ctx, page, PDF_NAME(Rotate)));
    // Compares the page's turn with the field's: 90 and 90 stand upright, 0 and 90 do not. Full
    // turns make no difference, so 360 and 0 are the same.
    return (shown - pdf_to_int(ctx, pdf_dict_getp(ctx, pdf_annot_obj(ctx, field), "MK/R"))) % 360 != 0;
}

/*
 * Writes a PDF drawing anew, as a plain stream of operators that leaves little to interpretation.
 * MuPDF runs the old content, and the functions put into its buffer processor record the state and
 * pass a tidy form of it to the original functions, `real`. Text objects are opened when letters
 * need them and closed before operators that may not stand within; paths wait in a buffer of their
 * own until they are painted or clip. What a hidden layer would paint is left out, while its
 * effect on later content is kept. The state hangs on `writer`, which kw_pdf_write_drawing sets
 * for each run.
 */
#include "engine/pdf/written_drawing.h"

#include "engine/fitz/errors.h"
#include "engine/mupdf/odd_operators.h"

#include <algorithm>
#include <cstring>
#include <vector>

namespace {

struct Colours { // how many numbers those take that are set; 0: nobody knows, -1: a pattern
    int stroke, fill;
};

// What q saves and Q brings back. The place of the text is not part of it.
struct State {
    Colours colours;
    pdf_text_state text;
};

// What the processor has no room for.
struct Writer {
    fz_buffer *out, *path; // a path stands where it is painted
    pdf_processor *path_writer;
    bool in_text;
    pdf_text_object_state place; // of the line, and of the next letter
    bool is_place_known;
    bool is_line_written; // else only the next letter's place
    int tags;             // that are open
    State now;
    std::vector<State> saved;
    // The states hold bare pointers to fonts, also the saved ones, so every font that was set is
    // kept until the end of the run.
    std::vector<pdf_font_desc *> fonts; // references
};

// The operators are plain functions without room for data of their own. One writer for each
// thread, so that several can write at once.
thread_local Writer *writer;

// MuPDF's functions, the same for every buffer.
const pdf_processor *real;

// Serves as the operator ET and is called before whatever may not stand in a text object. It does
// nothing when none is open, so it can be called freely.
void endText(fz_context *ctx, pdf_processor *own)
{
    if (writer->in_text)
        real->op_ET(ctx, own);
    writer->in_text = false;
}

void writeMatrix(fz_context *ctx, pdf_processor *own, const fz_matrix &place, bool is_line)
{
    // Tm sets the start of the line and the next letter's place alike. If a place in the middle of
    // a line is written this way, the reader takes it for the start of the line, and a relative
    // move from there would go wrong; `is_line` keeps that in mind.
    real->op_Tm(ctx, own, place.a, place.b, place.c, place.d, place.e, place.f);
    writer->is_line_written = is_line;
}

// For letters, or for a new line.
void beginText(fz_context *ctx, pdf_processor *own, bool letters)
{
    // Letters can go on in any open text object, even from an unknown place, since the reader
    // counts along. A new line also needs the true start of the line to be written.
    if (writer->in_text && (letters || writer->is_line_written))
        return;
    if (!writer->is_place_known)
        ofd_throw(ctx, OFD_ERROR_GENERIC, "text goes on from an unknown place");
    if (!writer->in_text)
        real->op_BT(ctx, own);
    const pdf_text_object_state &place = writer->place;
    // At the start of a line both matrices are the same, so that writing the letter's place also
    // gives the line's.
    const bool atBegin = !memcmp(&place.tm, &place.tlm, sizeof place.tm);
    writeMatrix(ctx, own, letters ? place.tm : place.tlm, !letters || atBegin);
    writer->in_text = true;
}

void setPlace(fz_matrix place, bool known)
{
    pdf_tos_set_matrix(&writer->place, place.a, place.b, place.c, place.d, place.e, place.f);
    writer->is_place_known = known;
}

// ---- text ----

void moveLine(fz_context *ctx, pdf_processor *own, float x, float y)
{
    // Outside a text object the move is only recorded, and beginText() writes the place later.
    // Within one, Td will do if the reader knows the start of the line. After text was interrupted
    // in the middle of a line he does not, and the whole matrix is written instead.
    pdf_tos_translate(&writer->place, x, y);
    if (writer->in_text && writer->is_line_written)
        real->op_Td(ctx, own, x, y);
    else if (writer->in_text)
        writeMatrix(ctx, own, writer->place.tlm, true);
}

void passSpace(float width)
{
    const pdf_text_state &text = writer->now.text;
    // In vertical writing the space goes along y, and the horizontal scale does not touch it.
    const bool upright = text.font && text.font->wmode;
    writer->place.tm = fz_pre_translate(
        writer->place.tm, upright ? 0 : width * text.scale, upright ? width : 0);
}

// Moves the place on as the letters would when shown, so that text can be taken up again after an
// interruption or a hidden part. Without a font their widths are unknown, and so is the place from
// then on, until BT or Tm sets a new one.
void passLetters(fz_context *ctx, const char *letters, size_t length)
{
    pdf_text_state *const text = &writer->now.text;
    auto at = reinterpret_cast<unsigned char *>(const_cast<char *>(letters)), end = at + length;
    writer->is_place_known = writer->is_place_known && text->font; // a form may begin with its page's
    while (at < end && text->font) {
        unsigned code = 0;
        fz_matrix shape;
        const int count = pdf_decode_cmap(text->font->encoding, at, end, &code),
                  letter = pdf_lookup_cmap(text->font->encoding, code);
        at += count;
        // A code without a letter does not move the place.
        if (letter >= 0) {
            // This also works out the width by which the next call moves on, so the two belong
            // together in this order.
            pdf_tos_make_trm(ctx, &writer->place, text, text->font, letter, &shape);
            pdf_tos_move_after_char(ctx, &writer->place);
        }
        // Word space belongs to the code 32 of a single byte; in fonts with longer codes a
        // two-byte 32 gets none.
        if (code == ' ' && count == 1)
            passSpace(text->word_space);
    }
}

// False on a hidden layer: what comes after it stands where it would.
bool showsLetters(fz_context *ctx, pdf_processor *own)
{
    // The reader will not see the letters that are left out and would not move on. With the text
    // object closed, the next visible letters get a matrix of their own.
    if (own->hidden)
        endText(ctx, own);
    return !own->hidden;
}

void writeLetters(fz_context *ctx, pdf_processor *own, pdf_obj *letters)
{
    if (!pdf_is_array(ctx, letters) && !pdf_is_string(ctx, letters))
        return;
    pdf_obj *line = pdf_new_array(ctx, pdf_get_bound_document(ctx, letters), 9);
    fz_try(ctx)
    {
        if (pdf_is_string(ctx, letters))
            pdf_array_push(ctx, line, letters);
        // Keeps strings and numbers and drops other parts, so that what is written and what is
        // counted below are the same list.
        for (int i = 0; i < pdf_array_len(ctx, letters); ++i) {
            pdf_obj *part = pdf_array_get(ctx, letters, i);
            if (pdf_is_string(ctx, part) || pdf_is_number(ctx, part))
                pdf_array_push(ctx, line, part);
        }
        if (showsLetters(ctx, own)) {
            // Before the letters are counted: it writes the place of the first one.
            beginText(ctx, own, true);
            real->op_TJ(ctx, own, line);
        }
        for (int i = 0; i < pdf_array_len(ctx, line); ++i) {
            pdf_obj *part = pdf_array_get(ctx, line, i);
            // Numbers are thousandths of the font size and count backwards: -250 at size 12 moves
            // on by 3 units, before the horizontal scale.
            if (pdf_is_string(ctx, part))
                passLetters(ctx, pdf_to_str_buf(ctx, part), pdf_to_str_len(ctx, part));
            else
                passSpace(-pdf_to_real(ctx, part) * writer->now.text.size * 0.001f);
        }
    }
    fz_always(ctx) pdf_drop_obj(ctx, line);
    fz_catch(ctx) fz_rethrow(ctx);
}

void setFont(fz_context *ctx, pdf_processor *own, const char *name, pdf_font_desc *font, float size)
{
    // The reference is taken before the pointer is stored, and dropped by kw_pdf_write_drawing.
    writer->fonts.push_back(pdf_keep_font(ctx, font));
    writer->now.text.font = font;
    writer->now.text.size = size;
    real->op_Tf(ctx, own, name, font, size);
}

// Records the value for counting places and writes it unchanged. These operators may stand within
// text and outside it, so no text object is closed.
template <auto Operator, float pdf_text_state::*Which>
void setText(fz_context *ctx, pdf_processor *own, float value)
{
    writer->now.text.*Which = value;
    (real->*Operator)(ctx, own, value);
}

void changeTextState(pdf_processor *own)
{
    own->op_Tf = setFont;
    own->op_Tc = setText<&pdf_processor::op_Tc, &pdf_text_state::char_space>;
    own->op_Tw = setText<&pdf_processor::op_Tw, &pdf_text_state::word_space>;
    own->op_TL = setText<&pdf_processor::op_TL, &pdf_text_state::leading>;
    own->op_Ts = setText<&pdf_processor::op_Ts, &pdf_text_state::rise>;
    own->op_Tz = [](fz_context *ctx, pdf_processor *processor, float scale) {
        // The operator takes percent, the state a factor: 50 becomes 0.5, while 50 is written.
        writer->now.text.scale = scale / 100;
        real->op_Tz(ctx, processor, scale);
    };
}

void changeText(pdf_processor *own)
{
    // Writes no BT, only the new place; beginText() does that once it is needed. An empty text
    // object thus disappears, and one that was left open is closed first.
    own->op_BT = [](fz_context *ctx, pdf_processor *processor) {
        endText(ctx, processor);
        setPlace(fz_identity, true);
    };
    own->op_ET = endText;
    own->op_Td = moveLine;
    own->op_TD = [](fz_context *ctx, pdf_processor *processor, float x, float y) {
        // TD 0 -14 sets the leading to 14. Going through the processor's table records the value
        // and writes it, and also reaches a function that `change` has put there.
        processor->op_TL(ctx, processor, -y);
        moveLine(ctx, processor, x, y);
    };
    own->op_Tm = [](fz_context *ctx, pdf_processor *processor, float a, float b, float c, float d, float e,
                     float f) {
        setPlace({ a, b, c, d, e, f }, true);
        if (writer->in_text)
            writeMatrix(ctx, processor, writer->place.tlm, true);
    };
    own->op_Tstar = [](fz_context *ctx, pdf_processor *processor) {
        // Has to come before the place moves: it writes the start of the old line, from which T*
        // then steps. The other way round the step would be made twice.
        beginText(ctx, processor, false);
        pdf_tos_newline(&writer->place, writer->now.text.leading);
        real->op_Tstar(ctx, processor);
    };
    own->op_TJ = writeLetters;
    own->op_Tj = [](fz_context *ctx, pdf_processor *processor, char *letters, size_t length) {
        // Asked once and kept, because hidden letters are still counted below: what follows them
        // stands where it would.
        const bool shows = showsLetters(ctx, processor);
        if (shows)
            beginText(ctx, processor, true);
        passLetters(ctx, letters, length);
        if (shows)
            real->op_Tj(ctx, processor, letters, length);
    };
    // Taken apart into T* and Tj, so that the rules for places and hidden layers need not be
    // repeated here; the next operator does the same with Tw and Tc.
    own->op_squote = [](fz_context *ctx, pdf_processor *processor, char *letters, size_t length) {
        processor->op_Tstar(ctx, processor);
        processor->op_Tj(ctx, processor, letters, length);
    };
    own->op_dquote = [](fz_context *ctx, pdf_processor *processor, float word_space, float space,
                         char *letters, size_t length) {
        processor->op_Tw(ctx, processor, word_space);
        processor->op_Tc(ctx, processor, space);
        processor->op_squote(ctx, processor, letters, length);
    };
}

// ---- paths, states and colours ----

template <class Function> struct function_of;
// Takes the types of an operator's operands from its function pointer, so that one template fits
// operators with different operands. The lambdas capture nothing, as they must to become such
// pointers; the operator itself is a template argument.
template <class... Values> struct function_of<void (*)(fz_context *, pdf_processor *, Values...)> {
    // A line goes on from a point.
    template <auto Operator, bool Begins> static void writeLater(pdf_processor *own)
    {
        own->*Operator = [](fz_context *ctx, pdf_processor *, Values... values) {
            // Goes into the path's buffer, not yet into the drawing. With that buffer empty, an l
            // or c has no point to go on from and is left out; m and re may begin.
            if (Begins || writer->path->len)
                (writer->path_writer->*Operator)(ctx, writer->path_writer, values...);
        };
    }
    template <auto Operator, bool Shows> static void writeOutsideText(pdf_processor *own)
    {
        own->*Operator = [](fz_context *ctx, pdf_processor *processor, Values... values) {
            endText(ctx, processor);
            // On a hidden layer what paints is left out. With `Shows` false, as for cm, the
            // operator is written all the same, since it changes where later content stands.
            if (!Shows || !processor->hidden)
                (real->*Operator)(ctx, processor, values...);
        };
    }
    // A path that clips has been written before it is painted: it ends there.
    template <auto Operator, bool Clips> static void paint(pdf_processor *own)
    {
        own->*Operator = [](fz_context *ctx, pdf_processor *processor, Values... values) {
            // A clip outlasts its layer, so W is written even when hidden. The path is then in the
            // drawing already and its buffer empty, and the painting operator that follows finds
            // it so. Hidden, "0 0 10 10 re W f" becomes "0 0 10 10 re W n", while "0 0 10 10 re f"
            // disappears altogether.
            const bool hidden = !Clips && processor->hidden, isWritten = !writer->path->len;
            endText(ctx, processor);
            if (!hidden)
                fz_append_buffer(ctx, writer->out, writer->path);
            // Cleared also when it was not written, or the hidden path would be painted with the
            // next one.
            fz_clear_buffer(ctx, writer->path);
            if (!hidden)
                (real->*Operator)(ctx, processor, values...);
            else if (isWritten)
                real->op_n(ctx, processor);
        };
    }
    template <auto Operator, int Colours::*Which> static void setColour(pdf_processor *own)
    {
        own->*Operator = [](fz_context *ctx, pdf_processor *processor, Values... values) {
            // The count of operands is that of the colours: 1 for G, 3 for RG, 4 for K.
            writer->now.colours.*Which = sizeof...(values);
            (real->*Operator)(ctx, processor, values...);
        };
    }
};
template <auto Operator>
using of = function_of<std::remove_reference_t<decltype(std::declval<pdf_processor>().*Operator)>>;
using one = pdf_processor;

template <bool Clips, auto... Operators> void paintWith(pdf_processor *own)
{
    (of<Operators>::template paint<Operators, Clips>(own), ...);
}

void changePaths(pdf_processor *own)
{
    of<&one::op_m>::writeLater<&one::op_m, true>(own);
    of<&one::op_re>::writeLater<&one::op_re, true>(own);
    of<&one::op_l>::writeLater<&one::op_l, false>(own);
    of<&one::op_c>::writeLater<&one::op_c, false>(own);
    of<&one::op_v>::writeLater<&one::op_v, false>(own);
    of<&one::op_y>::writeLater<&one::op_y, false>(own);
    of<&one::op_h>::writeLater<&one::op_h, false>(own);
    paintWith<true, &one::op_W, &one::op_Wstar>(own);
    paintWith<false, &one::op_n, &one::op_S, &one::op_s, &one::op_F, &one::op_f, &one::op_fstar, &one::op_B,
        &one::op_Bstar, &one::op_b, &one::op_bstar>(own);
}

template <auto Operator, int Colours::*Which>
void setSpace(fz_context *ctx, pdf_processor *own, const char *name, fz_colorspace *space)
{
    // A null space is the pattern space, for which plain numbers make no sense.
    writer->now.colours.*Which = space ? fz_colorspace_n(ctx, space) : -1;
    (real->*Operator)(ctx, own, name, space);
}

// The numbers that are missing are 0, and stand behind the others.
template <auto Operator, int Colours::*Which>
void setNumbers(fz_context *ctx, pdf_processor *own, int count, float *colour)
{
    // With a known space as many numbers are written as it has: in an RGB space "0.5 sc" becomes
    // 0.5 0 0, and a fourth number is dropped. With an unknown one the stated numbers stand, and
    // after a pattern space nothing is written.
    const int wanted = writer->now.colours.*Which;
    if (wanted > 0 || (!wanted && count))
        (real->*Operator)(ctx, own, wanted ? wanted : count, colour);
}

// Patterns with colours of their own take no numbers, and no other space than theirs.
template <auto Space, int Colours::*Which> void setPatternSpace(fz_context *ctx, pdf_processor *own)
{
    // Needed only if a space with numbers is known to be set. The call also records the pattern
    // space, so that a second pattern does not write it again.
    if (writer->now.colours.*Which > 0)
        setSpace<Space, Which>(ctx, own, "Pattern", nullptr);
}

template <auto Operator, auto Space, int Colours::*Which>
void setPattern(
    fz_context *ctx, pdf_processor *own, const char *name, pdf_pattern *pattern, int count, float *colour)
{
    // A pattern that is a mask is painted in a colour given with it, so it keeps its numbers and
    // the space that was set for them.
    if (!pattern->ismask)
        setPatternSpace<Space, Which>(ctx, own);
    (real->*Operator)(ctx, own, name, pattern, pattern->ismask ? count : 0, colour);
}

template <auto Operator, auto Space, int Colours::*Which>
void setShade(fz_context *ctx, pdf_processor *own, const char *name, fz_shade *shade)
{
    setPatternSpace<Space, Which>(ctx, own);
    (real->*Operator)(ctx, own, name, shade);
}

void changeColours(pdf_processor *own)
{
    of<&one::op_G>::setColour<&one::op_G, &Colours::stroke>(own);
    of<&one::op_RG>::setColour<&one::op_RG, &Colours::stroke>(own);
    of<&one::op_K>::setColour<&one::op_K, &Colours::stroke>(own);
    of<&one::op_g>::setColour<&one::op_g, &Colours::fill>(own);
    of<&one::op_rg>::setColour<&one::op_rg, &Colours::fill>(own);
    of<&one::op_k>::setColour<&one::op_k, &Colours::fill>(own);
    own->op_CS = setSpace<&one::op_CS, &Colours::stroke>;
    own->op_cs = setSpace<&one::op_cs, &Colours::fill>;
    own->op_SC_color = setNumbers<&one::op_SC_color, &Colours::stroke>;
    own->op_sc_color = setNumbers<&one::op_sc_color, &Colours::fill>;
    own->op_SC_pattern = setPattern<&one::op_SC_pattern, &one::op_CS, &Colours::stroke>;
    own->op_sc_pattern = setPattern<&one::op_sc_pattern, &one::op_cs, &Colours::fill>;
    own->op_SC_shade = setShade<&one::op_SC_shade, &one::op_CS, &Colours::stroke>;
    own->op_sc_shade = setShade<&one::op_sc_shade, &one::op_cs, &Colours::fill>;
}

void changeStates(pdf_processor *own)
{
    own->op_q = [](fz_context *ctx, pdf_processor *processor) {
        // q and Q may not stand within text. The place survives in `writer`, and later letters
        // write it anew.
        endText(ctx, processor);
        writer->saved.push_back(writer->now);
        real->op_q(ctx, processor);
    };
    own->op_Q = [](fz_context *ctx, pdf_processor *processor) {
        endText(ctx, processor);
        writer->now = writer->saved.back(); // MuPDF asks for no more than there are
        writer->saved.pop_back();
        real->op_Q(ctx, processor);
    };
    of<&one::op_cm>::writeOutsideText<&one::op_cm, false>(own);
    of<&one::op_sh>::writeOutsideText<&one::op_sh, true>(own);
    of<&one::op_Do_image>::writeOutsideText<&one::op_Do_image, true>(own);
    of<&one::op_Do_form>::writeOutsideText<&one::op_Do_form, true>(own);
    own->op_d = [](fz_context *ctx, pdf_processor *processor, pdf_obj *stated, float phase) {
        pdf_obj *dashes = pdf_new_array(ctx, nullptr, 4);
        fz_try(ctx)
        {
            // The array is written with numbers alone: references are resolved, and an entry that
            // is not a number becomes 0.
            for (int i = 0; i < pdf_array_len(ctx, stated); ++i)
                pdf_array_push_real(ctx, dashes, double(pdf_array_get_real(ctx, stated, i)));
            real->op_d(ctx, processor, dashes, phase);
        }
        fz_always(ctx) pdf_drop_obj(ctx, dashes);
        fz_catch(ctx) fz_rethrow(ctx);
    };
}

// ---- tags ----

void changeTags(pdf_processor *own)
{
    own->op_BMC = [](fz_context *ctx, pdf_processor *processor, const char *tag) {
        // Counted so that EMC can be matched: one that closes nothing is dropped, and open tags
        // are closed at the end.
        ++writer->tags;
        real->op_BMC(ctx, processor, tag);
    };
    own->op_BDC = [](fz_context *ctx, pdf_processor *processor, const char *tag, pdf_obj *raw,
                      pdf_obj *properties) {
        ++writer->tags;
        // Once a usage decides which layers show, a layer's tag is replaced by one without
        // properties. It still has to be written, since its EMC will come. Without a usage the
        // layer stays as it is.
        if (processor->usage && (processor->hidden || !strcmp(tag, "OC"))) // as it shows, it has no layers
            real->op_BMC(ctx, processor, "Layer");
        else if (pdf_is_name(ctx, raw) || pdf_is_dict(ctx, raw))
            real->op_BDC(ctx, processor, tag, raw, properties);
        else
            real->op_BMC(ctx, processor, tag);
    };
    own->op_EMC = [](fz_context *ctx, pdf_processor *processor) {
        // The second half is true whenever it is reached; it counts the tag as closed.
        if (writer->tags && writer->tags--)
            real->op_EMC(ctx, processor);
    };
    own->op_DP = [](fz_context *ctx, pdf_processor *processor, const char *tag, pdf_obj *raw,
                     pdf_obj *properties) {
        if (!processor->hidden && (pdf_is_name(ctx, raw) || pdf_is_dict(ctx, raw)))
            real->op_DP(ctx, processor, tag, raw, properties);
    };
    own->op_BX = own->op_EX = nullptr; // what they allow is gone
    own->op_END = [](fz_context *ctx, pdf_processor *processor) {
        endText(ctx, processor);
        // Ends because EMC counts `tags` down. A function that `change` puts in its place has to
        // call the former one, or this loop goes on forever.
        while (writer->tags)
            processor->op_EMC(ctx, processor);
    };
}

// ---- pictures ----

// Some MuPDF cannot write: those without a name for their colours, or packed with parameters.
bool isPlain(fz_context *ctx, const fz_image *image, const char *space)
{
    const fz_compressed_buffer *packed = fz_compressed_image_buffer(ctx, const_cast<fz_image *>(image));
    // No packed data means that there are only decoded pixels or another source, which has to be
    // converted.
    if (!packed || !packed->buffer)
        return false;
    const fz_compression_params &params = packed->params;
    const bool named = image->imagemask || space || image->colorspace == fz_device_gray(ctx)
        || image->colorspace == fz_device_rgb(ctx) || image->colorspace == fz_device_cmyk(ctx);
    // A JPEG that states its colour transform, or LZW data with a predictor above 1, needs
    // parameters beside its data; -1 means that no transform is stated.
    return named && !(params.type == FZ_IMAGE_JPEG && params.u.jpeg.color_transform != -1)
        && !(params.type == FZ_IMAGE_LZW && params.u.lzw.predictor > 1);
}

fz_image *newPlainPicture(fz_context *ctx, fz_image *image)
{
    fz_pixmap *pixels = nullptr, *plain = nullptr;
    fz_compressed_buffer *bytes = nullptr;
    fz_image *result = nullptr;
    fz_var(pixels);
    fz_var(plain);
    fz_var(bytes);
    fz_try(ctx)
    {
        pixels = fz_get_pixmap_from_image(ctx, image, nullptr, nullptr, nullptr, nullptr);
        // A mask has no colours to convert, and a pixmap of another size is not the whole picture.
        // Raising an error keeps such a picture from vanishing unnoticed.
        if (image->imagemask || !pixels->colorspace || pixels->w != image->w || pixels->h != image->h)
            ofd_throw(ctx, OFD_ERROR_GENERIC, "a picture within a drawing cannot be written");
        plain = fz_convert_pixmap(
            ctx, pixels, fz_device_rgb(ctx), nullptr, nullptr, fz_default_color_params, 0);
        bytes = fz_malloc_struct(ctx, fz_compressed_buffer);
        bytes->params.type = FZ_IMAGE_RAW;
        bytes->buffer = fz_new_buffer(ctx, size_t(plain->w) * size_t(plain->h) * 3);
        // Row by row, since a row in memory may be longer than its pixels. The result is packed
        // without gaps, 3 bytes a pixel: 12 for a picture of 2 by 2.
        for (int y = 0; y < plain->h; ++y)
            fz_append_data(ctx, bytes->buffer, plain->samples + y * plain->stride, size_t(plain->w) * 3);
        fz_compressed_buffer *const given = bytes;
        bytes = nullptr; // the image drops it, also when it fails
        result = fz_new_image_from_compressed_buffer(ctx, plain->w, plain->h, 8, fz_device_rgb(ctx), 96, 96,
            image->interpolate, 0, nullptr, nullptr, given, nullptr);
    }
    fz_always(ctx)
    {
        fz_drop_compressed_buffer(ctx, bytes);
        fz_drop_pixmap(ctx, plain);
        fz_drop_pixmap(ctx, pixels);
    }
    fz_catch(ctx) fz_rethrow(ctx);
    return result;
}

void writePicture(fz_context *ctx, pdf_processor *own, fz_image *image, const char *space)
{
    // Also when the picture is hidden, as for the other operators that may not stand in text.
    endText(ctx, own);
    if (own->hidden)
        return;
    if (isPlain(ctx, image, space))
        return real->op_BI(ctx, own, image, space);
    fz_image *plain = newPlainPicture(ctx, image);
    // The name of the old space is not passed on: the new picture is in RGB.
    fz_try(ctx) real->op_BI(ctx, own, plain, nullptr);
    fz_always(ctx) fz_drop_image(ctx, plain);
    fz_catch(ctx) fz_rethrow(ctx);
}

pdf_processor *newWriter(fz_context *ctx, Writer *state, const char *usage)
{
    const int in_digits = 1; // the data of a picture then ends for everybody in one place
    pdf_processor *own = pdf_new_buffer_processor(ctx, state->out, in_digits);
    // Copied once, before the functions below are replaced. Taken later, `real` would lead back to
    // our own functions, which would call themselves without end.
    static const pdf_processor functions = *own;
    real = &functions;
    changeText(own);
    changeTextState(own);
    changePaths(own);
    changeStates(own);
    changeColours(own);
    changeTags(own);
    own->op_BI = writePicture;
    own->usage = usage;
    // Comes after the other changes, so that it gets the table with our functions in place.
    kw_write_no_odd_operators(own);
    return own;
}

void run(fz_context *ctx, pdf_document *pdf, const kw_pdf_drawing &drawing, pdf_processor *own)
{
    fz_cookie cookie = {}; // a damaged page stays one; for others it is an error
    // A glyph goes another way because its stream begins with operators for its width, which
    // pdf_process_glyph is made for.
    if (drawing.kind != kw_pdf_drawing::Glyph)
        return pdf_process_contents(ctx, own, pdf, drawing.resources, drawing.content,
            drawing.kind == kw_pdf_drawing::Page ? &cookie : nullptr);
    fz_buffer *bytes = pdf_load_stream(ctx, drawing.content);
    fz_try(ctx) pdf_process_glyph(ctx, own, pdf, drawing.resources, bytes);
    fz_always(ctx) fz_drop_buffer(ctx, bytes);
    fz_catch(ctx) fz_rethrow(ctx);
}

} // namespace

// Sets up the state, lets MuPDF run the drawing through it and returns the new content, which the
// caller has to drop. `change` gets the finished processor before the run and may replace
// functions again; those it wraps still rely on `writer`, so they work only during this call.
fz_buffer *kw_pdf_write_drawing(
    fz_context *ctx, pdf_document *pdf, const kw_pdf_drawing &drawing, void (*change)(pdf_processor *writer))
{
    // The writer of an outer run is remembered, so that a drawing can be written while another is
    // being written on the same thread.
    Writer *const state = new Writer{}, *const outer = writer;
    pdf_processor *own = nullptr;
    // A local that changes within fz_try needs this to be right after an error; the other pointers
    // are in `state` on the heap.
    fz_var(own);
    // Has to be set before setPlace() and the processor's functions, which all go through it.
    writer = state;
    state->now.text.scale = 1;
    setPlace(fz_identity, true);
    // A page begins in DeviceGray, with one number for each colour. Forms and glyphs may take over
    // the colours of what draws them, so theirs stay unknown at 0.
    if (drawing.kind == kw_pdf_drawing::Page)
        state->now.colours = { 1, 1 };
    fz_try(ctx)
    {
        state->out = fz_new_buffer(ctx, 1 << 14);
        state->path = fz_new_buffer(ctx, 1 << 10);
        state->path_writer = pdf_new_buffer_processor(ctx, state->path, 1);
        own = newWriter(ctx, state, drawing.usage);
        if (change)
            change(own);
        run(ctx, pdf, drawing, own);
        // Closing finishes the output, and belongs to success alone; after an error the processors
        // are dropped unclosed.
        pdf_close_processor(ctx, own);
        pdf_close_processor(ctx, state->path_writer);
    }
    fz_always(ctx)
    {
        // The processors go before the path's buffer and the fonts, which they may still use.
        // Those not yet made are null.
        pdf_drop_processor(ctx, own);
        pdf_drop_processor(ctx, state->path_writer);
        fz_drop_buffer(ctx, state->path);
        for (pdf_font_desc *font : state->fonts)
            pdf_drop_font(ctx, font);
        writer = outer;
    }
    fz_catch(ctx)
    {
        // On failure nobody gets the buffer. On success it is taken out of the state before that
        // is deleted.
        fz_drop_buffer(ctx, state->out);
        delete state;
        fz_rethrow(ctx);
    }
    fz_buffer *const written = state->out;
    delete state;
    return written;
}

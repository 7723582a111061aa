/*
 * Looks in a written file for text that masks cover, and raises when it is still there.
 * `kw_add_secrets` collects the covered words and runs from the sources; `kw_read_back` sorts them
 * by first letter into a `Search`, and `checkFile` sends the file to the PDF, package or text
 * reader. Each reader adds letters to the shared `Search` and then calls `check`, which empties it
 * and raises on a hit. Files inside files come back to `checkFile`, one level deeper. Apart from
 * that, `kw_read_pictures_back` opens the new file and draws pages once where large pictures are
 * involved.
 */
#include "engine/convert/read_back.h"

#include "engine/fitz/errors.h"
#include "engine/fitz/util.h"
#include "engine/ofd/read/open.h"
#include "engine/pdf/covered_text.h"
#include "engine/pdf/letters.h"
#include "engine/pdf/masks.h"
#include "engine/pdf/whole_page.h"

#include <algorithm>
#include <cstring>
#include <ft2build.h>
#include <map>
#include <set>
#include <string_view>
#include FT_FREETYPE_H

namespace {

bool isChinese(char32_t letter) { return letter >= 0x2e80; }
bool isDigit(char32_t letter) { return letter >= '0' && letter <= '9'; }

// The least that stands nowhere by chance. Shorter words may be those of the file's own language.
size_t leastOf(const std::u32string &run)
{
    // A run of two such letters is enough by itself. Otherwise a number of eleven digits passes,
    // as 10 are asked, while a word of eleven Latin letters does not, as it needs 12.
    if (std::count_if(run.begin(), run.end(), isChinese) > 1)
        return 2;
    return std::any_of(run.begin(), run.end(), isDigit) ? 10 : 12;
}

std::string utf8(const std::u32string &text)
{
    std::string all;
    for (const char32_t letter : text) {
        char bytes[FZ_UTFMAX];
        all.append(bytes, size_t(fz_runetochar(bytes, int(letter))));
    }
    return all;
}

// How deep a file is that lies in another one.
const int deepest = 3;

// What is looked for and what was collected so far, shared by all readers. `opens` keeps the
// length of `text`. `begins` points into the caller's secrets, which must outlive it.
struct Search {
    std::map<char32_t, std::vector<const std::u32string *>> begins; // by their first letters
    std::u32string text;
    std::vector<bool> opens; // for each letter there, whether a blank or a sign stands before it
    bool isApart = true;
    bool forPeople = false; // then also what may stand elsewhere by chance, as whole words
    size_t least = 0;       // letters of what is looked for, where any bytes may look like letters
    bool isFound = false;
    int depth = 0;
    std::map<unsigned, char32_t> letters; // of a font, by their numbers

    // One code may give no letter or several. One that gives none counts as a gap, and the first
    // letter after it opens a word: "ab c" is kept as "abc", with a and c marked as opening.
    void add(int code)
    {
        const size_t before = text.size();
        kw_add_letters(&text, code);
        opens.resize(text.size());
        if (text.size() > before)
            opens[before] = isApart;
        isApart = text.size() == before;
    }
    void addUtf8(const char *from, const char *end)
    {
        // Bytes that are no UTF-8 give a replacement sign and move on, so any data can be sent
        // through here.
        while (from < end) {
            int code = 0;
            from += fz_chartorune(&code, from);
            add(code);
        }
    }
    bool has() const
    {
        // Tries each place with the secrets that begin with its letter. Long ones count anywhere.
        // A short one such as "smith" counts only in what people read and as a whole word: it is
        // found in "john smith wrote", but not in "smithson".
        for (size_t at = 0; at < text.size(); ++at) {
            const auto found = begins.find(text[at]);
            if (found == begins.end())
                continue;
            for (const std::u32string *secret : found->second)
                if (secret->size() >= least && !text.compare(at, secret->size(), *secret)
                    && (secret->size() >= leastOf(*secret)
                        || (forPeople && opens[at] && endsWord(at + secret->size()))))
                    return true;
        }
        return false;
    }
    bool endsWord(size_t at) const { return at == text.size() || opens[at]; }
};

// What was collected, which goes.
void check(fz_context *ctx, Search *search)
{
    // Noted before the raise, so that `checkAttached` can tell a hit from a damaged file. The text
    // goes in either case, or it would run on into what is read next.
    search->isFound = search->has();
    search->text.clear();
    search->opens.clear();
    search->isApart = true;
    if (search->isFound)
        ofd_throw(ctx, OFD_ERROR_DAMAGED,
            search->depth ? "附件中有被遮罩盖住的内容，因此没有生成副本。请先从文档中删除该附件"
                          : "副本中仍能找到被遮罩盖住的内容，因此没有生成");
}

// The same of what people read.
void checkWords(fz_context *ctx, Search *search)
{
    search->forPeople = true;
    fz_try(ctx) check(ctx, search);
    // Reset on a raise too: left on, short words would also count in raw data.
    fz_always(ctx) search->forPeople = false;
    fz_catch(ctx) fz_rethrow(ctx);
}

void checkFile(fz_context *ctx, fz_stream *file, Search *search);

// One that lies in another: who cannot read it finds nothing there.
void checkAttached(fz_context *ctx, fz_buffer *bytes, Search *search)
{
    // The written file has depth 0. A file at depth 3 is still read, but one inside it is not
    // opened.
    if (search->depth == deepest)
        return;
    ++search->depth;
    fz_try(ctx) kw_with(ctx, fz_open_buffer(ctx, bytes), fz_drop_stream,
        [=](fz_stream *file) { checkFile(ctx, file, search); });
    fz_always(ctx)-- search->depth;
    fz_catch(ctx)
    {
        // A hit, a stop and a lack of memory must get through. Other errors mean that the
        // attachment cannot be read, and the search goes on behind it.
        if (search->isFound || fz_caught(ctx) == FZ_ERROR_ABORT || fz_caught(ctx) == FZ_ERROR_MEMORY)
            fz_rethrow(ctx);
        // Half of a broken file may have been collected; it must not join up with the next text.
        search->text.clear();
        search->opens.clear();
    }
}

// Texts and files of older programs have letters in other codes: two bytes each, wherever they begin, or
// those that were usual in China.
void checkOtherCodes(fz_context *ctx, const fz_buffer *bytes, Search *search)
{
    // Each piece reads 128 bytes into the next one, room for 64 letters of two bytes, so a run of
    // 16 that lies across the border is whole in one of them.
    const size_t piece = 1 << 16, overlap = 128; // bytes
    kw_with_new<std::string>(ctx, [=](std::string *text) {
        if (kw_to_utf8("GB18030", reinterpret_cast<const char *>(bytes->data), bytes->len, text)) {
            search->addUtf8(text->data(), text->data() + text->size());
            check(ctx, search);
        }
    });
    // Any two bytes make a letter here, so secrets of two letters would be met by chance.
    search->least = 3;
    fz_try(ctx) for (size_t from = 0; from < bytes->len;
                     from += piece) for (const size_t start : { 0, 1, 2, 3 })
    {
        // The four starts are both byte orders at both offsets: 0 and 1 begin at the first byte, 2
        // and 3 at the second, and the odd ones take the low byte first.
        const bool littleEnd = start & 1;
        const size_t end = std::min(bytes->len, from + piece + overlap);
        for (size_t at = from + start / 2; at + 1 < end; at += 2)
            search->add(bytes->data[at + littleEnd] << 8 | bytes->data[at + !littleEnd]);
        // Empties the text, so the four readings don't mix.
        check(ctx, search);
    }
    fz_always(ctx) search->least = 0;
    fz_catch(ctx) fz_rethrow(ctx);
}

bool isFile(const fz_buffer *bytes)
{
    return bytes->len > 4 && (!memcmp(bytes->data, "%PDF", 4) || !memcmp(bytes->data, "PK\3\4", 4));
}

// ---- fonts ----

// In the order of their numbers, in which some programs write a document's words.
void checkFont(fz_context *ctx, fz_buffer *file, Search *search)
{
    FT_Library library = nullptr;
    FT_Face face = nullptr;
    // The map is shared, and glyphs of the font before would mix with these.
    search->letters.clear();
    // FreeType answers 0 for success. If a step fails the map stays empty, and the font has
    // nothing to find.
    if (!FT_Init_FreeType(&library) && !FT_New_Memory_Face(library, file->data, FT_Long(file->len), 0, &face)
        && !FT_Select_Charmap(face, FT_ENCODING_UNICODE)) {
        FT_UInt glyph = 0;
        // Glyph 0 marks the end of the character map. `emplace` keeps the first code of a glyph
        // that has several.
        for (FT_ULong code = FT_Get_First_Char(face, &glyph); glyph;
             code = FT_Get_Next_Char(face, code, &glyph))
            search->letters.emplace(glyph, char32_t(code));
    }
    if (face)
        FT_Done_Face(face);
    if (library)
        FT_Done_FreeType(library);
    // By Unicode they tell nothing, whatever stands side by side.
    const bool sorted = std::is_sorted(search->letters.begin(), search->letters.end(),
        [](const auto &a, const auto &b) { return a.second < b.second; });
    // The map runs by glyph number. Glyphs 1 to 3 for c, a, t spell "cat" and are searched; for a,
    // c, t they are in the order of Unicode and are passed over.
    for (const auto &letter : search->letters)
        if (!sorted)
            search->add(int(letter.second));
    check(ctx, search);
}

// ---- PDF ----

// Those of the format itself are no secrets.
void checkName(fz_context *ctx, pdf_obj *name, Search *search)
{
    // The library keeps the names it knows, such as Type or Font, as small constants instead of
    // pointers to objects, so this comparison finds them.
    if (name < PDF_LIMIT)
        return;
    const char *const text = pdf_to_name(ctx, name);
    search->addUtf8(text, text + strlen(text));
    check(ctx, search);
}

// Strings under these keys are shown to readers or read aloud, so short whole words count there
// too.
bool isForPeople(const char *key)
{
    static const std::set<std::string_view> keys = { "Title", "Author", "Subject", "Keywords", "Contents",
        "T", "TU", "V", "Subj", "Alt", "ActualText", "E", "Desc", "F", "UF" };
    return keys.count(key);
}

// `key` is the dictionary key that the value stands under. Arrays pass it on, so a string in an
// array under V is still judged as V.
void checkStrings(fz_context *ctx, pdf_obj *object, Search *search, const char *key = "", int depth = 0)
{
    const int most = 64;
    if (pdf_is_name(ctx, object))
        return checkName(ctx, object, search);
    if (pdf_is_string(ctx, object)) {
        const char *const text = pdf_to_text_string(ctx, object);
        search->addUtf8(text, text + strlen(text));
        return isForPeople(key) ? checkWords(ctx, search) : check(ctx, search);
    }
    // `checkPdf` visits each object by its number, so references need not be followed, and
    // following them could go round in circles. A name or string behind one has been read above,
    // with the key that it serves.
    if (pdf_is_indirect(ctx, object) || depth == most)
        return;
    for (int i = 0; i < pdf_array_len(ctx, object); ++i)
        checkStrings(ctx, pdf_array_get(ctx, object, i), search, key, depth + 1);
    for (int i = 0; i < pdf_dict_len(ctx, object); ++i) {
        pdf_obj *const name = pdf_dict_get_key(ctx, object, i);
        // Keys are names as well, and a program may have made them from words.
        checkName(ctx, name, search);
        checkStrings(ctx, pdf_dict_get_val(ctx, object, i), search, pdf_to_name(ctx, name), depth + 1);
    }
}

bool isAttached(fz_context *ctx, pdf_obj *stream)
{
    return pdf_name_eq(ctx, pdf_dict_get(ctx, stream, PDF_NAME(Type)), PDF_NAME(EmbeddedFile))
        || strchr(pdf_to_name(ctx, pdf_dict_get(ctx, stream, PDF_NAME(Subtype))), '/'); // "text/plain"
}

void checkStream(fz_context *ctx, pdf_document *pdf, int number, pdf_obj *object, Search *search)
{
    const bool picture = pdf_name_eq(ctx, pdf_dict_get(ctx, object, PDF_NAME(Subtype)), PDF_NAME(Image));
    // Pictures are taken as stored: decoding would give pixels and lose what is written in a
    // photo's header.
    kw_with(ctx,
        picture ? pdf_load_raw_stream_number(ctx, pdf, number) : pdf_load_stream_number(ctx, pdf, number),
        fz_drop_buffer, [=](fz_buffer *bytes) {
            const char *const from = reinterpret_cast<char *>(bytes->data);
            const size_t head = 64 << 10; // of a photo, where others write
            if (isFile(bytes) || isAttached(ctx, object))
                return checkAttached(ctx, bytes, search);
            search->addUtf8(from, from + (picture ? std::min(bytes->len, head) : bytes->len));
            check(ctx, search);
            // The heads of TrueType and OpenType fonts. The bytes were searched as text above;
            // this adds the order of the glyphs.
            if (bytes->len > 4 && (!memcmp(from, "\0\1\0\0", 4) || !memcmp(from, "OTTO", 4)))
                checkFont(ctx, bytes, search);
        });
}

// Takes the letters in the order in which the page draws them. A word that the content splits over
// several strings, or writes in a font's own codes, comes together here.
void checkPage(fz_context *ctx, fz_document *file, int page, Search *search)
{
    kw_with_new<kw_letters>(ctx, [=](kw_letters *letters) {
        kw_with(ctx, kw_new_letter_device(ctx, letters), fz_drop_device, [=](fz_device *device) {
            kw_with(ctx, fz_load_page(ctx, file, page), fz_drop_page,
                [=](fz_page *loaded) { fz_run_page(ctx, loaded, device, fz_identity, nullptr); });
            // Before the letters are used, so that the device has handed over all it has.
            fz_close_device(ctx, device);
        });
        for (const kw_letter &letter : letters->all)
            search->add(letter.code);
    });
    checkWords(ctx, search);
}

void checkPdf(fz_context *ctx, fz_stream *file, Search *search)
{
    kw_with(ctx, pdf_open_document_with_stream(ctx, file), pdf_drop_document, [=](pdf_document *pdf) {
        pdf_needs_password(ctx, pdf); // one that only forbids something opens without
        // Pages first, as they are read, then each object by number. Number 0 heads the list of
        // free ones and is left out.
        for (int page = 0; page < pdf_count_pages(ctx, pdf); ++page)
            checkPage(ctx, &pdf->super, page, search);
        for (int number = 1; number < pdf_xref_len(ctx, pdf); ++number) {
            const char type = pdf_get_xref_entry(ctx, pdf, number)->type;
            // Objects in use lie in the file itself or in an object stream; the other entries have
            // nothing to load.
            if (type != 'n' && type != 'o')
                continue;
            kw_with(ctx, pdf_load_object(ctx, pdf, number), pdf_drop_obj, [=](pdf_obj *object) {
                checkStrings(ctx, object, search);
                if (pdf_obj_num_is_stream(ctx, pdf, number))
                    checkStream(ctx, pdf, number, object, search);
            });
        }
        // The trailer has no number, so the loop doesn't meet it.
        checkStrings(ctx, pdf_trailer(ctx, pdf), search);
    });
}

// ---- packages and texts ----

// Of one element, unless it names a part of the package.
void checkWordsOf(fz_context *ctx, std::string_view text, Search *search)
{
    // A text like "Res/a.png" is skipped as words only; `checkText` still adds it to the joined
    // text.
    if (text.find_first_of("./") != text.npos)
        return;
    // `check` empties the text, so what was joined from earlier elements is set aside and put back
    // afterwards.
    std::u32string *const before = new std::u32string;
    before->swap(search->text);
    search->addUtf8(text.data(), text.data() + text.size());
    fz_try(ctx) checkWords(ctx, search);
    fz_always(ctx)
    {
        search->text.swap(*before);
        // Brings back the length but not the marks. That is enough, as the joined text is not
        // searched for whole words.
        search->opens.resize(search->text.size());
        delete before;
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

// Letters may stand apart, each with its own tags: once without these, once with them.
void checkText(fz_context *ctx, const fz_buffer *bytes, Search *search)
{
    const char *const from = reinterpret_cast<char *>(bytes->data), *const end = from + bytes->len;
    if (bytes->len && *from == '<') {
        // Takes what stands between the tags: "<t>ab</t><t>cd</t>" is checked as "ab" and as "cd",
        // and then once as "abcd".
        for (const char *at = from; at < end;) {
            const char *const tag = std::find(at, end, '<');
            checkWordsOf(ctx, std::string_view(at, size_t(tag - at)), search);
            search->addUtf8(at, tag);
            at = std::find(tag, end, '>');
            // Steps behind the ">", unless a tag is never closed and the end is reached already.
            at += at < end;
        }
        check(ctx, search);
    }
    // Everything as it stands, which also covers the values of attributes.
    search->addUtf8(from, end);
    check(ctx, search);
}

// Words, pictures and fonts, of which a package is made.
bool isPart(const fz_buffer *part)
{
    // Heads with zero bytes need their length, as a plain literal would end at the first zero.
    static const std::string_view heads[] = { "<", "\xef\xbb\xbf<", "\x89PNG", "\xff\xd8", "GIF8", "BM",
        "II*", "MM", "OTTO", { "\0\1\0\0", 4 }, { "\0\0\0\fjP", 6 }, "true" };
    const std::string_view bytes(reinterpret_cast<char *>(part->data), part->len);
    // `substr` gives less for a part that is shorter than the head, so the two differ and nothing
    // is read past its end.
    return std::any_of(std::begin(heads), std::end(heads),
        [=](std::string_view head) { return bytes.substr(0, head.size()) == head; });
}

void checkPackage(fz_context *ctx, fz_stream *file, Search *search)
{
    kw_with(ctx, fz_open_zip_archive_with_stream(ctx, file), fz_drop_archive, [=](fz_archive *package) {
        for (int i = 0; i < fz_count_archive_entries(ctx, package); ++i) {
            const char *const name = fz_list_archive_entry(ctx, package, i);
            // The names of the entries can tell something as well and are searched by themselves.
            search->addUtf8(name, name + strlen(name));
            check(ctx, search);
            kw_with(ctx, fz_read_archive_entry(ctx, package, name), fz_drop_buffer, [=](fz_buffer *part) {
                // Whatever has no known head is treated as a file inside the file, where an error
                // in reading doesn't end the search.
                if (!isPart(part))
                    return checkAttached(ctx, part, search);
                checkText(ctx, part, search);
                const char *const bytes = reinterpret_cast<char *>(part->data);
                if (part->len > 4 && (!memcmp(bytes, "\0\1\0\0", 4) || !memcmp(bytes, "OTTO", 4)))
                    checkFont(ctx, part, search);
            });
        }
    });
}

void checkFile(fz_context *ctx, fz_stream *file, Search *search)
{
    // Zeros, so that a file of fewer than four bytes matches none of the heads.
    unsigned char head[4] = {};
    fz_seek(ctx, file, 0, SEEK_SET);
    fz_read(ctx, file, head, sizeof head);
    // Back to the start, as the readers below need the file from its first byte.
    fz_seek(ctx, file, 0, SEEK_SET);
    if (!memcmp(head, "%PDF", 4))
        checkPdf(ctx, file, search);
    else if (!memcmp(head, "PK", 2))
        checkPackage(ctx, file, search);
    else
        kw_with(ctx, fz_read_all(ctx, file, 1 << 16), fz_drop_buffer, [=](const fz_buffer *text) {
            checkText(ctx, text, search);
            // Only for a file inside another one.
            if (search->depth)
                checkOtherCodes(ctx, text, search);
        });
}

// A single word that a mask covers as a whole is looked for in what people read.
bool isWord(const std::u32string &run) { return run.size() >= 5; }

// Unless it says nothing, or a page shows it all the same: it may stand once more beside a mask.
void addSecret(fz_context *ctx, const kw_covered_text &covered, const std::u32string &run, bool isWhole,
    kw_secrets *secrets)
{
    // "smith" has five letters where 12 are asked, so it is kept only if it was covered as a
    // whole; "anna" is too short even then.
    if (run.size() < leastOf(run) && !(isWhole && isWord(run)))
        return;
    kw_with_new<std::string>(ctx, [&](std::string *text) {
        *text = utf8(run);
        const auto isHidden = [&](kw_text_pages where) {
            return kw_tells_covered(ctx, covered, where, text->c_str());
        };
        // `kw_tells_covered` has to agree for programs and for each masked page by itself. With no
        // masked page the second part holds at once.
        if (isHidden(kw_for_programs)
            && std::all_of(covered.masked.begin(), covered.masked.end(), [&](int page) {
                   return isHidden({ page, page });
               }))
            secrets->insert(run);
    });
}

// Too much for some who read them, whatever they came from.
bool isLarge(int64_t width, int64_t height) { return width * height > 1 << 26; }

// Looks at entries below "/Res/" except those that begin with "font_". One that cannot be opened
// as a picture counts as large, so that the document is drawn rather than passed over.
bool hasLargePicture(fz_context *ctx, fz_archive *package)
{
    for (int i = 0; i < fz_count_archive_entries(ctx, package); ++i) {
        const char *const name = fz_list_archive_entry(ctx, package, i), *const file = strstr(name, "/Res/");
        if (!file || !strncmp(file, "/Res/font_", 10))
            continue;
        bool is = true; // unless its first bytes say otherwise
        fz_var(is);
        fz_try(ctx)
            kw_with(ctx, fz_read_archive_entry(ctx, package, name), fz_drop_buffer, [&](fz_buffer *bytes) {
                kw_with(ctx, fz_new_image_from_buffer(ctx, bytes), fz_drop_image,
                    [&](fz_image *image) { is = isLarge(image->w, image->h); });
            });
        fz_catch(ctx) { }
        if (is)
            return true;
    }
    return false;
}

bool hasLargePicture(fz_context *ctx, pdf_document *pdf, int page)
{
    pdf_obj *const drawings = pdf_dict_getp(ctx, pdf_lookup_page_obj(ctx, pdf, page), "Resources/XObject");
    for (int i = 0; i < pdf_dict_len(ctx, drawings); ++i) {
        pdf_obj *const one = pdf_dict_get_val(ctx, drawings, i);
        // The sizes come from the dictionary, so nothing is decoded. 8192 by 8192 is exactly the
        // limit and not yet large; the product is made in 64 bits and cannot overflow.
        if (isLarge(
                pdf_dict_get_int(ctx, one, PDF_NAME(Width)), pdf_dict_get_int(ctx, one, PDF_NAME(Height))))
            return true;
    }
    return false;
}

void readPictures(fz_context *ctx, fz_document *written)
{
    pdf_document *const pdf = pdf_document_from_fz_document(ctx, written);
    const ofd_document *const ofd = ofd_document_from_fz_document(written);
    // A package is judged as a whole: without a large picture no page is drawn, with one all are,
    // as the entries don't say which page shows them. A PDF is judged page by page below.
    const int count = ofd && !hasLargePicture(ctx, ofd->archive) ? 0 : fz_count_pages(ctx, written);
    for (int i = 0; i < count; ++i)
        if (!pdf || hasLargePicture(ctx, pdf, i))
            kw_with(ctx, fz_load_page(ctx, written, i), fz_drop_page,
                [&](fz_page *page) { fz_drop_display_list(ctx, kw_record_whole_page(ctx, page)); });
}

} // namespace

void kw_add_secrets(
    fz_context *ctx, fz_document *source, const std::vector<int> &pages, kw_secrets *secrets, bool paper)
{
    const size_t longest = 16;
    // Without masks nothing is covered, and the search for covered text is spared unless `paper`
    // asks for it.
    if (!paper && !kw_any_masked(ctx, source))
        return;
    kw_with_new<kw_covered_text>(ctx, [&](kw_covered_text *covered) {
        kw_find_covered_text(ctx, source, pages, covered, paper);
        for (const std::u32string &word : covered->words)
            addSecret(ctx, *covered, word, true, secrets);
        kw_with_new<std::u32string>(ctx, [&](std::u32string *run) {
            for (size_t at = 0, end; at < covered->letters.size(); at = end + 1) {
                // The last line has no break behind it, so `find` gives its largest value and the
                // end of the letters is taken.
                end = std::min(covered->letters.find(U'\n', at), covered->letters.size());
                // A line of 40 letters is looked for as 16, 16 and 8, so a part of it that is left
                // is found too. Only a line that fits in one piece counts as whole; the 8 must be
                // long enough for `leastOf`.
                for (size_t from = at; from < end; from += longest) {
                    *run = covered->letters.substr(from, std::min(longest, end - from));
                    addSecret(ctx, *covered, *run, from == at && from + run->size() == end, secrets);
                }
            }
        });
    });
}

void kw_read_back(fz_context *ctx, fz_output *written, const kw_secrets &secrets)
{
    if (secrets.empty())
        return;
    // Bytes still held by the output would be missing from the stream that is made of it.
    fz_flush_output(ctx, written);
    kw_with(ctx, fz_stream_from_output(ctx, written), fz_drop_stream,
        [&](fz_stream *file) { kw_read_back(ctx, file, secrets); });
}

void kw_read_back(fz_context *ctx, fz_stream *file, const kw_secrets &secrets)
{
    if (secrets.empty())
        return;
    kw_with_new<Search>(ctx, [&](Search *search) {
        // No empty secret can be here, as `addSecret` keeps none below two letters, so the first
        // letter exists.
        for (const std::u32string &secret : secrets)
            search->begins[secret[0]].push_back(&secret);
        checkFile(ctx, file, search);
    });
}

void kw_read_pictures_back(fz_context *ctx, fz_output *written, bool package)
{
    fz_flush_output(ctx, written);
    const auto open = [=](fz_stream *file) {
        return package ? &ofd_open_document_with_stream(ctx, file, 0)->super
                       : &pdf_open_document_with_stream(ctx, file)->super;
    };
    kw_with(ctx, fz_stream_from_output(ctx, written), fz_drop_stream, [&](fz_stream *file) {
        // Inside the stream's own scope, because the document reads from it and has to be dropped
        // first.
        kw_with(ctx, open(file), fz_drop_document, [&](fz_document *doc) { readPictures(ctx, doc); });
    });
}

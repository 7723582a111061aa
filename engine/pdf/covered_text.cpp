/*
 * Finds out which letters the masks of a document cover, and stars them out where other text
 * repeats them. kw_find_covered_text comes first: it fills the record with the letters, words,
 * edges and pictures below masks and sorts the places of the letters for quick search.
 * kw_hide_covered folds a text by the same rules, looks for runs that are covered somewhere, and
 * hides those that the pages taken along do not show openly. kw_tells_covered and kw_draws_covered
 * get their answers by hiding in a copy. What a page shows is read when first asked for and
 * remembered in the record.
 */
#include "engine/pdf/covered_text.h"

#include "engine/fitz/errors.h"
#include "engine/mupdf/time_limit.h"
#include "engine/ofd/read/open.h"
#include "engine/pdf/letters.h"
#include "engine/pdf/masks.h"
#include "engine/pdf/text.h"
#include "engine/pdf/whole_page.h"
#include "engine/records/find.h"
#include "engine/records/right_to_left.h"
#include "engine/records/text.h"

#include <algorithm>
#include <cctype>
#include <cmath>
#include <cstring>
#include <mupdf/ucdn.h>

namespace {

// The range is tested first because isdigit is defined for the values of an unsigned char and EOF
// alone.
bool isDigit(char32_t letter) { return letter < 0x80 && isdigit(int(letter)); }

// Takes in all from U+3000 up, so kana and Hangul syllables count, too.
bool isChinese(char32_t letter) { return letter >= 0x3000; }

// ---- what the pages say ----

// Runs `read(page)`; a scanned page says in its unseen text what it shows.
template <class Read> void readPage(fz_context *ctx, fz_document *source, int number, const Read &read)
{
    // The flag belongs to the document, not to the page, so it has to be set before the page loads
    // and put back even when reading raises; later readers would get the unseen text otherwise.
    ofd_document *const package = ofd_document_from_fz_document(source);
    const int flags = package ? package->run_flags : 0;
    if (package)
        package->run_flags |= RUN_UNSEEN_TEXT;
    fz_try(ctx) kw_with(ctx, fz_load_page(ctx, source, number - 1), fz_drop_page, read);
    fz_always(ctx)
    {
        if (package)
            package->run_flags = flags;
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

// `super` has to stand first: MuPDF hands back a pointer to it, which is cast to the whole.
struct PageDevice {
    fz_device super;
    const std::vector<fz_rect> *masks;
    bool isPictureCovered;
};

void lookAtPicture(fz_device *super, fz_matrix ctm)
{
    PageDevice *device = reinterpret_cast<PageDevice *>(super);
    // A picture fills the unit square before its matrix, so this is the box around where it lands;
    // a turned picture counts with the whole box. One that touches a mask is enough for the page.
    device->isPictureCovered |= !kw_is_beside_masks(*device->masks, fz_transform_rect(fz_unit_rect, ctm));
}

bool isPictureCovered(fz_context *ctx, fz_display_list *list, const std::vector<fz_rect> &masks)
{
    PageDevice *own = fz_new_derived_device(ctx, PageDevice);
    own->masks = &masks;
    own->super.fill_image = [](fz_context *, fz_device *device, fz_image *, fz_matrix ctm, float,
                                fz_color_params) { lookAtPicture(device, ctm); };
    own->super.fill_image_mask = [](fz_context *, fz_device *device, fz_image *, fz_matrix ctm,
                                     fz_colorspace *, const float *, float,
                                     fz_color_params) { lookAtPicture(device, ctm); };
    return kw_with(ctx, &own->super, fz_drop_device, [=](fz_device *device) {
        fz_run_display_list(ctx, list, device, fz_identity, fz_infinite_rect, nullptr);
        fz_close_device(ctx, device);
        // Taken before the device is dropped, since `own` goes with it.
        return own->isPictureCovered;
    });
}

// Runs `draw(device)` and `add(letter)` for what it draws.
template <class Draw, class Add> void readLetters(fz_context *ctx, const Draw &draw, const Add &add)
{
    kw_with_new<kw_letters>(ctx, [&](kw_letters *letters) {
        kw_with(ctx, kw_new_letter_device(ctx, letters), fz_drop_device, [&](fz_device *device) {
            draw(device);
            fz_close_device(ctx, device);
        });
        std::for_each(letters->all.begin(), letters->all.end(), add);
        // Most programs draw from the left what is read from the right.
        for (const kw_letter_line &line : letters->lines) {
            const kw_letter *const first = &letters->all[line.first], *end = letters->all.data() + line.end;
            // Such a line is given a second time, backwards, so its letters are there in both
            // orders and a text matches in either.
            if (std::any_of(first, end,
                    [](const kw_letter &letter) { return ofd_reading_direction(letter.code) < 0; }))
                for (const kw_letter *sign = end; sign != first; end = sign) {
                    // Letters marked `further` stay behind the one that they follow: A, B, C with
                    // C marked come out as B, C, A.
                    while (--sign != first && sign->further) { }
                    std::for_each(sign, end, add);
                }
        }
    });
}

void dropMasks(fz_context *, std::vector<fz_rect> *masks) { delete masks; }

// This one point decides whether a letter is covered, so a mask that only grazes it leaves it
// open.
fz_point middleOf(const kw_letter &letter)
{
    const fz_rect box = letter.box();
    return { (box.x0 + box.x1) / 2, (box.y0 + box.y1) / 2 };
}

// A word while it is read: Latin letters and digits up to a blank or a sign, Chinese letters up to the edge
// of a mask, too.
struct Word {
    std::u32string letters;
    size_t covered = 0; // of them
    kw_letter last = {};
    bool wasCovered = false;

    // `more` is what the letter folds to, nothing for a blank or a sign, which therefore ends the
    // word. So does a gap in either direction, such as the step to a new line.
    void add(const kw_letter &letter, const std::u32string &more, bool isCovered, kw_covered_text *to)
    {
        const fz_point step = { letter.from.x - last.to.x, letter.from.y - last.to.y };
        const bool goesOn = !letters.empty() && !more.empty() && isChinese(more[0]) == isChinese(letters[0])
            && (isCovered == wasCovered || !isChinese(more[0]))
            && std::hypot(step.x, step.y) < ofd_word_gap(last.code, letter.code, 0) * letter.size;
        if (!goesOn)
            end(to);
        letters += more;
        covered += isCovered ? more.size() : 0;
        last = letter;
        wasCovered = isCovered;
    }
    void end(kw_covered_text *to)
    {
        // More than half has to be covered: 3 letters of 5 are enough, 2 of 4 are not. An empty
        // word never passes.
        if (covered * 2 > letters.size())
            to->words.insert(letters);
        letters.clear();
        covered = 0;
    }
};

// The letters below the masks, and where they go on beside them.
void addLettersBelow(
    fz_context *ctx, fz_display_list *list, const std::vector<fz_rect> &masks, kw_covered_text *covered)
{
    std::u32string &letters = covered->letters;
    bool wasCovered = false;
    char32_t latest = 0;
    // Each letter is folded onto the end of `letters` first, so that the word and the edges see
    // the folded form, and is taken back below if it lies open. Blanks end a word but leave
    // nothing in `letters`, so covered text is found with or without them.
    const auto add = [&](const kw_letter &letter, Word *word) {
        const bool isCovered = ofd_is_covered(masks, middleOf(letter));
        const size_t place = letters.size();
        if (letter.code != ' ')
            kw_add_letters(&letters, letter.code);
        word->add(letter, letters.substr(place), isCovered, covered);
        if (letter.code == ' ')
            return;
        const char32_t next = place < letters.size() ? letters[place] : 0;
        // Remembers the two letters on either side of a mask's border, in reading order: with "th"
        // of "smith" covered, i and t. Pairs with a digit are left out.
        if (isCovered != wasCovered && !isDigit(latest) && !isDigit(next))
            covered->edges.insert({ latest, next });
        latest = next;
        wasCovered = isCovered;
        // The line break in place of an open letter keeps covered letters on both sides of it from
        // reading as one run.
        if (!isCovered)
            letters.replace(place, letters.npos, 1, U'\n');
    };
    kw_with_new<Word>(ctx, [&](Word *word) {
        readLetters(
            ctx,
            [=](fz_device *device) {
                fz_run_display_list(ctx, list, device, fz_identity, fz_infinite_rect, nullptr);
            },
            [&](const kw_letter &letter) { add(letter, word); });
        // No letter follows the last word to end it.
        word->end(covered);
    });
}

void addCovered(fz_context *ctx, fz_page *page, int number, kw_covered_text *covered)
{
    kw_with(ctx, kw_new_masks(ctx, page, covered->paper), dropMasks, [=](const std::vector<fz_rect> *masks) {
        // The page was only a candidate until now; without masks it must not enter `masked`, as
        // that would keep it from vouching for what it shows.
        if (masks->empty())
            return;
        covered->masked.insert(number);
        // Recorded once and played twice, for the pictures and for the letters.
        kw_with(ctx, kw_record_whole_page(ctx, page), fz_drop_display_list, [=](fz_display_list *list) {
            if (isPictureCovered(ctx, list, *masks))
                covered->pictures.insert(number);
            addLettersBelow(ctx, list, *masks, covered);
        });
    });
}

// Whether the page shows that in the file that it goes to.
bool shows(fz_context *ctx, const kw_covered_text &covered, int number, const std::u32string &said)
{
    if (!covered.pages.count(number))
        return false;
    // The entry is made before the page is read, so a page that fails is not read again: the
    // letters that came until then stand for it. Fewer known letters mean that more gets hidden,
    // not less.
    const auto [place, isNew] = covered.read.try_emplace(number);
    std::u32string *const letters = &place->second;
    fz_try(ctx)
    {
        if (isNew)
            readPage(ctx, covered.source, number, [&](fz_page *page) {
                // Those for the screen are left out as it runs.
                kw_with(ctx, covered.paper ? kw_new_masks(ctx, page, true) : nullptr, dropMasks,
                    [=](const std::vector<fz_rect> *masks) {
                        readLetters(
                            ctx,
                            [=](fz_device *device) {
                                kw_run_page_out(ctx, page, device, fz_identity, true, true, true);
                            },
                            [=](const kw_letter &letter) {
                                // On paper the letters below masks do not count as shown.
                                if (!masks || !ofd_is_covered(*masks, middleOf(letter)))
                                    kw_add_letters(letters, letter.code);
                            });
                    });
            });
    }
    fz_catch(ctx)
    {
        // An abort and a lack of memory end the whole work; other errors cost only the rest of
        // this page.
        if (fz_caught(ctx) == FZ_ERROR_ABORT || fz_caught(ctx) == FZ_ERROR_MEMORY)
            fz_rethrow(ctx);
        fz_warn(ctx, "what page %d says is not known: %s", number, fz_caught_message(ctx));
    }
    return letters->find(said) != std::u32string::npos;
}

bool isShownAnywhere(fz_context *ctx, const kw_covered_text &covered, const std::u32string &said)
{
    const auto [known, isNew] = covered.shown.try_emplace(said);
    // Pages with masks do not vouch here, even for what they show elsewhere; kw_hide_covered asks
    // `shows` itself about the page that a text belongs to. The answer is kept for each run of
    // letters.
    if (isNew)
        known->second = std::any_of(covered.pages.begin(), covered.pages.end(),
            [&](int page) { return !covered.masked.count(page) && shows(ctx, covered, page, said); });
    return known->second;
}

// ---- what another text says of it ----

const size_t longest = 20; // letters that are looked for at once

// How many letters from there are covered somewhere, too.
size_t countCovered(const kw_covered_text &covered, const std::u32string &said, size_t first)
{
    // `order` has the places in `letters` sorted by what follows them, so the best match stands
    // right before or at the point where `said` would be sorted in. With "tom" and "ann" covered,
    // "tomas" gives 3.
    const std::u32string &letters = covered.letters;
    const auto place = std::lower_bound(covered.order.begin(), covered.order.end(), first,
        [&](size_t one, size_t other) { return letters.compare(one, longest, said, other, longest) < 0; });
    size_t most = 0; // one of its neighbours has the most in common
    for (auto near = place - (place != covered.order.begin()); near != covered.order.end() && near <= place;
         ++near) {
        size_t same = 0;
        // At the end of `letters` the string gives 0, which ends the match before it could run
        // over.
        while (same < longest && first + same < said.size() && said[first + same] == letters[*near + same])
            ++same;
        most = std::max(most, same);
    }
    return most;
}

struct Said {
    std::u32string all, run;
    // For each letter of `all`, the byte in the text where its sign begins. Letters folded from
    // one sign share a place.
    std::vector<char *> places;
};

// Whether a word in other than Chinese letters goes on there.
bool isInWord(const Said &said, size_t at)
{
    const auto isSpelt = [&](size_t i) { return !isChinese(said.all[i]) && !isDigit(said.all[i]); };
    int code = 0;
    // The sign before has to reach up to this one: a blank or a mark between them, which folding
    // dropped, leaves a gap. Two letters from one sign pass, as their places are equal.
    return at > 0 && at < said.all.size() && isSpelt(at - 1) && isSpelt(at)
        && said.places[at - 1] + fz_chartorune(&code, said.places[at - 1]) >= said.places[at];
}

const size_t longWord = 6; // shorter ones stand by chance within others, and in what programs read

// One Chinese letter tells nothing, nor do two others or a short number.
bool isTelling(const std::u32string &run, bool isPart)
{
    // Two Chinese letters pass, and so do "abc" and "1234", but not "ab" or "123". As a part, a
    // run of other letters needs six.
    const auto chinese = std::count_if(run.begin(), run.end(), isChinese);
    const size_t least = isPart ? longWord : std::any_of(run.begin(), run.end(), isDigit) ? 4 : 3;
    return chinese > 1 || run.size() >= least;
}

// Whether the page goes on so from below a mask, or to there: often one letter of a name is covered, no more.
bool isEdge(const kw_covered_text &covered, const std::u32string &said, size_t at)
{
    return at > 0 && at < said.size() && covered.edges.count({ said[at - 1], said[at] });
}

// These letters with the rest of a number at their ends: others have the same digits within them.
std::u32string withWholeNumbers(const std::u32string &said, size_t first, size_t end)
{
    // From "34" in "tel12345" this makes "12345", so a page has to show the whole number to vouch
    // for it.
    while (first > 0 && isDigit(said[first - 1]) && isDigit(said[first]))
        --first;
    while (end < said.size() && isDigit(said[end - 1]) && isDigit(said[end]))
        ++end;
    return said.substr(first, end - first);
}

// Stands in for bytes that go. They are taken out when the whole text is done, since the places
// point into it until then.
const char gone = 1;

void hideLetter(char *at)
{
    // The first byte becomes the star and the continuation bytes of UTF-8 are marked, so a sign of
    // three bytes ends up as one star and the text never grows. A second call for the same sign
    // finds no continuation bytes and changes nothing more.
    for (*at = '*'; (*++at & 0xc0) == 0x80;)
        *at = gone;
}

} // namespace

void kw_add_letters(std::u32string *letters, int code)
{
    const auto isMark = [](uint32_t one) {
        return ucdn_get_general_category(one) == UCDN_GENERAL_CATEGORY_MN;
    };
    int folded[ofd_most_folded];
    for (int i = 0, count = ofd_folded_letters(code, folded); i < count; ++i) {
        uint32_t letter = uint32_t(folded[i]), rest = 0, mark = 0;
        // Takes accents off one by one: é becomes e. It goes on only while the second part is a
        // mark, so a Hangul syllable, which is made up of letters, stays whole.
        while (ucdn_decompose(letter, &rest, &mark) && isMark(mark))
            letter = rest;
        // UCDN numbers punctuation, symbols and blanks after the numbers, so they drop out here:
        // "A-1" and "A 1" give the same letters.
        if (ucdn_get_general_category(letter) <= UCDN_GENERAL_CATEGORY_NO && !isMark(letter)) // else a sign
            *letters += char32_t(letter);
    }
}

void kw_find_covered_text(
    fz_context *ctx, fz_document *source, const std::vector<int> &pages, kw_covered_text *covered, bool paper)
{
    *covered = { source, paper, { pages.begin(), pages.end() }, {}, {}, {}, {}, {}, {}, {}, {} };
    // Goes through all pages of the source, taken or not: a text that comes along may repeat what
    // is covered on a page that stays behind.
    for (int number = 1; number <= fz_count_pages(ctx, source); ++number)
        if (kw_may_be_masked(ctx, source, number))
            readPage(ctx, source, number, [=](fz_page *page) { addCovered(ctx, page, number, covered); });
    const std::u32string &letters = covered->letters;
    for (size_t at = 0; at < letters.size(); ++at)
        covered->order.push_back(at);
    // Sorts by at most `longest` letters, the same limit that countCovered searches with; the two
    // have to agree. `letters` must not change afterwards, as `order` holds places in it.
    std::sort(covered->order.begin(), covered->order.end(),
        [&](size_t one, size_t other) { return letters.compare(one, longest, letters, other, longest) < 0; });
}

// Changes the text in place and tells whether anything was hidden; null, or a document without
// masks, gives false. From each letter on, the longest covered run is cut back to the end of a
// word, judged together with its open neighbours at edges, and starred or passed over.
bool kw_hide_covered(fz_context *ctx, const kw_covered_text &covered, kw_text_pages pages, char *text)
{
    const auto hide = [&](Said *said) {
        for (char *at = text; *at;) {
            int code = 0;
            char *const place = at;
            at += fz_chartorune(&code, at);
            kw_add_letters(&said->all, code);
            said->places.resize(said->all.size(), place);
        }
        // Letters in a covered picture cannot be read. If one lies on these pages, the whole text
        // is taken as a single run that may be covered.
        const auto picture = covered.pictures.lower_bound(pages.first);
        const bool isUnknown = picture != covered.pictures.end() && *picture <= pages.last;
        bool any = false;
        for (size_t first = 0, count = 0; first < said->all.size(); first += count) {
            count = isUnknown ? said->all.size() : countCovered(covered, said->all, first);
            // With "tom" covered, "tomorrow" matches 3 letters, but the word goes on, so the count
            // falls to 0. Runs of six or more stay, as do those that end at an edge.
            while (count && count < longWord && isInWord(*said, first + count)
                && !isEdge(covered, said->all, first + count))
                --count;
            // An edge lends the open letter next to the run. One covered letter of a Chinese name
            // tells nothing alone; with its neighbour there are two, and the run is judged.
            const size_t from = first - isEdge(covered, said->all, first),
                         end = first + count + isEdge(covered, said->all, first + count);
            said->run = said->all.substr(from, count ? end - from : 0);
            // A text without a page of its own has to pass the stricter length, like a run that
            // begins within a word and at no edge.
            bool isHidden = isTelling(said->run, !pages.first || (from == first && isInWord(*said, first)));
            if (isHidden) {
                said->run = withWholeNumbers(said->all, from, end);
                // With a covered picture only the first of these pages can vouch for the text;
                // otherwise any taken page without masks can, too.
                isHidden = !shows(ctx, covered, pages.first, said->run)
                    && (isUnknown || !isShownAnywhere(ctx, covered, said->run));
            }
            // Stars only the run itself, not the neighbours lent by edges. A run that stays moves
            // the search on by one letter, as another may begin within it; a text judged whole is
            // finished either way.
            if (isHidden)
                std::for_each_n(said->places.begin() + long(first), count, hideLetter);
            else if (!isUnknown)
                count = 1;
            any |= isHidden;
        }
        *std::remove(text, text + strlen(text), gone) = 0;
        return any;
    };
    return text && !covered.masked.empty() && kw_with_new<Said>(ctx, hide);
}

bool kw_tells_covered(fz_context *ctx, const kw_covered_text &covered, kw_text_pages pages, const char *text)
{
    // Hiding writes into the text, so the question is put to a copy.
    return kw_with(ctx, fz_strdup(ctx, text), fz_free,
        [&](char *copy) { return kw_hide_covered(ctx, covered, pages, copy); });
}

bool kw_draws_covered(fz_context *ctx, const kw_covered_text &covered, int number)
{
    if (covered.masked.empty() || covered.masked.count(number))
        return false;
    return kw_with_new<std::string>(ctx, [&](std::string *text) {
        const auto add = [=](const kw_letters *letters) {
            // The blank after each line keeps its last word from running into the first word of
            // the next, which isInWord would take for one.
            for (const kw_letter_line &line : letters->lines) {
                for (size_t at = line.first; at < line.end; ++at) {
                    char bytes[FZ_UTFMAX];
                    text->append(bytes, size_t(fz_runetochar(bytes, letters->all[at].code)));
                }
                *text += ' ';
            }
        };
        readPage(ctx, covered.source, number, [=](fz_page *page) {
            fz_cookie cookie = {};
            kw_run_in_time(ctx, &cookie, kw_longest_page, [&] {
                kw_with(
                    ctx, kw_new_letters(ctx, page, &cookie, nullptr, true),
                    [](fz_context *, kw_letters *letters) { delete letters; }, add);
            });
        });
        return kw_tells_covered(ctx, covered, { number, number }, text->c_str());
    });
}

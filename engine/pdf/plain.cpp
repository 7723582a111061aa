/*
 * Tells which pages of a PDF may look different in other programs, by following what draws on them
 * and comparing it with a table of permitted forms. Objects become things in a growing list that
 * is also the queue: looking at one checks its entries, adds what they lead to, and queues its
 * drawing. Drawings are read in rounds, and the resources they name join the list until nothing
 * new turns up. Font letters are checked after these rounds, as their use is gathered from many
 * drawings. At last each verdict spreads to the users, and what stands on a page or the document
 * is reported.
 */
#include "engine/pdf/plain.h"

#include "engine/fitz/errors.h"
#include "engine/fitz/lost_pictures.h"
#include "engine/fitz/progress.h"
#include "engine/fitz/two_shapes.h"
#include "engine/mupdf/color_profile.h"
#include "engine/mupdf/lost_content.h"
#include "engine/mupdf/stored_jpx.h"
#include "engine/mupdf/stored_streams.h"
#include "engine/mupdf/time_limit.h"
#include "engine/pdf/entries.h"
#include "engine/pdf/masks.h"
#include "engine/pdf/plain_words.h"

#include <algorithm>
#include <bitset>
#include <cmath>
#include <cstring>
#include <string_view>
#include <unordered_map>

namespace {

struct Search;

struct Kind {
    std::string_view name;
    const char *words;
    // Of a value: n number, u none below 0, h from 0 to 1, i whole, b yes or no, 1 yes, 0 no, =12@ one of
    // these
    // (@ is 16), /A/B/ one of these names, [4n] so many, [*n] any number of them, [n,b]
    // these, <Kind> such things by their names, Kind one of them, * anything, + the same, but no name that
    // leads nowhere, - nothing; & and, | or. Of an entry: ! it has to be there, ~ other values are only drawn
    // anew. So are entries that aren't named here, but for those that programs write for themselves (annex
    // E).
    const char *entries;
    // With -1 lookAt stops after the entries and the judge. Pictures have -1 too, and are queued
    // by hasSamples instead.
    int drawn = -1;                                         // as which its words are read
    // Runs after the patterns, while `current` is the object, so that it may add further things.
    // Its verdict is noted under the name of the kind, as it belongs to no single key.
    kw_pdf_plainness (Search::*judge)(pdf_obj *) = nullptr; // what no pattern says
};
// The list itself comes after Search, because its rows take the addresses of methods there.
extern const Kind kinds[];

// What the list says of the entry; empty when it does not name it.
std::string_view patternOf(std::string_view entries, std::string_view key, bool *mild)
{
    // A hit counts at the start of the list or after a space or ~, with the colon right behind it
    // or behind one !. In the XObject list, Type is found within FormType:n, but an m stands
    // before it, so the result is empty.
    for (size_t at = entries.find(key); at != entries.npos; at = entries.find(key, at + 1)) {
        // When no colon follows, npos + 1 makes value 0, and the difference below is then neither
        // 1 nor 2.
        const size_t end = at + key.size(), value = entries.find(':', end) + 1;
        *mild = at && entries[at - 1] == '~';
        if ((!at || *mild || entries[at - 1] == ' ') && value - end == 1U + (entries[end] == '!'))
            return entries.substr(value, entries.find(' ', value) - value);
    }
    return {};
}

// An object in one of its parts; used as another kind, it gets a second thing. The pointers are
// borrowed from the document. Adding may move the whole list, so keep an index across it, not a
// reference.
struct Thing {
    pdf_obj *object, *resources; // those that it draws with
    const Kind *kind;
    // Pages count from 1 here. With -1 a thing is not reported itself, but its verdict still
    // reaches its users.
    int page = -1;                // that it stands on by itself; 0: the document
    // It is noted in judgeWords, once the drawing turns out to paint something.
    const char *unseen = nullptr; // here or on paper: what that means for its words
    kw_pdf_drawn drawn = DRAWN_PAGE;
    kw_pdf_plainness what = IS_PLAIN;
    std::string rule = {};
    // Indices into `things`. spread goes along them, from what is used to what uses it.
    std::vector<int> users = {}; // what draws with it
    std::bitset<256> letters = {}; // that are seen of a font
    // Both stay 0 except in pictures that hasSamples measured; a number in `samples` is also how
    // readDrawings and readHere tell a picture from drawing words.
    size_t samples = 0, tags = 0;  // bytes of a picture, and those that tell how its rows are packed
};

// The print flag is set while a view flag keeps it off the screen. A hidden annotation, or one
// with an empty rectangle, is seen in neither place and does not count.
bool isOnPaperAlone(fz_context *ctx, pdf_obj *annot)
{
    const int flags = pdf_dict_get_int(ctx, annot, PDF_NAME(F));
    return (flags & PDF_ANNOT_IS_PRINT) && !(flags & PDF_ANNOT_IS_HIDDEN)
        && (flags & (PDF_ANNOT_IS_NO_VIEW | PDF_ANNOT_IS_TOGGLE_NO_VIEW))
        && !fz_is_empty_rect(pdf_dict_get_rect(ctx, annot, PDF_NAME(Rect)));
}

// Looks at each thing once in each part that it plays.
struct Search {
    fz_context *const ctx;
    pdf_document *const pdf;
    // Leaves out entries that the table does not name, the counting of samples and the later
    // checks of judgeFont. Embedded compact font programs are still looked at.
    const bool only_doubts;
    std::vector<Thing> things = {};
    // The key is the object number times 256 plus the row in `kinds`: object 12 in row 3 gives
    // 3075. More than 256 rows would let keys collide. Direct objects have the number 0 and are
    // not kept here.
    std::unordered_map<uint64_t, int> numbers = {}; // by object and kind
    // It is the user of whatever fits adds, and the picture that hasSamples measures, so lookAt
    // has to set it before calling either.
    int current = 0;                                // thing that is looked at
    std::vector<int> drawings = {};                 // that wait for being read, and what they say
    std::vector<kw_pdf_stored_text> texts = {};
    std::vector<size_t> unusual = {}; // of these
    std::vector<kw_pdf_words> words = {};
    // Counts colour spaces over the whole search, not for each page; judgeColour stops loading
    // them at its limit.
    size_t profiles = 0;
    static constexpr char strange[] = "字体没有说明它的字形";

    // The form of a soft mask has to be a transparency group; without one the mask is not defined.
    kw_pdf_plainness judgeMask(pdf_obj *mask) // 11.6.5.2
    {
        return pdf_is_dict(ctx, get(mask, "G/Group")) ? IS_PLAIN : IS_SEEN_OTHERWISE;
    }

    pdf_obj *get(pdf_obj *object, const char *path) { return pdf_dict_getp(ctx, object, path); }
    bool is(pdf_obj *name, const char *wanted) { return !strcmp(pdf_to_name(ctx, name), wanted); }
    // For a page this may be an array of streams or nothing at all; the other kinds are streams
    // themselves.
    pdf_obj *contentOf(const Thing &thing)
    {
        return thing.drawn == DRAWN_PAGE ? get(thing.object, "Contents") : thing.object;
    }
    // Keeps the worst verdict together with its reason, and the earlier reason on a tie. Verdicts
    // rank by their order in the enum, with IS_PLAIN as zero.
    void note(int thing, kw_pdf_plainness what, const std::string &rule)
    {
        Thing &one = things[size_t(thing)];
        // The rule has to be chosen before the next line raises `what`, or the comparison would no
        // longer see a difference.
        one.rule = what > one.what ? rule : one.rule;
        one.what = std::max(what, one.what);
    }

    // Gives the index of the thing, whether new or known. A user below 0 means that nothing uses
    // it. A known thing just gains a user, and keeps the resources it got from the first one.
    int add(int user, pdf_obj *object, std::string_view kind)
    {
        const Kind *row = kinds;
        // There is no check for the end of the list, so the name must have a row in `kinds`.
        while (row->name != kind)
            ++row;
        // emplace leaves a known number alone and gives back its index, so the result equals
        // `next` exactly when the thing is new. A direct object is new each time it is met.
        const int number = pdf_to_num(ctx, object), next = int(things.size()),
                  thing = number
            ? numbers.emplace(uint64_t(number) << 8 | uint64_t(row - kinds), next).first->second
            : next;
        // A form without resources of its own draws with those of its user. Patterns and fonts do
        // not take them over.
        const bool inherits = user >= 0 && kind != "Pattern" && kind != "Font"; // 7.8.3
        if (thing == next)
            things.push_back({ object, inherits ? things[size_t(user)].resources : nullptr, row });
        if (user >= 0)
            things[size_t(thing)].users.push_back(user);
        return thing;
    }

    // What the value leads to is looked at later.
    bool fits(pdf_obj *value, std::string_view pattern)
    {
        // The & is split first and so binds more loosely than |:
        // ColorSpace&[/CalGray/ICCBased/,*]|/DeviceGray/ wants a colour space that is either such
        // an array or that name.
        for (const char sign : { '&', '|' })
            if (const size_t end = pattern.find(sign); end != pattern.npos) {
                // The left side decides alone when it is true before | or false before &. What it
                // added to the list stays there even if the whole does not fit.
                const bool first = fits(value, pattern.substr(0, end));
                return first == (sign == '|') ? first : fits(value, pattern.substr(end + 1));
            }
        const std::string_view inner = pattern.substr(1, pattern.size() - 2);
        const bool isNumber = pdf_is_number(ctx, value);
        switch (pattern[0]) {
        case '*':
        case '+':
            return true;
        case 'n':
            return isNumber;
        case 'u':
            return isNumber && pdf_to_real(ctx, value) >= 0;
        case 'h':
            return isNumber && pdf_to_real(ctx, value) >= 0 && pdf_to_real(ctx, value) <= 1;
        case 'i':
            return pdf_is_int(ctx, value);
        case 'b':
            return pdf_is_bool(ctx, value);
        case '0':
        case '1':
            // What is not the boolean true counts as false, so 0 also accepts a value of another
            // type.
            return (pdf_to_bool(ctx, value) != 0) == (pattern[0] == '1');
        case '-':
            return false;
        // A whole number is looked up as the character that far behind the digit 0: 8 as 8, 12 as
        // < and 16 as @. The first comparison turns away fractions such as 8.5.
        case '=':
            return isNumber && pdf_to_real(ctx, value) == float(pdf_to_int(ctx, value))
                && pattern.find(char('0' + pdf_to_int(ctx, value))) != pattern.npos;
        case '/': {
            // With slashes on both sides only a full name is found: /Form/ does not match within
            // /FormX/. A value that isn't a name gives two slashes and is refused.
            const std::string name = '/' + std::string(pdf_to_name(ctx, value)) + '/';
            return name != "//" && pattern.find(name) != pattern.npos;
        }
        // All the values are added as the inner kind, whatever their type; lookAt judges them
        // later. Anything but a dictionary has the length 0 and adds nothing.
        case '<':
            for (int i = 0; i < pdf_dict_len(ctx, value); ++i)
                add(current, pdf_dict_get_val(ctx, value, i), inner);
            return pdf_is_dict(ctx, value);
        case '[': {
            // A count or * at the front means one pattern for all elements: [4n] takes exactly
            // four numbers, [*n] also an empty array. Otherwise the patterns stand one by one
            // between commas.
            const bool isRow = inner[0] == '*' || (inner[0] >= '0' && inner[0] <= '9');
            const int length = pdf_array_len(ctx, value);
            bool fit = pdf_is_array(ctx, value) && (!isRow || inner[0] == '*' || length == inner[0] - '0');
            std::string_view left = inner;
            for (int i = 0; i < length && fit; ++i) {
                // For [n,b] the first element gets n and the second b. A third finds nothing left
                // and fails, and a missing second leaves b over, which fails after the loop.
                const std::string_view one = isRow ? inner.substr(1) : left.substr(0, left.find(','));
                left.remove_prefix(std::min(one.size() + 1, left.size()));
                fit = !one.empty() && fits(pdf_array_get(ctx, value, i), one);
            }
            return fit && (isRow || left.empty());
        }
        // Names and direct values become things as well, and their own kind judges them. Only
        // numbers are refused at once.
        default:
            if (!isNumber)
                add(current, value, pattern);
            return !isNumber;
        }
    }

    // Checks one thing against its row: first the entries that must be there, then those that are
    // there, then the judge. At the end it queues a drawing for readDrawings.
    void lookAt(int thing)
    {
        current = thing;
        pdf_obj *const object = things[size_t(thing)].object, *const own = get(object, "Resources");
        const Kind &kind = *things[size_t(thing)].kind;
        const auto odd = [&](kw_pdf_plainness what, const char *key) {
            note(thing, what,
                std::string(kind.words) + "（" + (*key ? key : kind.name.data()) + "）的写法不通用");
        };
        // Has to come before the entries are checked, since add hands these resources on to what
        // it finds. The resources of a page were set by lookAtPage, as they may be inherited.
        if (own && kind.drawn != DRAWN_PAGE)
            things[size_t(thing)].resources = own;
        // Goes from one ! to the next and takes the word before it. In "Type:*
        // S!:/Alpha/Luminosity/ G!:XObject" that gives S, then G.
        for (std::string_view left = kind.entries; left.find('!') != left.npos;
             left.remove_prefix(left.find('!') + 1)) {
            const std::string_view before = left.substr(0, left.find('!'));
            char key[32] = "";
            before.copy(key, sizeof key - 1, before.find_last_of(" ~") + 1);
            if (pdf_is_null(ctx, get(object, key)))
                odd(IS_SEEN_OTHERWISE, key);
        }
        for (int i = 0; i < pdf_dict_len(ctx, object); ++i) {
            pdf_obj *const value = pdf_dict_get_val(ctx, object, i);
            const char *const key = pdf_to_name(ctx, pdf_dict_get_key(ctx, object, i));
            bool mild = false;
            std::string_view pattern = patternOf(kind.entries, key, &mild);
            // The row of the kind comes first, then the entries common to all streams, and * last,
            // so that a row can be stricter than the common list.
            if (pattern.empty() && pdf_is_stream(ctx, object))
                pattern = patternOf(kinds->entries, key, &mild);
            if (pattern.empty())
                pattern = patternOf(kind.entries, "*", &mild);
            // An unnamed entry, or one whose pattern is just +, can at worst be drawn anew, so the
            // search for doubts passes over it.
            if (only_doubts && (pattern.empty() || pattern == "+"))
                continue;
            // Keys with a dot, colon or underscore, or with XX in front, are taken for private
            // ones and may be unknown. References that lead nowhere are let pass in the
            // dictionaries of pages and of the document, but not in their streams.
            const bool isOwn = strpbrk(key, ".:_") || !strncmp(key, "XX", 2),
                       leadsNowhere = pattern != "*" && pdf_is_null(ctx, value);
            // For MuPDF such an entry is there (7.3.10).
            if (leadsNowhere ? things[size_t(thing)].page < 0 || pdf_is_stream(ctx, object)
                             : pattern.empty() && !isOwn)
                odd(IS_DRAWN, key);
            else if (!leadsNowhere && !pattern.empty() && !fits(value, pattern))
                odd(mild ? IS_DRAWN : IS_SEEN_OTHERWISE, key);
        }
        if (const kw_pdf_plainness found = kind.judge ? (this->*kind.judge)(object) : IS_PLAIN)
            odd(found, "");
        if (kind.drawn < 0)
            return;
        // An uncoloured pattern takes its colour from outside, so its words are read by other
        // rules than those of a coloured one.
        const bool isStencil = pdf_dict_get_int(ctx, object, PDF_NAME(PaintType)) == 2;
        things[size_t(thing)].drawn = isStencil ? DRAWN_STENCIL : kw_pdf_drawn(kind.drawn);
        drawings.push_back(thing);
    }

    struct Colours {
        int count;
        bool are_listed; // by their numbers
    };
    // When the space cannot be loaded the count stays 0, which fits no real space. Callers compare
    // with that instead of handling an error.
    Colours coloursOf(pdf_obj *space)
    {
        Colours found = {};
        kw_draw_if_found(ctx, [&] {
            kw_with(ctx, pdf_load_colorspace(ctx, space), fz_drop_colorspace, [&](fz_colorspace *all) {
                found = { fz_colorspace_n(ctx, all), fz_colorspace_is_indexed(ctx, all) != 0 };
            });
        });
        return found;
    }

    // ---- drawings ----

    void lookAtAsked(int thing, const kw_pdf_asked &asked, bool inks)
    {
        const double most = 16; // times as large: so are the errors within a form
        std::string_view kind = asked.list;
        // Looks the name up in the resources of the drawing; a missing dictionary on the way gives
        // null like a missing name.
        pdf_obj *const object = pdf_dict_gets(
            ctx, pdf_dict_gets(ctx, things[size_t(thing)].resources, asked.list), asked.name.c_str());
        const char wrongColour[] = "颜色的数值不符合颜色空间";
        if (pdf_is_null(ctx, object)) {
            // Device spaces need no entry in the resources, so the count comes from the name:
            // DeviceGray 1, DeviceRGB 3, otherwise 4. Other missing names are noted, except for
            // Properties.
            const int numbers = asked.name == "DeviceGray" ? 1 : asked.name == "DeviceRGB" ? 3 : 4;
            const bool isDevice = kind == "ColorSpace" && !asked.name.compare(0, 6, "Device");
            if (isDevice ? asked.use != numbers : kind != "Properties")
                note(thing, IS_DRAWN, isDevice ? wrongColour : "绘图内容用到了文档中没有的资源");
            return;
        }
        // An XObject that is a picture becomes Image or Stencil, and a pattern without a stream is
        // a shading pattern. What remains keeps the name of its resource list, which therefore
        // needs a row in `kinds`.
        kind = is(get(object, "Subtype"), "Image")
            ? pdf_to_bool(ctx, get(object, "ImageMask")) ? "Stencil" : "Image"
            : kind == "Pattern" && !pdf_is_stream(ctx, object) ? "Shades"
                                                               : kind;
        add(thing, object, kind);
        // A coloured pattern has to come without numbers, and an uncoloured one with them; both
        // mixed cases are noted.
        if (kind == "Pattern" && !asked.use != (pdf_dict_get_int(ctx, object, PDF_NAME(PaintType)) != 2))
            note(thing, IS_DRAWN, wrongColour);
        if (inks && (pdf_to_bool(ctx, get(object, "OP")) || pdf_to_bool(ctx, get(object, "op")))) // 8.6.7
            note(thing, IS_DRAWN, "油墨的颜色可能互相叠印");
        // The verdict falls on the drawing that asks, not on the object, since the same form or
        // font may be plain elsewhere.
        if (kind == "XObject" ? asked.use || asked.detail > most
                              : (asked.use < 0 && kind != "Stencil") // 8.7.3.3, 9.3.6 and 9.6.4
                    || (kind == "Font" && asked.use && is(get(object, "Subtype"), "Type3")))
            note(thing, IS_DRAWN, "图形或字形的样子取决于它所在的绘图内容");
        if (kind != "ColorSpace")
            return;
        // The numbers given must be as many as the space has: two for an ICC space of three are
        // noted. A space that is a table also wants `detail` to be 0.
        const Colours all = coloursOf(object);
        if (asked.use != all.count || (all.are_listed && asked.detail != 0))
            note(thing, IS_DRAWN, wrongColour);
    }

    // An array of contents is added piece by piece to the same text. False may leave some pieces
    // in the text, so the caller has to clear it.
    bool addStored(pdf_obj *content, kw_pdf_stored_text *text, bool is_picture)
    {
        bool all = pdf_is_array(ctx, content);
        for (int i = 0; i < pdf_array_len(ctx, content) && all; ++i)
            all = addStored(pdf_array_get(ctx, content, i), text, false);
        return all || kw_pdf_add_stored(ctx, pdf, content, text, is_picture);
    }

    // What only MuPDF can make out. Others may show what is lost here.
    void readHere(size_t drawing)
    {
        const Thing &thing = things[size_t(drawings[drawing])];
        pdf_obj *const content = contentOf(thing);
        if (!content)
            return;
        // For a picture it is enough that as many bytes as its samples come out; it has no words
        // to read.
        if (thing.samples) {
            if (!kw_pdf_has_bytes(ctx, pdf, content, thing.samples))
                note(drawings[drawing], IS_DRAWN, "图片的数据不完整");
            return;
        }
        // Called for its effect alone: what was lost before must not be blamed on this drawing.
        kw_pdf_take_lost();
        fz_stream *const stream = thing.drawn == DRAWN_PAGE ? pdf_open_contents_stream(ctx, pdf, content)
                                                            : pdf_open_stream(ctx, content);
        fz_buffer *const bytes = kw_with(
            ctx, stream, fz_drop_stream, [this](fz_stream *open) { return kw_read_drawing(ctx, open); });
        // Replaces what the quick way in readDrawings may have read, so judgeWords sees one result
        // for each drawing.
        words[drawing] = kw_pdf_read_words(
            { reinterpret_cast<const char *>(bytes->data), bytes->len }, thing.drawn, !only_doubts);
        fz_drop_buffer(ctx, bytes);
        if (kw_pdf_take_lost())
            note(drawings[drawing], IS_DRAWN, "绘图内容不完整");
    }

    void judgeWords(int thing, const kw_pdf_words &said)
    {
        // The pointer is copied because lookAtAsked adds things and may move the list; this is
        // also why the list is indexed anew each time below.
        pdf_obj *const object = things[size_t(thing)].object;
        if (said.fault)
            note(thing, IS_DRAWN, said.fault);
        // For a font program, lost content counts only if changesByChance confirms it. In other
        // drawings it counts at once.
        if (said.lost && (things[size_t(thing)].drawn != DRAWN_FONT || changesByChance(object)))
            note(thing, IS_SEEN_OTHERWISE, "绘图内容会有遗漏或变化");
        if (said.paints > 1 && pdf_to_bool(ctx, get(object, "Group/K"))) // 11.4.6: many readers mix them
            note(thing, IS_DRAWN, "透明组中的图形互相挖空");
        if (said.paints && things[size_t(thing)].unseen)
            note(thing, IS_SEEN_OTHERWISE, things[size_t(thing)].unseen);
        for (const kw_pdf_asked &asked : said.asked)
            lookAtAsked(thing, asked, said.inks);
        // The letters of a font are united over the drawings that show it, which is why lookAtAll
        // checks them only after the last round.
        pdf_obj *const fonts = get(things[size_t(thing)].resources, "Font");
        for (const auto &[name, letters] : said.letters)
            if (pdf_obj *const font = pdf_dict_gets(ctx, fonts, name.c_str()); font && letters.any())
                things[size_t(add(thing, font, "Font"))].letters |= letters;
    }

    // Reads the queued drawings in one go, and the unusual ones again through MuPDF. Judging
    // follows afterwards, as it adds things that the reading must not see half done.
    void readDrawings()
    {
        texts.assign(drawings.size(), {});
        words.assign(drawings.size(), {});
        // An empty text marks a drawing that could not be collected from the stored file; the
        // check below then counts it as unusual.
        for (size_t i = 0; i < drawings.size(); ++i)
            if (!addStored(
                    contentOf(things[size_t(drawings[i])]), &texts[i], things[size_t(drawings[i])].samples))
                texts[i].clear();
        // Notes nothing, and writes only to the `words` of its own index.
        unusual = kw_pdf_find_unusual(pdf->file, texts, [this](size_t i, std::string_view text) {
            const Thing &thing = things[size_t(drawings[i])];
            if (thing.samples)
                return text.size() > thing.samples + thing.tags; // and its end
            // A picture has to unpack to more than its samples and row tags: 10 by 4 pixels in RGB
            // with 8 bits are 120 bytes, with row predictors 4 more, so at least 125 must come.
            words[i] = kw_pdf_read_words(text, thing.drawn, !only_doubts);
            return !texts[i].empty();
        });
        for (const size_t i : unusual)
            readHere(i);
        for (size_t i = 0; i < drawings.size(); ++i)
            judgeWords(drawings[i], words[i]);
        drawings.clear();
    }

    // Whatever draws with something that isn't plain, isn't either.
    void spread()
    {
        // The queue is empty after readDrawings and serves again here, now holding things whose
        // verdict has yet to be passed on.
        std::vector<int> &open = drawings;
        for (size_t i = 0; i < things.size(); ++i)
            if (things[i].what)
                open.push_back(int(i));
        while (!open.empty()) {
            const Thing &from = things[size_t(open.back())];
            open.pop_back();
            // A user comes back into the queue only when its verdict rises. As there are few
            // verdicts, this ends even when forms use each other in a circle. The reason goes
            // along with the verdict.
            for (const int user : from.users)
                if (from.what > things[size_t(user)].what) {
                    note(user, from.what, from.rule);
                    open.push_back(user);
                }
        }
    }

    // ---- what no pattern says ----

    kw_pdf_plainness judgeContent(pdf_obj *content) // 7.8.2
    {
        return pdf_is_stream(ctx, content) ? IS_PLAIN : IS_DRAWN;
    }

    // 7.4: all its samples are there, and all readers unpack them in one way. Photos know theirs.
    bool hasSamples(pdf_obj *picture, pdf_obj *packing)
    {
        // These three packings carry their own size, so no count of bytes is needed. The search
        // for doubts leaves the count out altogether.
        if (only_doubts || !pdf_is_stream(ctx, picture) || is(packing, "DCTDecode")
            || is(packing, "JPXDecode") || is(packing, "JBIG2Decode"))
            return true;
        // The last parameters belong to the last filter, the one that yields the samples.
        pdf_obj *const all = get(picture, "DecodeParms"),
                       *const how = pdf_is_array(ctx, all)
            ? pdf_array_get(ctx, all, pdf_array_len(ctx, all) - 1)
            : all,
                       *const colours = get(picture, "ColorSpace");
        const int predictor = pdf_dict_get_int(ctx, how, PDF_NAME(Predictor)), least = 10; // of those by rows
        const auto number = [=](const char *key) {
            return size_t(std::max(pdf_to_int(ctx, get(picture, key)), 0));
        };
        // Without a colour space a picture is taken to have one bit for each pixel, as a stencil
        // has.
        const size_t bits = colours ? number("BitsPerComponent") * size_t(coloursOf(colours).count) : 1;
        Thing &thing = things[size_t(current)];
        // Makes contentOf give the picture itself; the default would look for its Contents.
        thing.drawn = DRAWN_FORM;
        // From predictor 10 on, each row has one more byte in front that names its way of
        // prediction.
        thing.tags = predictor < least ? 0 : number("Height");
        // Rows are filled up to whole bytes: 10 pixels of 1 bit take 2 bytes, so 4 such rows take
        // 8.
        thing.samples = (number("Width") * bits + 7) / 8 * number("Height");
        if (thing.samples)
            drawings.push_back(current);
        // A picture can fail here and still be queued above; the bytes are then counted all the
        // same. One dictionary of parameters for an array of filters also fails, since it does not
        // say which filter it is for.
        return thing.samples && !is(packing, "ASCII85Decode") && !is(packing, "ASCIIHexDecode")
            && (predictor <= 2 || predictor >= least)
            && !(is(packing, "CCITTFaxDecode") && pdf_dict_get_int(ctx, how, PDF_NAME(K)) >= 0)
            && !(pdf_is_array(ctx, get(picture, "Filter")) && pdf_is_dict(ctx, all));
    }

    // 8.9.5.1
    kw_pdf_plainness judgePicture(pdf_obj *picture)
    {
        const size_t head = 1 << 16;
        pdf_obj *const filters = get(picture, "Filter"), *const decode = get(picture, "Decode");
        // A filter given as a name has no length, so this is -1 and the name itself is the
        // packing. Chains are judged by their last filter.
        const int last = pdf_array_len(ctx, filters) - 1;
        pdf_obj *const packing = last < 0 ? filters : pdf_array_get(ctx, filters, last);
        pdf_obj *const colours = get(picture, "ColorSpace");
        const int bits = pdf_dict_get_int(ctx, picture, PDF_NAME(BitsPerComponent));
        // In a table the samples are places, so with 8 bits the full range is 0 to 255; elsewhere
        // it is 0 to 1.
        const float full = is(pdf_array_get(ctx, colours, 0), "Indexed") ? std::ldexp(1.f, bits) - 1 : 1;
        bool isFull = true; // else readers cut the numbers off otherwise
        for (int i = 0; i < pdf_array_len(ctx, decode); i += 2) {
            const float from = pdf_array_get_real(ctx, decode, i),
                        to = pdf_array_get_real(ctx, decode, i + 1);
            // The sum and the product together allow just the pair 0 and full, in either order: 0
            // 1 and 1 0 pass, 0.2 0.8 has the right sum but a product of 0.16.
            isFull = isFull && from + to == full && from * to == 0;
        }
        // Called before any return because it also queues the picture for the counting of its
        // bytes.
        const bool isWhole = hasSamples(picture, packing);
        if (pdf_to_bool(ctx, get(picture, "ImageMask")))
            return !isFull || is(packing, "JPXDecode") || is(packing, "DCTDecode") ? IS_SEEN_OTHERWISE
                : isWhole                                                          ? IS_PLAIN
                                                                                   : IS_DRAWN;
        pdf_obj *const mask = get(picture, "SMask"); // 11.6.5.2: such a one has the same size
        // Matte means that colours were mixed with the mask beforehand. Undoing this needs one
        // mask value for each pixel, hence the same width and height.
        const bool isOdd = !isFull || !isWhole
            || (get(mask, "Matte")
                && (pdf_objcmp(ctx, get(mask, "Width"), get(picture, "Width"))
                    || pdf_objcmp(ctx, get(mask, "Height"), get(picture, "Height"))));
        const bool isJpeg = is(packing, "DCTDecode");
        if (!isJpeg && !is(packing, "JPXDecode"))
            return !colours || !bits ? IS_SEEN_OTHERWISE : isOdd ? IS_DRAWN : IS_PLAIN;
        const pdf_xref_entry *const place = pdf_get_xref_entry_no_null(ctx, pdf, pdf_to_num(ctx, picture));
        kw_photo photo; // it knows its size and its colours itself
        // With one filter at most, and the stream stored in the file, the first 64 KiB usually
        // hold the header, and the rest need not be read.
        if (last <= 0 && place->stm_ofs)
            photo = kw_with(ctx, pdf_open_raw_stream(ctx, picture), fz_drop_stream, [=](fz_stream *stream) {
                return kw_with(ctx, fz_new_buffer(ctx, head), fz_drop_buffer, [=](fz_buffer *bytes) {
                    bytes->len = fz_read(ctx, stream, bytes->data, head);
                    return kw_read_photo(ctx, bytes);
                });
            });
        if (!photo.colours && pdf_is_stream(ctx, picture)) // much stands before it, or it is packed again
            photo = kw_with(ctx, pdf_load_compressed_stream(ctx, pdf, pdf_to_num(ctx, picture), 0),
                fz_drop_compressed_buffer,
                [=](const fz_compressed_buffer *coded) { return kw_read_photo(ctx, coded->buffer); });
        // Without a colour space the photo's own count is wanted, so that the later comparison
        // finds no difference.
        const int wanted = colours ? coloursOf(colours).count : photo.colours;
        // A JPEG has to agree with its dictionary in size, bits and colours: 8 bits if stated, and
        // a colour space with as many parts as the photo. For JPEG 2000 only the size and a limit
        // of three colours weigh this much; another number of colours is the milder case below.
        if (photo.colours
            && (photo.width != pdf_dict_get_int(ctx, picture, PDF_NAME(Width))
                || photo.height != pdf_dict_get_int(ctx, picture, PDF_NAME(Height))
                || (isJpeg ? (bits && bits != 8) || int64_t(photo.width) * photo.height > kw_most_whole_pixels
                            || !colours || photo.colours != wanted
                           : photo.colours > 3)))
            return IS_SEEN_OTHERWISE;
        return isOdd || photo.guesses || (photo.colours && photo.colours != wanted)
                || (!isJpeg && pdf_is_array(ctx, get(picture, "Mask")))
            ? IS_DRAWN
            : IS_PLAIN;
    }

    // 8.6: profiles that make paper of ink, and inks that leave none, look otherwise to who passes them over.
    kw_pdf_plainness judgeColour(pdf_obj *colours)
    {
        const size_t most = 200; // each takes a while, and honest documents have a few
        pdf_obj *const kind = pdf_array_get(ctx, colours, 0), *const what = pdf_array_get(ctx, colours, 1);
        // A space that is just a name, such as DeviceRGB, has no array elements and ends here.
        if (!kind || !what)
            return IS_PLAIN;
        // The space below becomes a thing of its own and is judged there. The table needs its
        // colours times their parts: 256 colours over RGB are 768 bytes, and a shorter string is
        // noted.
        if (is(kind, "Indexed") || is(kind, "I") || is(kind, "Pattern")) {
            const size_t length = pdf_to_str_len(ctx, pdf_array_get(ctx, colours, 3)), // 0: a stream
                entries = size_t(pdf_array_get_int(ctx, colours, 2)) + 1;
            return !fits(what, "ColorSpace")                                 ? IS_SEEN_OTHERWISE
                : length && length < entries * size_t(coloursOf(what).count) ? IS_DRAWN
                                                                             : IS_PLAIN;
        }
        pdf_obj *const white = get(what, "WhitePoint");
        const float x = pdf_array_get_real(ctx, white, 0), z = pdf_array_get_real(ctx, white, 2);
        // Lab with a white point, or a white point beyond the usual range, counts as odd but still
        // has to pass the test for vanishing ink below.
        bool isOdd = white && (is(kind, "Lab") || x < 0.9f || x > 1 || z < 0.8f || z > 1.1f);
        // The result is not needed: the call is there to put the tint function on the list, where
        // its own row judges it.
        if (pdf_obj *const tint = pdf_array_get(ctx, colours, 3))
            fits(tint, "Tint");
        if (is(kind, "ICCBased")) {
            add(current, what, "Profile");
            kw_with(ctx, pdf_load_stream(ctx, what), fz_drop_buffer, [&](const fz_buffer *icc) {
                fz_colorspace *const space = kw_new_profile_space(
                    ctx, icc->data, icc->len, pdf_dict_get_int(ctx, what, PDF_NAME(N)));
                fz_drop_colorspace(ctx, space);
                isOdd = !space; // readers choose what to take in its place
            });
        }
        // The count stands first, so that from the 200th space on nothing is loaded any more; such
        // spaces get the stricter verdict unread.
        const bool isKept = ++profiles < most
            && kw_with(ctx, pdf_load_colorspace(ctx, colours), fz_drop_colorspace, [=](fz_colorspace *space) {
                   float full[FZ_MAX_COLORS], light[3] = {};
                   std::fill_n(full, FZ_MAX_COLORS, 1.f);
                   // Full ink of every kind is turned into RGB. At least one part must fall below
                   // 0.9: yellow passes by its low blue, an ink that stays white does not. Other
                   // spaces skip this, and their zeros pass.
                   if (fz_colorspace_is_device_n(ctx, space) && !kw_is_no_ink(ctx, space))
                       fz_convert_color(
                           ctx, space, full, fz_device_rgb(ctx), light, nullptr, fz_default_color_params);
                   return !kw_hides_colors(space) && std::min({ light[0], light[1], light[2] }) < 0.9f;
               });
        return !isKept ? IS_SEEN_OTHERWISE : isOdd ? IS_DRAWN : IS_PLAIN;
    }

    // 8.7.3.1: nobody knows which cell lies above the next one, and others give a pixel to all that is drawn.
    kw_pdf_plainness judgeTile(pdf_obj *tile)
    {
        const fz_rect box = pdf_dict_get_rect(ctx, tile, PDF_NAME(BBox));
        // The slip forgives rounding. A cell 10 wide passes at a step of 10, as 10.01 is allowed,
        // but not at 9.9, where 9.9099 is the limit.
        const float slip = 1.001f, across = std::fabs(pdf_dict_get_real(ctx, tile, PDF_NAME(XStep))),
                    down = std::fabs(pdf_dict_get_real(ctx, tile, PDF_NAME(YStep))), least = 0.12f, // points
            size = fz_matrix_expansion(pdf_dict_get_matrix(ctx, tile, PDF_NAME(Matrix)));
        const bool hasColours = pdf_dict_get_int(ctx, tile, PDF_NAME(PaintType)) == 1; // else all have one
        // Overlap matters for coloured cells alone. The smaller step is also measured in points
        // after the matrix: a step of 1 scaled by 0.1 gives 0.1 and is too fine.
        return (hasColours && (box.x1 - box.x0 > across * slip || box.y1 - box.y0 > down * slip))
                || std::min(across, down) * size < least
            ? IS_DRAWN
            : IS_PLAIN;
    }

    // 8.7.4.5: MuPDF knows the colours of 256 places, and mixes them between.
    kw_pdf_plainness judgeShading(pdf_obj *shading)
    {
        pdf_obj *const functions = get(shading, "Function"), *const decode = get(shading, "Decode"),
                       *const range = decode ? decode : get(shading, "Domain"),
                       *const coords = get(shading, "Coords"), *const space = get(shading, "ColorSpace");
        // The last pair of the range belongs to the function. Without a range it runs from 0 to 1,
        // because reading beyond an array gives 0.
        const int last = pdf_array_len(ctx, range) - 1, count = pdf_array_len(ctx, functions);
        const float from = pdf_array_get_real(ctx, range, last - 1),
                    to = last < 1 ? 1 : pdf_array_get_real(ctx, range, last);
        const Colours known = coloursOf(space);
        // Several functions must be one for each colour part, and a table of colours allows none
        // at all. Six coordinates mean two circles, whose radii at places 2 and 5 must not be
        // negative.
        bool isOdd = !known.count || (functions && known.are_listed) || (count && count != known.count)
            || is(space, "Pattern")
            || (pdf_array_len(ctx, coords) == 6
                && std::min(pdf_array_get_real(ctx, coords, 2), pdf_array_get_real(ctx, coords, 5)) < 0);
        // The range is cut into 256 places, hence 255 steps. A function from an array gives one
        // part of the colour, a single one gives them all.
        for (int i = 0; functions && i < std::max(count, 1) && !isOdd; ++i)
            isOdd = isOddGradient(count ? pdf_array_get(ctx, functions, i) : functions, (to - from) / 255,
                count ? 1 : known.count);
        return isOdd ? IS_DRAWN : IS_PLAIN;
    }

    // Whether its colours aren't those of the space, or one is narrower than a place.
    bool isOddGradient(pdf_obj *function, float step, int colours)
    {
        pdf_obj *const bounds = get(function, "Bounds"), *const range = get(function, "Range"),
                       *const first = pdf_array_get(ctx, get(function, "Functions"), 0),
                       *const encode = get(function, "Encode"),
                       *const colour = get(first ? first : function, "C0");
        // Two bounds make three parts. The number of colours comes from Range, else from C0 of the
        // function or its first part, else it is 1, the default for such functions.
        const int parts = pdf_array_len(ctx, bounds) + 1,
                  stated = range ? pdf_array_len(ctx, range) / 2
            : colour             ? pdf_array_len(ctx, colour)
                                 : 1;
        // Joined functions need a pair in Encode for each part, within 0 to 1. A single one
        // without samples needs its Domain there.
        bool isOdd = stated != colours
            || (first
                    ? pdf_array_len(ctx, encode) != 2 * parts || !fits(encode, "[*h]")
                    : !get(function, "Size") && !fits(get(function, "Domain"), "[*h]")); // beyond all others
        // Only the inner parts are measured. A width of 0 is a sharp edge and is allowed; over 0
        // to 1 a step is about 0.0039, so a part of 0.002 is too narrow.
        for (int i = 1; i + 1 < parts; ++i) {
            const float width = pdf_array_get_real(ctx, bounds, i) - pdf_array_get_real(ctx, bounds, i - 1);
            isOdd = isOdd || (width > 0 && width < step);
        }
        return isOdd || jumps(function, colours);
    }

    // Whether it has more samples than there are places, and some of their neighbours differ.
    bool jumps(pdf_obj *function, int colours)
    {
        // Functions without Size give 0 samples and end here, as do those with up to 256, which
        // the known places can hold.
        const int samples = pdf_array_get_int(ctx, get(function, "Size"), 0), places = 256;
        const float begin = pdf_array_get_real(ctx, get(function, "Domain"), 0),
                    length = pdf_array_get_real(ctx, get(function, "Domain"), 1) - begin;
        return samples > places
            && kw_with(
                ctx, pdf_load_function(ctx, function, 1, colours), pdf_drop_function, [=](pdf_function *all) {
                    float last[FZ_MAX_COLORS] = {}, now[FZ_MAX_COLORS] = {};
                    bool found = false;
                    for (int i = 0; i < samples && !found; ++i) {
                        // Goes through the sample points themselves, from the start of the Domain
                        // to its end, so a narrow stripe between two places is found too.
                        const float place = begin + length * float(i) / float(samples - 1);
                        pdf_eval_function(ctx, all, &place, 1, now, colours);
                        for (int c = 0; c < colours; ++c)
                            found = found || (i && std::fabs(now[c] - last[c]) > 0.1f);
                        std::copy_n(now, colours, last);
                    }
                    return found;
                });
    }

    // Loads the unpacked font program each time it is called, so callers ask for cheaper signs
    // first.
    bool changesByChance(pdf_obj *file)
    {
        return kw_with(ctx, pdf_load_stream(ctx, file), fz_drop_buffer,
            [=](fz_buffer *bytes) { return kw_changes_by_chance(ctx, bytes); });
    }

    // 9.6.5: each code that is seen has one shape in the font file, and this window shows that.
    bool showsItsLetters(pdf_obj *font, const std::bitset<256> &letters)
    {
        const int symbolic = 4, other = 32;
        const char *names[256] = {};
        pdf_obj *const encoding = get(font, "Encoding"), *const differences = get(encoding, "Differences"),
                       *const base = get(encoding, "BaseEncoding"),
                       *const about = get(font, "FontDescriptor");
        // Composite fonts and those that draw their letters have no single table of 256 names to
        // compare.
        if (get(font, "DescendantFonts") || get(font, "CharProcs"))
            return true;
        pdf_load_encoding(names, pdf_to_name(ctx, base ? base : encoding));
        // A number sets the code and each name after it takes the next one: 65 /B /C gives B to 65
        // and C to 66. The mask keeps the index within the table, whatever number the file gives.
        for (int i = 0, code = 0; i < pdf_array_len(ctx, differences); ++i) {
            pdf_obj *const one = pdf_array_get(ctx, differences, i);
            if (pdf_is_name(ctx, one))
                names[code++ & 255] = pdf_to_name(ctx, one);
            else
                code = pdf_to_int(ctx, one);
        }
        return kw_with(ctx, pdf_load_font(ctx, pdf, nullptr, font), pdf_drop_font, [&](pdf_font_desc *shown) {
            // Symbolic fonts are looked up by code, the others by name. Where a code has no name,
            // the code is used as well.
            const bool byCodes = (shown->flags & (symbolic | other)) == symbolic;
            // A font file that is there but was not taken means that another font is shown in its
            // place, so no letter needs to be compared.
            bool fit = shown->is_embedded
                || !(get(about, "FontFile") || get(about, "FontFile2") || get(about, "FontFile3"));
            for (int code = 1; code < 256 && fit; ++code)
                fit = !letters[size_t(code)] || code == ' '
                    || kw_has_one_shape(ctx, shown->font, byCodes || !names[code] ? code : 0, names[code],
                        pdf_font_cid_to_gid(ctx, shown, code));
            return fit;
        });
    }

    kw_pdf_plainness judgeFont(pdf_obj *font)
    {
        pdf_obj *const inner = pdf_array_get(ctx, get(font, "DescendantFonts"), 0),
                       *const about = get(inner ? inner : font, "FontDescriptor"),
                       *const compact = get(about, "FontFile3"), *const file = get(about, "FontFile2"),
                       *const old = get(about, "FontFile"), *const widths = get(font, "Widths");
        // Comes before the return for doubts, so that the program is read in both kinds of search.
        if (compact)
            add(current, compact, "Program");
        if (only_doubts)
            return IS_PLAIN;
        // This is one less than the number of codes: from 32 to 126 it is 94, and 95 widths are
        // needed, so 94 are already too few.
        const int codes = pdf_to_int(ctx, get(font, "LastChar")) - pdf_to_int(ctx, get(font, "FirstChar")),
                  files = !!file + !!compact + !!old;
        // Also noted are several font files at once, a TrueType file in a font of another type,
        // vertical widths, and a glyph map without the TrueType file that it is for.
        const bool isOdd = (widths && pdf_array_len(ctx, widths) <= codes) || files > 1
            || (get(font, "CharProcs") && !get(font, "Encoding")) // 9.6.4
            || (file && !is(get(font, "Subtype"), "TrueType")
                && !is(get(inner, "Subtype"), "CIDFontType2")) // 9.9.1
            || !isInOrder(get(inner, "W")) || get(inner, "W2")
            || (!file && pdf_is_stream(ctx, get(inner, "CIDToGIDMap"))) // 9.7.4.2
            || (inner && !files && !isOfCollection(font, inner));
        return old && changesByChance(old) ? IS_SEEN_OTHERWISE : isOdd ? IS_DRAWN : IS_PLAIN;
    }

    // 9.7.4.3: readers take the first or the last width of a letter that has two.
    bool isInOrder(pdf_obj *widths)
    {
        int last = -1;
        // Entries are either a first code with an array of widths, or a first code, a last code
        // and one width. For 1 [500 600] 3 7 400 the last codes are 2 and 7, and each start lies
        // above the last code before it.
        for (int i = 0; i + 1 < pdf_array_len(ctx, widths); ++i) {
            const int first = pdf_array_get_int(ctx, widths, i),
                      many = pdf_array_len(ctx, pdf_array_get(ctx, widths, ++i));
            if (first <= last)
                return false;
            // In the second form this also steps over the last code, and the loop then passes the
            // width.
            last = many ? first + many - 1 : pdf_array_get_int(ctx, widths, i++);
        }
        return true;
    }

    // 9.7.5.2: the codes are of the letters that the font has.
    bool isOfCollection(pdf_obj *font, pdf_obj *inner)
    {
        // The order matters: RKSJ contains KS, so its row has to stand before that of Korean. The
        // empty text at the end is found in any name and so ends the search below.
        static const char *const collections[][2] = { { "Identity", "" }, { "RKSJ", "Japan1" },
            { "GB", "GB1" }, { "KS", "Korea1" }, { "B5", "CNS1" }, { "CNS", "CNS1" }, { "", "Japan1" } };
        const char *const codes = pdf_to_name(ctx, get(font, "Encoding")),
                          *const letters = pdf_to_str_buf(ctx, get(inner, "CIDSystemInfo/Ordering"));
        const auto *row = collections;
        while (!strstr(codes, (*row)[0]))
            ++row;
        // Codes named Identity say nothing of the letters, so the ordering has to be something
        // other than Identity itself. This is asked only of fonts without a font file.
        return *(*row)[1] ? !strcmp(letters, (*row)[1]) : strcmp(letters, "Identity") != 0;
    }

    kw_pdf_plainness judgeLayer(pdf_obj *layer)
    {
        // Asks for the state under one usage; with an empty usage the lists of layers are meant to
        // decide alone.
        const auto isHidden = [&](const char *usage) {
            return pdf_is_ocg_hidden(ctx, pdf, nullptr, usage, layer);
        };
        pdf_obj *const all = get(layer, "OCGs");
        // A layer that follows zoom, language or user, or differs between screen and paper, shows
        // more than one picture of the same page.
        if (get(layer, "Usage/Zoom") || get(layer, "Usage/Language") || get(layer, "Usage/User")
            || isHidden("View") != isHidden("Print"))
            return IS_SEEN_OTHERWISE;
        return isHidden("View") != isHidden("") // some readers go by the lists of layers alone
                || (pdf_is_array(ctx, all) && !pdf_array_len(ctx, all))
            ? IS_DRAWN
            : IS_PLAIN;
    }

    // ---- annotations (12.5) ----

    // What is noted at the page's drawing, the first seal puts right (stated.h).
    void lookAtAnnot(int page, int drawing, pdf_obj *annot, bool isTurned)
    {
        // Sorts an annotation by who shows it: paper alone, screen alone, or other programs alone.
        // Verdicts go to the page or to its drawing, and kw_pdf_doubt_pages passes over those at a
        // drawing when nothing is signed.
        const int flags = pdf_dict_get_int(ctx, annot, PDF_NAME(F)),
                  type = pdf_annot_type_from_string(ctx, pdf_dict_get_name(ctx, annot, PDF_NAME(Subtype)));
        const auto isOneOf = [=](std::initializer_list<int> types) {
            return std::find(types.begin(), types.end(), type) != types.end();
        };
        const auto inherited = [=](pdf_obj *key) { return pdf_dict_get_inheritable(ctx, annot, key); };
        pdf_obj *const looks = get(annot, "AP/N");
        const bool isOne = pdf_is_stream(ctx, looks), isMask = kw_pdf_is_mask(ctx, annot),
                   onlyHides = isMask && kw_pdf_only_hides(ctx, pdf, annot);
        static const char masked[] = "有内容在屏幕上或打印时被遮罩盖住";
        // This has to stand before the return below, which would drop such an annotation as unseen
        // on the screen.
        if (isOnPaperAlone(ctx, annot))
            note(page, onlyHides ? IS_MASKED : IS_SEEN_OTHERWISE,
                onlyHides ? masked : "有只在打印时出现的批注");
        if ((flags & (PDF_ANNOT_IS_HIDDEN | PDF_ANNOT_IS_NO_VIEW))
            || fz_is_empty_rect(pdf_dict_get_rect(ctx, annot, PDF_NAME(Rect))))
            return;
        if (pdf_obj *const layer = get(annot, "OC"))
            add(page, layer, "Properties");
        if (pdf_obj *const events = get(annot, "AA"))
            add(page, events, "Visits");
        // Not turning with the page makes a difference only if the page is turned at all.
        const int odd = PDF_ANNOT_IS_NO_ZOOM | (isTurned ? PDF_ANNOT_IS_NO_ROTATE : 0);
        // A widget counts as a field when a type and a name are found at it or its parents. Others
        // are left out, like links and popups.
        const bool isWidget = type == PDF_ANNOT_WIDGET,
                   isField = isWidget && inherited(PDF_NAME(FT)) && inherited(PDF_NAME(T)),
                   isLeftOut = (flags & PDF_ANNOT_IS_INVISIBLE)
            || isOneOf({ PDF_ANNOT_LINK, PDF_ANNOT_POPUP, PDF_ANNOT_UNKNOWN }) || (isWidget && !isField),
                   // Honest programs don't print the signs of notes, what is pushed, markers and thin lines.
            saysLittle = isOneOf({ PDF_ANNOT_TEXT, PDF_ANNOT_FILE_ATTACHMENT })
            || (isField
                && (is(inherited(PDF_NAME(FT)), "Sig")
                    || (pdf_to_int(ctx, inherited(PDF_NAME(Ff))) & PDF_BTN_FIELD_IS_PUSHBUTTON)))
            || (!looks
                && (type == PDF_ANNOT_HIGHLIGHT || (isWidget && !inherited(PDF_NAME(V)))
                    || (isOneOf({ PDF_ANNOT_SQUARE, PDF_ANNOT_CIRCLE, PDF_ANNOT_INK }) && !get(annot, "IC")
                        && !get(annot, "BS"))));
        // An appearance with several states needs a stream for the state in AS; widgets are
        // exempt.
        if (!isLeftOut
            && (get(annot, "BM") || get(annot, "FixedPrint") || ((flags & odd) && type != PDF_ANNOT_TEXT)
                || (looks && !isOne && !isWidget // 12.5.5: MuPDF invents some
                    && !pdf_is_stream(ctx, pdf_dict_get(ctx, looks, get(annot, "AS"))))))
            note(drawing, IS_SEEN_OTHERWISE, "有外观不明，或不随页面缩放、旋转和打印的批注");
        static const char onScreen[] = "有屏幕上显示、却不打印的批注";
        // Tells whether someone at the screen sees what the printed page would lack. Those that
        // say little are excused.
        const bool isOnScreen = !(flags & PDF_ANNOT_IS_PRINT) && !saysLittle && !isLeftOut;
        // With an appearance the verdict waits until its drawing is read, since an empty one shows
        // nothing. Without one, or for a mask, it falls here.
        if (isOnScreen && (!looks || isMask)) // who masks a place is asked
            note(isMask ? page : drawing, onlyHides ? IS_MASKED : IS_SEEN_OTHERWISE,
                onlyHides ? masked : onScreen);
        // All states are looked at, not just the present one, as the state may change.
        for (int i = 0; i < (isOne ? 1 : pdf_dict_len(ctx, looks)); ++i) { // else one for each state
            pdf_obj *const form = isOne ? looks : pdf_dict_get_val(ctx, looks, i);
            if (!pdf_is_stream(ctx, form))
                continue;
            // The form of an annotation left out here is used by the page, so its verdict spreads
            // there. A shown one has no user and is reported itself under the number of the page.
            Thing &thing = things[size_t(add(isLeftOut ? page : -1, form, "XObject"))];
            thing.page = isLeftOut ? thing.page : things[size_t(page)].page;
            thing.unseen = isLeftOut    ? "其他程序会显示此处不显示的批注"
                : isOnScreen && !isMask ? onScreen
                                        : thing.unseen;
        }
    }

    // The page dictionary and its drawing are two things on one object, so that verdicts on what
    // stands around the page can be told from those on its content.
    void lookAtPage(int number)
    {
        pdf_obj *const page = pdf_lookup_page_obj(ctx, pdf, number), *const annots = get(page, "Annots"),
                       *const resources = pdf_dict_get_inheritable(ctx, page, PDF_NAME(Resources));
        const int around = add(-1, page, "Page"), drawing = add(-1, page, "Drawing");
        things[size_t(around)].page = things[size_t(drawing)].page = number + 1;
        // The resources may come from a parent in the page tree, where lookAt would not find them.
        things[size_t(drawing)].resources = resources;
        add(drawing, resources, "Resources");
        const int turn = pdf_to_int(ctx, pdf_dict_get_inheritable(ctx, page, PDF_NAME(Rotate)));
        if (turn % 90) // 7.7.3.3
            note(around, IS_SEEN_OTHERWISE, "页面的旋转角度不符合标准");
        for (int i = 0; i < pdf_array_len(ctx, annots); ++i)
            lookAtAnnot(around, drawing, pdf_array_get(ctx, annots, i), turn != 0);
    }

    // Takes pages from 1, and a `last` beyond the end means the last page. Adds to `found` without
    // clearing it.
    void lookAtAll(int first, int last, kw_pdf_oddities *found)
    {
        // The document goes first, so its verdicts also come first in the result.
        things[size_t(add(-1, get(pdf_trailer(ctx, pdf), "Root"), "Catalog"))].page = 0;
        for (int i = first; i <= std::min(last, pdf_count_pages(ctx, pdf)); ++i)
            lookAtPage(i - 1);
        // Reading drawings adds the resources that they name, and these may hold further drawings.
        // The outer loop ends when a round adds nothing.
        for (size_t looked = 0; looked < things.size();) {
            while (looked < things.size()) {
                kw_step(ctx, 0, 0);
                // The index is raised before looking, so a thing that fails is noted and not tried
                // again.
                if (const int thing = int(looked++); !kw_draw_if_found(ctx, [&] { lookAt(thing); }))
                    note(thing, IS_DRAWN, "有内容无法读取");
            }
            readDrawings();
        }
        for (size_t i = 0; i < things.size(); ++i)
            if (things[i].letters.any() && !showsItsLetters(things[i].object, things[i].letters))
                note(int(i), IS_DRAWN, strange);
        // All verdicts have to be noted by now; a later one would not reach its users.
        spread();
        // What has no page of its own was passed on by spread. The object is given only for what
        // is read as a drawing, and null otherwise.
        for (const Thing &thing : things)
            if (thing.what && thing.page >= 0)
                found->push_back(
                    { thing.page, thing.kind->drawn < 0 ? nullptr : thing.object, thing.what, thing.rule });
    }
};

// ---- the list ----

// 11.3.5: all others look otherwise where colours are mixed as inks.
#define BLENDS "/Normal/Compatible/Multiply/"

// Stream has to stay the first row, since lookAt takes the common entries of streams from there.
// Every kind named in a pattern or passed to add needs a row. A row without * at the end has its
// unknown entries noted, so a new permitted key must be added to it.
const Kind kinds[] = {
    // 7.3.8
    { "Stream", "数据",
        "Length:* Type:* Name:* Intent:* Interpolate:* Metadata:* PieceInfo:* LastModified:* StructParent:* "
        "StructParents:* ID:* AF:* Measure:* PtData:* "
        "Filter:/FlateDecode/LZWDecode/RunLengthDecode/ASCIIHexDecode/ASCII85Decode/DCTDecode/JPXDecode/"
        "JBIG2Decode/CCITTFaxDecode/|[**] DecodeParms:[*Packing]|Packing DL:* F:- FFilter:- FDecodeParms:-" },
    { "Packing", "数据", "~ColorTransform:- ~DamagedRowsBeforeError:=0 *:*" },
    // 7.7.2, 7.7.3, 12.2 and 12.6: what shows by itself
    { "Catalog", "文档",
        "OpenAction:[**]|Action AA:Events Collection:- NeedsRendering:0 ViewerPreferences:Wishes *:*" },
    { "Wishes", "显示方式",
        "ViewArea:/CropBox/ ViewClip:/CropBox/ PrintArea:/CropBox/ PrintClip:/CropBox/ *:*" },
    { "Events", "自动执行的动作", "*:Action" },
    { "Visits", "自动执行的动作",
        "PO:Action PC:Action PV:Action PI:Action *:*" }, // the others need a pointer
    { "Action", "自动执行的动作",
        "S:/GoTo/Named/JavaScript/Thread/Trans/ N:/NextPage/PrevPage/FirstPage/LastPage/ "
        "Next:[*Action]|Action *:*" },
    { "Page", "页面", "AA:Events UserUnit:u *:*" },
    { "Drawing", "页面", "Group:Group Contents:[*Content]|Content *:*", DRAWN_PAGE },
    { "Content", "页面内容", "*:*", -1, &Search::judgeContent },
    // 7.8.3 and 8.6.5.6
    { "Resources", "资源", "ColorSpace:Defaults *:*" },
    { "Defaults", "默认颜色空间",
        "DefaultGray:ColorSpace&[/CalGray/ICCBased/,*]|/DeviceGray/ "
        "DefaultRGB:ColorSpace&[/CalRGB/ICCBased/,*]|/DeviceRGB/ "
        "DefaultCMYK:ColorSpace&[/ICCBased/,*]|/DeviceCMYK/ ~DeviceGray:- ~DeviceRGB:- ~DeviceCMYK:- "
        "~Pattern:- "
        "~G:- ~RGB:- ~CMYK:- ~I:- *:*" },
    // 8.4.5, 11.6.5.2 and 11.6.6
    { "ExtGState", "图形状态",
        "Type:* Name:* LW:n ~LC:=02 LJ:n ML:n D:[[0n],n] RI:* ~FL:=0123456789 SM:n SA:* CA:n ca:n AIS:b "
        "~TK:1 "
        "~BM:" BLENDS "|[*" BLENDS "] "
        "SMask:/None/|Mask TR:/Identity/ TR2:/Identity/Default/ ~OP:b ~op:b OPM:n "
        "UseBlackPtComp:* BG:* BG2:* UCR:* UCR2:* HT:* HTO:*" },
    { "Mask", "蒙版", "Type:* S!:/Alpha/Luminosity/ G!:XObject BC:[*n] TR:+", -1, &Search::judgeMask },
    { "Group", "透明组", "Type:* S:/Transparency/ CS:ColorSpace I:b ~K:b" },
    // 8.10.2, 8.7.3 and 9.6.4
    { "XObject", "图形",
        "~Subtype:/Form/ FormType:n BBox!:[4n] Matrix:[6n] Resources:Resources Group:Group OC:Properties "
        "ProcSet:*",
        DRAWN_FORM },
    { "Pattern", "图案",
        "PatternType:n PaintType!:=12 TilingType!:=123 BBox!:[4n] XStep!:n YStep!:n Matrix:[6n] "
        "Resources:Resources",
        DRAWN_CELL, &Search::judgeTile },
    { "Letter", "字形", "*:*", DRAWN_LETTER },
    // 8.9.5 and 8.6
    { "Image", "图片",
        "Subtype:/Image/ Width!:i Height!:i ColorSpace:ColorSpace BitsPerComponent:=1248@ ImageMask:0 "
        "Mask:[*i]|Stencil Decode:[*n] SMask:Softmask ~SMaskInData:=0 OC:Properties",
        -1, &Search::judgePicture },
    { "Stencil", "图片",
        "Subtype:/Image/ Width!:i Height!:i ~BitsPerComponent:=1 ImageMask!:b Decode:[2n] OC:Properties "
        "ColorSpace:*",
        -1, &Search::judgePicture },
    { "Softmask", "蒙版",
        "Subtype:/Image/ Width!:i Height!:i ~ColorSpace:/DeviceGray/ BitsPerComponent:=1248@ ImageMask:0 "
        "Decode:[2n] Matte:[*n]",
        -1, &Search::judgePicture },
    { "ColorSpace", "颜色空间", "*:*", -1, &Search::judgeColour },
    { "Profile", "颜色配置文件", "~Range:[*=01] *:*" },
    // 8.7.4 and 7.10
    { "Shades", "渐变图案", "Type:* PatternType:n Shading!:Shading Matrix:[6n]" },
    { "Shading", "渐变",
        "~ShadingType!:=23467 ColorSpace!:ColorSpace Background:[*n] BBox:[4n] AntiAlias:* Coords:[*n] "
        "Domain:[*n] Function:[*Function]|Function Extend:[2b] BitsPerCoordinate:n BitsPerComponent:=1248<@ "
        "BitsPerFlag:=248 Decode:[*n] Matrix:*",
        -1, &Search::judgeShading },
    { "Function", "渐变函数",
        "~FunctionType!:=023 Functions:[*Part] ~Domain!:[*u] ~N:u ~C0:[*h] ~C1:[*h] *:+" },
    { "Part", "渐变函数", "~FunctionType!:=2 ~Domain!:[*u] ~N:u ~C0:[*h] ~C1:[*h] *:+" },
    // 8.6.6.4: what calculates or jumps comes out otherwise elsewhere
    { "Tint", "专色", "~FunctionType!:=02 ~Domain!:[*=01] ~N:u *:+" },
    // 9.5 to 9.9
    { "Font", "字体",
        "Type:* Subtype!:/Type0/Type1/MMType1/Type3/TrueType/ Name:* BaseFont:* FirstChar:* LastChar:* "
        "Widths:+ FontDescriptor:+ Encoding:Encoding ToUnicode:* DescendantFonts:[1*] CharProcs:<Letter> "
        "Resources:Resources FontBBox:* FontMatrix:[6n]",
        -1, &Search::judgeFont },
    { "Encoding", "字体编码", "Type:* BaseEncoding:* Differences:+ ~Length:-" },
    { "Program", "字体", "*:*", DRAWN_FONT },
    // 8.11
    { "Properties", "图层", "OCGs:[*Properties]|Properties ~VE:- ~P:/AnyOn/ *:*", -1, &Search::judgeLayer },
};

} // namespace

void kw_pdf_find_odd(
    fz_context *ctx, pdf_document *pdf, kw_pdf_oddities *found, int first, int last, bool only_doubts)
{
    // kw_with gets the search together with a function that deletes it, so its lists go with it.
    Search *const made = new Search{ ctx, pdf, only_doubts };
    kw_with(
        ctx, made, [](fz_context *, Search *search) { delete search; },
        [=](Search *search) { search->lookAtAll(first, last, found); });
}

// Gives the page of the first doubt in the order found, or 0 when there is none, and adds a
// finding for each doubt.
int kw_pdf_doubt_pages(fz_context *ctx, pdf_document *pdf, bool has_signed, kw_findings *found)
{
    return kw_with_new<kw_pdf_oddities>(ctx, [=](kw_pdf_oddities *odd) {
        int first = 0;
        kw_pdf_find_odd(ctx, pdf, odd, 1, INT_MAX, true);
        for (const kw_pdf_odd &one : *odd) {
            // Verdicts below IS_MASKED are too mild for a doubt. Those at a drawing count only
            // when something is signed.
            if (one.what < IS_MASKED || (one.drawing && !has_signed))
                continue;
            // A doubt about the whole document has page 0 and is given as page 1 here, because 0
            // means none. Its finding keeps an empty place.
            first = first ? first : std::max(one.page, 1);
            found->push_back({ one.what == IS_MASKED ? MASKED : TWO_FACED, one.rule,
                one.page ? kw_page_place(one.page) : std::string() });
        }
        return first;
    });
}

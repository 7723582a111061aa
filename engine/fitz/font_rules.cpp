/*
 * Judges font names and characters by fixed tables, without knowing which fonts are installed.
 * Names are first reduced by kw_font_key; kw_font_key_family then takes the style off such a key,
 * and kw_font_kind_of looks in it for words that tell the kind, whose families serve as
 * substitutes. The other functions translate character codes that stand for a plainer letter or
 * sign, and sort characters by how they are shown. The tables are constant and nothing is
 * remembered between calls.
 */
#include "engine/fitz/font_rules.h"

#include "engine/fitz/util.h"

#include <algorithm>
#include <cstring>
#include <ft2build.h>
#include FT_FREETYPE_H
#include FT_FONT_FORMATS_H
#include <mupdf/ucdn.h>
#include <string_view>

// The row decides before the place in the name, so "ExtraBold" counts as bold. An abbreviation counts alone:
// "MS-Mincho" is no medium face, and "SimSun-ExtB" no bold one.
uint16_t ofd_font_weight_from_name(const char *name)
{
    // Case matters in these words. "Semibold" does not contain "Bold", and "DemiBold", which does,
    // is caught by its earlier row.
    static const struct {
        uint16_t weight;
        const char *words[3];
    } rows[] = {
        { 100, { "Thin" } },
        { 200, { "ExtraLight", "EL", "UltraLight" } },
        { 300, { "Light", "L", "Semilight" } },
        { 400, { "Normal", "Regular", "R" } },
        { 500, { "Medium", "M" } },
        { 600, { "Semibold", "DemiBold" } },
        { 700, { "Bold", "B", "Gras" } },
        { 800, { "ExtraBold", "EB", "UltraBold" } },
        { 900, { "Black", "Heavy", "H" } },
    };
    std::string text;
    // Blanks, commas and hyphens go, so "Extra Light" is found as "ExtraLight" and gives 200. What
    // follows the first 127 characters kept is ignored.
    for (const char *c = name ? name : ""; *c && text.size() < 127; ++c)
        if (!strchr(" ,-", *c))
            text += *c;
    // Words of more than two letters may stand anywhere in the text, shorter ones must be all of
    // it: "-B" gives 700, "ExtB" nothing. Rows with fewer than three words end in null pointers,
    // which are skipped.
    for (const auto &row : rows)
        for (const char *word : row.words)
            if (word && (strlen(word) > 2 ? text.find(word) != std::string::npos : text == word))
                return row.weight;
    // Zero tells the caller that the name says nothing about weight.
    return 0;
}

// How long the mark of a subset is that the name begins with.
static size_t subsetMark(const char *name)
{
    // Exactly six capitals, a plus sign and something behind it: "ABCDEF+Arial" gives 7, while
    // "ABCDEF+" gives 0, so that a name is not cut down to nothing.
    return strspn(name, "ABCDEFGHIJKLMNOPQRSTUVWXYZ") == 6 && name[6] == '+' && name[7] ? 7 : 0;
}

std::string kw_font_own_name(const char *name)
{
    // The name must not be null.
    std::string text = name + subsetMark(name), converted;
    if (!kw_is_utf8(text.data(), text.size())) {
        // A name that is not UTF-8 is read as GB18030. If that fails too, the bytes from 0x80 on,
        // negative as signed chars, are dropped and the ASCII rest is kept.
        if (kw_to_utf8("GB18030", text.data(), text.size(), &converted))
            return converted;
        text.erase(std::remove_if(text.begin(), text.end(), [](char c) { return c < 0; }), text.end());
    }
    return text.empty() ? "Font" : text;
}

// "ABCDEF+Times New Roman" becomes "timesnewroman". Names must go through here both when they are
// filed and when they are looked up, or they will not meet.
std::string kw_font_key(const std::string &name)
{
    std::string key;
    for (size_t i = subsetMark(name.c_str()); i < name.size(); ++i) {
        const char c = name[i];
        // Only ASCII capitals are changed, so the bytes of Chinese names in UTF-8 pass as they
        // are. A zero byte is dropped too, because strchr finds the closing zero of its list.
        if (!strchr(" ,-_", c))
            key += c >= 'A' && c <= 'Z' ? char(c + 32) : c;
    }
    return key;
}

std::string kw_font_key_family(const std::string &key, bool *bold, bool *italic)
{
    static const struct {
        const char *word;
        bool bold, italic;
    } endings[] = {
        { "bold", true, false },
        { "粗体", true, false },
        { "italic", false, true },
        { "oblique", false, true },
        { "斜体", false, true },
        { "regular", false, false },
        { "roman", false, false },
        { "normal", false, false },
        { "常规", false, false },
        { "psmt", false, false },
        { "mt", false, false },
        { "ps", false, false },
    };
    std::string family = key;
    // Goes round until no ending fits, since taking one off can bare another: "arialbolditalicmt"
    // loses "mt", then "italic", then "bold", which leaves "arial" with both flags set.
    for (bool again = true; again;) {
        again = false;
        for (const auto &ending : endings) {
            const size_t length = strlen(ending.word);
            // A key that is nothing but an ending, such as "roman", is kept, so the family does
            // not become empty.
            if (family.size() <= length || family.compare(family.size() - length, length, ending.word) != 0)
                continue;
            // The flags are only ever set here, so what the caller put in them before stays.
            family.resize(family.size() - length);
            *bold = *bold || ending.bold;
            *italic = *italic || ending.italic;
            again = true;
        }
    }
    return family;
}

// The one table of substitutes. The first row that fits counts, so the narrower names stand first.
static const char songFamilies[] = "SimSun|NSimSun|宋体|STSong|Noto Serif CJK SC|Source Han Serif SC|"
                                   "AR PL UMing CN|WenQuanYi Zen Hei";
// The families stand in order of preference, parted by bars. They can be written as usual, because
// faceOfKind makes a key of each before it looks it up.
static const char heiFamilies[] = "SimHei|黑体|STHeiti|Noto Sans CJK SC|Source Han Sans SC|"
                                  "Microsoft YaHei|WenQuanYi Zen Hei";
static const char sansFamilies[] = "Arial|Liberation Sans|Nimbus Sans|DejaVu Sans";
static const char serifFamilies[] = "Times New Roman|Liberation Serif|Nimbus Roman|DejaVu Serif";
static const char monoFamilies[] = "Courier New|Liberation Mono|Nimbus Mono PS|DejaVu Sans Mono";

// Each row has words to find in a key, then families to try. The words must be written as
// kw_font_key leaves them, in small letters without blanks or hyphens. "arialnarrow" must stand
// before "arial", "中宋" before "宋" and "sansserif" before "serif", or the wider word would take the
// name. A weight of 700 makes faceOfKind ask for at least that much.
static const kw_font_kind kinds[] = {
    { "arialnarrow|helveticanarrow|helveticacondensed", "Arial Narrow|Liberation Sans Narrow|Liberation Sans",
        0, false },
    { "arial|helvetica|verdana|tahoma|calibri|segoe|trebuchet|microsoftsansserif|franklin|frutiger|univers|"
      "sansserif|centurygothic",
        sansFamilies, 0, false },
    { "msgothic|mspgothic|yugothic|hiraginokaku|heiseikaku|meiryo|ゴシック", "MS Gothic|Noto Sans CJK JP", 0,
        false },
    { "mincho|hiraginomin|heiseimin|明朝", "MS Mincho|Noto Serif CJK JP", 0, false },
    { "gulim|dotum|malgun|굴림|돋움", "Gulim|Noto Sans CJK KR", 0, false },
    { "batang|gungsuh|바탕", "Batang|Noto Serif CJK KR", 0, false },
    { "mingliu|明體|細明", "PMingLiU|Noto Serif CJK TC|AR PL UMing TW", 0, false },
    { "仿宋|fangsong|fangsung|simfang|fzfs|cwtexfs",
        "FangSong|仿宋|FangSong_GB2312|STFangsong|LXGW WenKai Light|LXGW WenKai|AR PL UKai CN", 0, true },
    { "小标宋|大标宋|粗宋|xiaobiaosong|dabiaosong|cusong|fzxbs|fzdbs", songFamilies, 700, false },
    { "中宋|zhongsong", songFamilies, 600, false },
    { "stsong|adobesong|simsun", songFamilies, 400, true }, // "STSong-Light" is no light face
    { "楷|kai|fzkt", "KaiTi|楷体|KaiTi_GB2312|STKaiti|AR PL KaitiM GB|AR PL UKai CN|LXGW WenKai", 0, true },
    { "隶|魏碑|舒体|瘦金|lisu|simli|stliti|xinwei|weibei|shuti|fzls",
        "LiSu|隶书|STLiti|KaiTi|AR PL KaitiM GB|AR PL UKai CN|LXGW WenKai", 0, false },
    { "雅黑|等线|苹方|微黑|yahei|dengxian|pingfang|microhei|sourcehansans|notosanscjk|notosanssc",
        "Microsoft YaHei|Noto Sans CJK SC|Source Han Sans SC|SimHei|WenQuanYi Zen Hei", 0, false },
    { "大黑|粗黑|dahei|cuhei", heiFamilies, 700, false },
    { "黑|圆|姚体|hei|yuan|simyou|fzht|fzlt|fzy", heiFamilies, 0, true },
    { "宋|明体|song|sourcehanserif|notoserifcjk|notoserifsc|fzss", songFamilies, 0, true },
    { "courier|consolas|lucidaconsole|monospace|monaco|menlo|ocrb|ocra", monoFamilies, 0, false },
    { "times|georgia|cambria|garamond|bookantiqua|palatino|bodoni|centuryschoolbook|serif", serifFamilies, 0,
        false },
};

// Four rows with serifs, then the same four scripts without: simplified Chinese, traditional
// Chinese, Japanese, Korean. kw_font_kind_default counts on this order.
static const kw_font_kind defaults[] = {
    { "", songFamilies, 0, true },
    { "", "MingLiU|PMingLiU|Noto Serif CJK TC|AR PL UMing TW|Noto Serif CJK SC|SimSun", 0, false },
    { "", "MS Mincho|Noto Serif CJK JP|Noto Serif CJK SC|SimSun", 0, false },
    { "", "Batang|Noto Serif CJK KR|Noto Serif CJK SC|SimSun", 0, false },
    { "", heiFamilies, 0, false },
    { "", "Noto Sans CJK TC|Noto Sans CJK SC|SimHei|WenQuanYi Zen Hei", 0, false },
    { "", "MS Gothic|Noto Sans CJK JP|Noto Sans CJK SC|SimHei", 0, false },
    { "", "Gulim|Noto Sans CJK KR|Noto Sans CJK SC|SimHei", 0, false },
};

// A word may stand anywhere in the key. Null means that the name tells no kind; an empty key gives
// null as well.
const kw_font_kind *kw_font_kind_of(const std::string &key)
{
    for (const kw_font_kind &kind : kinds)
        for (const char *word = kind.words; word;) {
            const char *end = strchr(word, '|');
            // The length keeps find within one word, so the list need not be split into strings.
            if (key.find(word, 0, end ? end - word : strlen(word)) != std::string::npos)
                return &kind;
            word = end ? end + 1 : nullptr;
        }
    return nullptr;
}

const kw_font_kind *kw_font_kind_default(bool serif, int script)
{
    static const int order[] = { 1, 0, 2, 3 }; // by FZ_ADOBE_CNS to FZ_ADOBE_KOREA
    // Japanese is script 2, so without serifs it gets row 2 + 4 = 6, which begins with MS Gothic.
    // A script outside 0 to 3 is treated as simplified Chinese.
    return &defaults[(script >= 0 && script < 4 ? order[script] : 0) + (serif ? 0 : 4)];
}

int kw_symbol_character(const std::string &key, int code)
{
    // Fonts are compared by their beginning, and "wingdings2" begins with "wingdings" too, so its
    // own rows stand first and win.
    static const struct {
        const char *font;
        int code, character;
    } signs[] = {
        { "wingdings2", 'O', 0x2717 },
        { "wingdings2", 'P', 0x2713 },
        { "wingdings2", 'Q', 0x2612 },
        { "wingdings2", 'R', 0x2611 },
        { "wingdings2", 'S', 0x2612 },
        { "wingdings2", 0xa3, 0x25a1 },
        { "wingdings", 'J', 0x263a },
        { "wingdings", 'l', 0x25cf },
        { "wingdings", 'm', 0x25cb },
        { "wingdings", 'n', 0x25a0 },
        { "wingdings", 'o', 0x25a1 },
        { "wingdings", 'p', 0x25a1 },
        { "wingdings", 'q', 0x25a1 },
        { "wingdings", 'r', 0x25a1 },
        { "wingdings", 'u', 0x25c6 },
        { "wingdings", 'v', 0x2756 },
        { "wingdings", 0x9f, 0x2022 },
        { "wingdings", 0xa7, 0x25aa },
        { "wingdings", 0xa8, 0x25a1 },
        { "wingdings", 0xab, 0x2605 },
        { "wingdings", 0xd8, 0x27a2 },
        { "wingdings", 0xe0, 0x2192 },
        { "wingdings", 0xfb, 0x2717 },
        { "wingdings", 0xfc, 0x2713 },
        { "wingdings", 0xfd, 0x2612 },
        { "wingdings", 0xfe, 0x2611 },
        { "symbol", 0xb7, 0x2022 },
    };
    // One entry for each code from 'A' to 'z', with the six signs between 'Z' and 'a' in their
    // places. 'a' is 32 behind 'A' and gives α.
    static const char32_t greek[] = U"ΑΒΧΔΕΦΓΗΙϑΚΛΜΝΟΠΘΡΣΤΥςΩΞΨΖ[\\]^_`αβχδεφγηιϕκλμνοπθρστυϖωξψζ";
    // For other fonts the code is returned untouched, even from the private range.
    if (key.compare(0, 9, "wingdings") != 0 && key != "symbol" && key != "symbolmt")
        return code;
    // Symbol fonts often have their codes moved up by 0xf000. 0xf0fc becomes 0xfc, which in
    // Wingdings is the tick 0x2713.
    const int plain = code >= 0xf020 && code <= 0xf0ff ? code - 0xf000 : code;
    for (const auto &sign : signs)
        if (sign.code == plain && key.compare(0, strlen(sign.font), sign.font) == 0)
            return sign.character;
    // Of the keys let through above, only those of Symbol begin with an s. A Wingdings code
    // without a row comes back as the plain code.
    return key[0] == 's' && plain >= 'A' && plain <= 'z' ? int(greek[plain - 'A']) : plain;
}

// Control characters, blanks of any width, the soft hyphen and marks without width. The range ends
// at 0x200f because visible hyphens and dashes begin at 0x2010.
bool kw_is_unseen(int character)
{
    return character <= 0x20 || (character >= 0x7f && character <= 0xa0) || character == 0xad
        || character == 0x3000 || (character >= 0x2000 && character <= 0x200f)
        || (character >= 0x2028 && character <= 0x202f) || character == 0xfeff;
}

// Joiners, direction marks, variation selectors and tags: they show nothing themselves but can
// alter how the characters beside them look or are ordered.
bool kw_changes_neighbours(int character)
{
    return kw_is_joiner(character) || character == 0x34f || character == 0x61c
        || (character >= 0x180b && character <= 0x180f) || (character >= 0x2060 && character <= 0x206f)
        || (character >= 0xfe00 && character <= 0xfe0f) || (character >= 0xe0000 && character < 0xe1000);
}

// Wider than the name says: the zero-width space and the two direction marks are in the range too.
bool kw_is_joiner(int character) { return character >= 0x200b && character <= 0x200f; }

// One entry for each code from 0xfb00 to 0xfb06. The last two, with long and with round s, both
// read "st". Null for anything else.
const char *kw_ligature_letters(int character)
{
    static const char *const letters[] = { "ff", "fi", "fl", "ffi", "ffl", "st", "st" };
    return character >= 0xfb00 && character <= 0xfb06 ? letters[character - 0xfb00] : nullptr;
}

// Radicals have codes of their own, but look like ordinary letters that more fonts contain. The
// place in the table is the distance from 0x2e80: 0x2e82 has place 2 and becomes 乛, while 0x2e80
// meets a blank and is returned as it is. A letter put in or taken out would shift those behind
// it.
int kw_radical_letter(int character)
{
    const int first = 0x2e80;
    // A blank: no font draws a letter the same way.
    static const char16_t letters[] = u"　　乛乚　亻　　　刂　㔾　　兀尣尢　巳幺彑彐忄　扌攵　旡　　歺母民氵"
                                      u"　灬爫　丬　犭　　罒　礻　糹纟罓"
                                      u"罒㓁　　　　　耂肀　　　艹艹艹虎衤覀西见角　讠贝　车辶辶辶　钅長镸长"
                                      u"门　阝　青韦页风飞食　飠饣　马骨"
                                      u"鬼鱼鸟卤麦黄黾斉齐歯齿竜龙龜亀龟"
                                      u"　　　　　　　　　　　　"
                                      u"一丨丶丿乙亅二亠人儿入八冂冖冫几凵刀力勹匕匚匸十卜卩厂厶又口囗土士夂"
                                      u"夊夕大女子宀寸小尢尸屮山巛工己巾"
                                      u"干幺广廴廾弋弓彐彡彳心戈户手支攴文斗斤方无日曰月木欠止歹殳毋比毛氏气"
                                      u"水火爪父爻爿片牙牛犬玄玉瓜瓦甘生"
                                      u"用田疋疒癶白皮皿目矛矢石示禸禾穴立竹米糸缶网羊羽老而耒耳聿肉臣自至臼"
                                      u"舌舛舟艮色艸虍虫血行衣襾見角言谷"
                                      u"豆豕豸貝赤走足身車辛辰辵邑酉釆里金長門阜隶隹雨靑非面革韋韭音頁風飛食"
                                      u"首香馬骨高髟鬥鬯鬲鬼魚鳥鹵鹿麥麻"
                                      u"黃黍黑黹黽鼎鼓鼠鼻齊齒龍龜龠";
    // One less than the size, so that the closing zero is not taken for a letter.
    const int place = character - first, count = int(std::size(letters)) - 1;
    return place >= 0 && place < count && letters[place] != u'　' ? letters[place] : character;
}

// Digits, ASCII signs and control characters count as Latin as well.
bool kw_is_latin(int character) { return character < 0x250 || (character >= 0x1e00 && character < 0x1f00); }

bool kw_is_full_width(int character)
{
    // The end of each range is the first character outside it.
    static const struct {
        int first, end;
    } ranges[] = { { 0x2e80, 0xa4d0 }, { 0xac00, 0xd7a4 }, { 0xf900, 0xfb00 }, { 0xfe10, 0xfe50 },
        { 0xff00, 0xfff0 }, { 0x20000, 0x110000 } };
    return std::any_of(std::begin(ranges), std::end(ranges),
        [character](const auto &range) { return character >= range.first && character < range.end; });
}

// Covers scripts that need shaping or run from right to left, such as Hebrew, Arabic and those of
// India, with their presentation forms. The mark 0x200f is a range of its own, and 0xfeff is just
// outside the last one.
bool kw_changes_shape(int character)
{
    static const struct {
        int first, end;
    } ranges[] = { { 0x590, 0x10a0 }, { 0x1780, 0x18b0 }, { 0x1900, 0x1ab0 }, { 0x1b00, 0x1c50 },
        { 0x200f, 0x2010 }, { 0xa800, 0xa830 }, { 0xa840, 0xa880 }, { 0xfb1d, 0xfe00 }, { 0xfe70, 0xfeff } };
    return std::any_of(std::begin(ranges), std::end(ranges),
        [character](const auto &range) { return character >= range.first && character < range.end; });
}

bool kw_changes_shape(const char *text)
{
    for (int character = 0; *text;) {
        // fz_chartorune returns how many bytes it has read, at least one, so the loop moves on
        // even over broken UTF-8. The text must not be null; an empty one gives false.
        text += fz_chartorune(&character, text);
        if (kw_changes_shape(character))
            return true;
    }
    return false;
}

// Turns the forms made for vertical lines back into the usual signs. 0xfe12 is the third of its
// row and gives 。, 0xfe35 the fifth of the next and gives （.
int kw_upright_letter(int character)
{
    static const struct {
        int first;
        std::u16string_view letters;
    } forms[] = { { 0xfe10, u"，、。：；！？〖〗…" }, { 0xfe31, u"—–＿﹏（）｛｝〔〕【】《》〈〉「」『』" },
        { 0xfe47, u"［］" } };
    // The number of letters sets where a row ends, so a row can grow without a second number to
    // keep in step.
    for (const auto &row : forms)
        if (character >= row.first && character < row.first + int(row.letters.size()))
            return row.letters[size_t(character - row.first)];
    return character;
}

const char *kw_font_style_name(fz_font *font)
{
    // The text belongs to the FreeType face and lasts no longer than the font. Fonts without such
    // a face, like Type 3 fonts, give null.
    return font && font->ft_face ? static_cast<FT_Face>(font->ft_face)->style_name : nullptr;
}

const char *kw_font_format_name(fz_font *font)
{
    // FreeType answers with a constant text such as "TrueType" or "CFF", which need not be freed.
    return font && font->ft_face ? FT_Get_Font_Format(static_cast<FT_Face>(font->ft_face)) : nullptr;
}

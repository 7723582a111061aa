#include "engine/ofd/read/elements.h"

#include "engine/fitz/util.h"
#include "engine/ofd/read/values.h"

#include <algorithm>
#include <strings.h>
#include <unordered_map>

static const char drawn[] = "TextObject|PathObject|ImageObject|CompositeObject|PageBlock|VideoObject="
                            "ImageObject|Vector3DObject=ImageObject*";

// What stands below an element of a type, as GB/T 33190 has it: in this order, once or (*) as often as it
// likes; of those between | one. An element is of the type behind its =, else of that with its name.
static const struct {
    const char *type, *children;
    bool shows = true; // else it tells of what is shown, or follows a click
} types[] = {
    { "OFD", "DocBody*" },
    { "DocBody", "DocInfo DocRoot Versions Signatures=Words" },
    { "DocInfo",
        "DocID Title Author Subject Abstract CreationDate ModDate DocUsage Cover Keywords Creator "
        "CreatorVersion CustomDatas",
        false },
    { "Keywords", "Keyword*", false },
    { "CustomDatas", "CustomData*", false },
    { "Versions", "Version*" },
    { "DocVersion", "FileList DocRoot" },
    { "FileList", "File*", false },
    { "Document",
        "CommonData Pages Outlines Permissions Actions VPreferences Bookmarks Annotations=Name "
        "CustomTags=Words Attachments=Words Extensions=Words "
        "Fields=Words PermissionsEncrypt=Words" }, // this reader's own
    { "CommonData", "MaxUnitID=Words PageArea PublicRes* DocumentRes* TemplatePage* DefaultCS" },
    { "PageArea", "PhysicalBox ApplicationBox ContentBox BleedBox CropBox Rotate" }, // these, too
    { "Pages", "Page=Name*" },
    { "Outlines", "OutlineElem*", false },
    { "OutlineElem", "Actions OutlineElem*", false },
    { "Permissions", "Edit Annot=Name Export Signature Watermark PrintScreen Print ValidPeriod", false },
    { "VPreferences", "PageMode PageLayout TabDisplay HideToolbar HideMenubar HideWindowUI ZoomMode|Zoom",
        false },
    { "Bookmarks", "Bookmark*", false },
    { "Bookmark", "Dest", false },

    { "Page", "Template* PageRes* Area=PageArea Content Actions" },
    { "Content", "Layer*" },
    { "Layer", drawn },
    { "PageBlock", drawn },
    { "TextObject", "Actions Clips FillColor=Color StrokeColor=Color CGTransform* TextCode*" },
    { "CGTransform", "Glyphs" },
    { "PathObject", "Actions Clips StrokeColor=Color FillColor=Color AbbreviatedData" },
    { "ImageObject", "Actions Clips Border" },
    { "Border", "BorderColor=Color" },
    { "CompositeObject", "Actions Clips" },
    { "Clips", "Clip*" },
    { "Clip", "Area=ClipArea*" },
    { "ClipArea", "Path=PathObject|Text=TextObject" },
    { "Color",
        "Pattern|AxialShd=Shading|RadialShd=Shading|GouraudShd=Mesh|LaGouraudShd=Mesh|LaGourandShd=Mesh" },
    { "Pattern", "CellContent=PageBlock" },
    { "Shading", "Segment*" },
    { "Segment", "Color" },
    { "Mesh", "Point* BackColor=Color" },
    { "Point", "Color" },
    { "Actions", "Action*", false },
    { "Action", "Region Goto|URI|GotoA|Sound|Movie|Vector3D", false }, // the last is this reader's own
    { "Goto", "Dest|Bookmark", false },
    { "Region", "Area=Outline*", false },
    { "Outline", "Move|Line|QuadraticBezier|CubicBezier|Arc|Close*", false },

    { "Res", "ColorSpaces|DrawParams|Fonts|MultiMedias|CompositeGraphicUnits*" },
    { "ColorSpaces", "ColorSpace*" },
    { "ColorSpace", "Palette" },
    { "Palette", "CV*" },
    { "DrawParams", "DrawParam*" },
    { "DrawParam", "FillColor=Color StrokeColor=Color" },
    { "Fonts", "Font*" },
    { "Font", "FontFile" },
    { "MultiMedias", "MultiMedia*" },
    { "MultiMedia", "MediaFile" },
    { "CompositeGraphicUnits", "CompositeGraphicUnit*" },
    { "CompositeGraphicUnit", "Thumbnail=Words Substitution Content=PageBlock" },

    { "Annotations", "Page=AnnotatedPage*" },
    { "AnnotatedPage", "FileLoc" },
    { "PageAnnot", "Annot*" },
    { "Annot", "Remark=Words Parameters Appearance=PageBlock" },
    { "Parameters", "Parameter*", false },

    { "Signatures", "MaxSignId Signature*", false },
    { "Words", "", false },
};

// What those attributes and elements hold that place things and let them show: so many numbers, * any, a
// whole one (#), those of a colour, up to 255 each (%), or a yes or no (?), or never a yes (-): sizes would
// follow the window. A path (~) has the standard's commands. The number of a thing has digits alone (n), and
// of words (w) each has one spelling.
static const struct {
    std::string_view name;
    char holds;
} values[] = { { "Boundary", '4' }, { "CTM", '6' }, { "Size", '1' }, { "X", '1' }, { "Y", '1' },
    { "DeltaX", '*' }, { "DeltaY", '*' }, { "HScale", '1' }, { "Alpha", '%' }, { "Value", '%' },
    { "LineWidth", '1' }, { "DashPattern", '*' }, { "Visible", '?' }, { "Fill", '?' }, { "Stroke", '?' },
    { "PhysicalBox", '4' }, { "ApplicationBox", '4' }, { "ReadDirection", '#' }, { "CharDirection", '#' },
    { "CodePosition", '#' }, { "CodeCount", '#' }, { "GlyphCount", '#' }, { "NoZoom", '-' },
    { "NoRotate", '-' }, { "AbbreviatedData", '~' }, { "Font", 'n' }, { "ResourceID", 'n' },
    { "DrawParam", 'n' }, { "Relative", 'n' }, { "ColorSpace", 'n' }, { "TemplateID", 'n' },
    { "PageID", 'n' }, { "Index", 'n' },
    { "CV", '%' }, { "Position", '*' }, { "StartPoint", '*' }, { "EndPoint", '*' }, { "Current", '?' },
    { "Rule", 'w' }, { "Type", 'w' }, { "ZOrder", 'w' } };

namespace {

struct Place {
    int order = 0; // from 1
    bool repeats = false;
    int type = 0;
};

// Types and names by their numbers, from 1: those of one without a row have none below them.
struct Schema {
    Schema()
    {
        for (const auto &row : types)
            numbers.emplace(row.type, int(numbers.size()) + 1);
        below.resize(numbers.size() + 1);
        for (const auto &row : types) {
            int order = 0;
            for (const std::string_view group : kw_split(row.children, ' ')) {
                const bool repeats = group.back() == '*';
                ++order;
                for (const std::string_view child : kw_split(group.substr(0, group.size() - repeats), '|')) {
                    const size_t equals = child.find('=');
                    const std::string_view name = child.substr(0, equals);
                    const auto type = numbers.find(equals == child.npos ? name : child.substr(equals + 1));
                    const int number = type == numbers.end() ? 0 : type->second;
                    below[size_t(numbers[row.type])][name] = { order, repeats, number };
                    const bool shows = row.shows && (!number || types[number - 1].shows);
                    int &kind = kinds[name];
                    kind = std::max(kind, int(shows ? XML_SHOWS : XML_DESCRIBES));
                    usual.emplace(name, number);
                }
            }
        }
        for (const auto &[name, number] : numbers) {
            usual[name] = number;
            kinds.emplace(name, XML_DESCRIBES);
        }
    }

    Place place(int type, std::string_view name) const
    {
        const auto &children = below[size_t(std::max(type, 0))];
        const auto found = children.find(name);
        return found == children.end() ? Place() : found->second;
    }

    std::unordered_map<std::string_view, int> numbers, kinds, usual; // the type of a name that stands alone
    std::vector<std::unordered_map<std::string_view, Place>> below;  // by type
};

} // namespace

static const Schema &schema()
{
    static const Schema schema;
    return schema;
}

static int typeOf(std::string_view name)
{
    const auto found = schema().usual.find(name);
    return found == schema().usual.end() ? 0 : found->second;
}

ofd_xml *ofd_add_element(fz_context *ctx, ofd_xml *parent, const char *name, ofd_xml_attr *attributes)
{
    ofd_xml *element = kw_xml_append_child(ctx, parent, name, attributes);
    const char *tag = element ? fz_xml_tag(parent) : nullptr;
    const int type = tag ? typeOf(tag) : 0, place = schema().place(type, name).order;
    if (!place)
        return element;
    ofd_xml *before = nullptr;
    for (ofd_xml *child = fz_xml_down(parent); child != element; child = fz_xml_next(child)) {
        const int other = fz_xml_tag(child) ? schema().place(type, fz_xml_tag(child)).order : 0;
        if (other && other <= place)
            before = child;
    }
    kw_xml_attach_behind(ctx, parent, before, element);
    return element;
}

ofd_xml *ofd_ensure_element(fz_context *ctx, ofd_xml *parent, const char *name)
{
    ofd_xml *found = fz_xml_find_down(parent, name);
    return found ? found : ofd_add_element(ctx, parent, name, nullptr);
}

ofd_xml *ofd_named_or_first(ofd_xml *parent, const char *name)
{
    ofd_xml *found = fz_xml_find_down(parent, name);
    return found ? found : fz_xml_down(parent);
}

bool ofd_set_child_text(fz_context *ctx, ofd_xml *parent, const char *name, const char *text)
{
    return !kw_xml_set_text(ctx, ofd_ensure_element(ctx, parent, name), text);
}

void ofd_remove_entry(fz_context *ctx, ofd_xml *element)
{
    ofd_xml *list = fz_xml_up(element);
    kw_xml_remove(ctx, element);
    for (const char *name : { "Outlines", "Bookmarks", "CustomDatas", "MultiMedias", "Fonts", "ColorSpaces",
             "DrawParams", "CompositeGraphicUnits" })
        if (list && !fz_xml_down(list) && fz_xml_is_tag(list, name))
            return kw_xml_remove(ctx, list);
}

static kw_xml_place placeElement(int parent, std::string_view name)
{
    const auto kind = schema().kinds.find(name);
    if (kind == schema().kinds.end())
        return {};
    const Place place = schema().place(parent, name);
    const bool isRoot = parent < 0;
    return { kind->second | (name == "PageRes" ? XML_HAS_PAGE_RES : 0)
            | (name == "CommonData" ? XML_HAS_COMMON_DATA : 0),
        isRoot || place.order > 0, place.repeats || isRoot ? 0 : place.order,
        isRoot ? typeOf(name) : place.type };
}

// They are long: a text has all its offsets, and a path each of its places.
struct Letters {
    bool are[256] = {};
    constexpr explicit Letters(std::string_view all)
    {
        for (const char letter : all)
            are[(unsigned char)letter] = true;
    }
    bool make(std::string_view text) const
    {
        bool all = true;
        for (const char letter : text)
            all &= are[(unsigned char)letter];
        return all;
    }
};
// Programs write offsets as they like: "g 3 2.5", "G3,2.5". Paths have commands beside their numbers.
static constexpr Letters offsetLetters("0123456789+-.,eEgG \t\r\n"),
    pathLetters("0123456789+-.,eE \t\r\nSMLQBAC");

// XML Schema 2, 3.2.5
static bool areNumbers(std::string_view text, int count)
{
    const char *const blanks = " \t\r\n";
    const auto pass = [&](const char *bytes) {
        const size_t length = std::min(text.find_first_not_of(bytes), text.size());
        text.remove_prefix(length);
        return length;
    };
    const auto passOne = [&](std::string_view any) {
        const bool is = !text.empty() && any.find(text[0]) != any.npos;
        text.remove_prefix(is);
        return is;
    };
    const char *const digits = "0123456789";
    for (pass(blanks); !text.empty(); --count) {
        passOne("+-");
        const size_t whole = pass(digits);
        if (!(passOne(".") ? whole + pass(digits) : whole)
            || (passOne("eE") && (passOne("+-"), !pass(digits))) || (!pass(blanks) && !text.empty()))
            return false;
    }
    return !count;
}

// Others go to the nearest one that there is, or count from 0 again. A "#" begins a hexadecimal one.
static bool areShares(std::string_view text)
{
    int count = 0;
    for (; !text.empty(); ++count) {
        const size_t end = std::min(text.find_first_of(" ,\t\r\n"), text.size());
        const std::string one(text.substr(0, end));
        text.remove_prefix(std::min(end + 1, text.size()));
        if (one.empty())
            --count;
        else if (one[0] != '#'
            && (!areNumbers(one, 1) || one.find_first_of("eE-") != one.npos || atof(one.c_str()) > 255))
            return false;
    }
    return count == 1 || count == 3 || count == 4;
}

static std::string_view trimmed(std::string_view text)
{
    const size_t from = std::min(text.find_first_not_of(" \t\r\n"), text.size());
    return text.substr(from, text.find_last_not_of(" \t\r\n") + 1 - from);
}

// What nobody can read counts as missing, which means yes: a "True" does no harm.
static bool isDecided(std::string_view text)
{
    text = trimmed(text);
    return text == "false" || text == "0" || text == "1"
        || (text.size() == 4 && !strncasecmp(text.data(), "true", 4));
}

// Some programs give names, which nobody takes for a number.
static bool isPlainNumber(std::string_view text)
{
    text = trimmed(text); // elements of that name hold blanks
    return (text.size() < 10 && text.find_first_not_of("0123456789") == text.npos)
        || text.find_first_of("0123456789+-.") != 0;
}

// Some take "background" for that, and others for what stands there by default.
static bool isSpelt(std::string_view text)
{
    const std::string own(text);
    for (const char *word : { "Background", "Foreground", "Even-Odd" })
        if (ofd_is_word(own.c_str(), word))
            return text == word;
    return true;
}

// Digits before the point; an exponent that makes a number larger may mean any number of them.
static int longestNumber(std::string_view text)
{
    const int unknown = 99;
    int longest = 0, digits = 0;
    bool fraction = false;
    for (size_t i = 0; i < text.size(); ++i)
        if (const char letter = text[i]; letter >= '0' && letter <= '9') {
            digits += !fraction && (digits || letter != '0');
            longest = std::max(longest, digits);
        } else {
            const bool isLarge = (letter == 'e' || letter == 'E') && i && text[i - 1] <= '9'
                && text.find_first_of("-0", i) != i + 1;
            longest = isLarge ? unknown : longest;
            fraction = letter == '.';
            digits = 0;
        }
    return longest;
}

static bool hasValue(std::string_view name, std::string_view text)
{
    for (const auto &value : values)
        if (value.name == name) {
            if (value.holds == 'n' || value.holds == 'w')
                return value.holds == 'w' ? isSpelt(text) : isPlainNumber(text);
            int &longest = name == "CTM" ? ofd_longest_numbers.matrix : ofd_longest_numbers.place;
            longest = std::max(longest, longestNumber(text));
            return value.holds == '?' ? isDecided(text)
                : value.holds == '~'  ? pathLetters.make(text)
                : value.holds == '-'  ? isDecided(text) && text.find_first_of("1tT") == text.npos
                : value.holds == '*'  ? offsetLetters.make(text)
                // Programs add a fraction, which changes little, but "2e2" means 2 to many.
                : value.holds == '#' ? areNumbers(text, 1) && text.find_first_of("eE") == text.npos
                : value.holds == '%' ? areShares(text)
                                     : areNumbers(text, value.holds - '0');
        }
    return true;
}

const kw_xml_schema ofd_schema = { placeElement, hasValue };

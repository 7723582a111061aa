/*
 * Tables of the format's elements and values serve two ends: a new element finds its place among
 * its siblings, and a scan of the XML learns through ofd_schema whether elements and values are as
 * expected. Schema turns the tables into maps once, at first use. ofd_add_element and placeElement
 * ask it for positions, while hasValues asks it which rule a value follows and has isWritten apply
 * that rule, mostly by means of Numbers. On the way hasValues also collects findings in the shared
 * ofd_noted, which it adds to and doesn't reset.
 */
#include "engine/ofd/read/elements.h"

#include "engine/fitz/util.h"
#include "engine/ofd/read/values.h"

#include <algorithm>
#include <cmath>
#include <strings.h>
#include <unordered_map>

// Layer and PageBlock share this one group. The * at its end holds for the whole of it, so these
// objects may come in any mixture and order.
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

// What those attributes and elements hold that drawing asks for: so many numbers, * any, a whole one (#) or a
// direction (d), within these bounds; those of a colour, up to 255 each (%); or a yes or no (?), or never a
// yes
// (-): sizes would follow the window. Offsets (g) may say how often one stands there, and a path (~) has the
// standard's commands. The number of a thing has digits alone (n), and of words (w) each has one spelling.
static const float far = 1e30f, tiny = 1e-6f;
// Both bounds are inclusive, so tiny as the least one demands more than 0. A name belongs in one
// row: of two, the first would count.
static const struct {
    char holds;
    const char *names;
    float least = -far, most = far;
} values[] = { { '1', "Size X Y DashOffset Angle" },
    { '1', "LineWidth XStep YStep MapUnit StartRadius EndRadius HorizonalCornerRadius VerticalCornerRadius",
        0 },
    { '1', "HScale MiterLimit Width Height", tiny }, { '1', "Eccentricity Position", 0, 1 },
    { '4', "Boundary PhysicalBox ApplicationBox" }, { '6', "CTM" }, { '*', "StartPoint EndPoint" },
    { '*', "DashPattern", 0 }, { '#', "Extend", 0, 3 }, { 'd', "ReadDirection CharDirection", 0, 270 },
    { '#', "CodePosition CodeCount GlyphCount Weight EdgeFlag VerticesPerRow BitsPerComponent", 0 },
    { '%', "Alpha Value CV" }, { '?', "Visible Fill Stroke Current Italic Bold TransFlag" },
    { '-', "NoZoom NoRotate" }, { 'g', "DeltaX DeltaY" }, { '~', "AbbreviatedData" },
    { 'n', "Font ResourceID DrawParam Relative ColorSpace TemplateID PageID Index ImageMask Substitution" },
    { 'w', "Type Rule ZOrder Cap Join MapType ReflectMethod RelativeTo" } };

namespace {

struct Place {
    // 0 says that the parent's row doesn't have this name.
    int order = 0; // from 1
    bool repeats = false;
    // 0 is a type without a row.
    int type = 0;
};

// Types and names by their numbers, from 1: those of one without a row have none below them.
struct Schema {
    Schema()
    {
        // A type's number is its row's position plus 1, and types[number - 1] below relies on
        // that: a type with two rows would shift the numbers of those behind it.
        for (const auto &row : types)
            numbers.emplace(row.type, int(numbers.size()) + 1);
        // One more than there are types, so that below[0] stays empty and an unknown type has no
        // children.
        below.resize(numbers.size() + 1);
        for (const auto &row : types) {
            int order = 0;
            for (const std::string_view group : kw_split(row.children, ' ')) {
                const bool repeats = group.back() == '*';
                ++order;
                // All names of a group get the same order: ZoomMode and Zoom are both 7th in
                // VPreferences. PublicRes* in CommonData is 3rd and repeats.
                for (const std::string_view child : kw_split(group.substr(0, group.size() - repeats), '|')) {
                    const size_t equals = child.find('=');
                    const std::string_view name = child.substr(0, equals);
                    // A type without a row, such as Name, gives 0. That keeps Annot=Name in
                    // Permissions from being taken for the Annot of an annotation file, which has
                    // children.
                    const auto type = numbers.find(equals == child.npos ? name : child.substr(equals + 1));
                    const int number = type == numbers.end() ? 0 : type->second;
                    below[size_t(numbers[row.type])][name] = { order, repeats, number };
                    // It takes both the parent's row and the child's own: Outlines stands in
                    // Document, which shows, but its own row says false. Without a row of its own
                    // the child goes by the parent.
                    const bool shows = row.shows && (!number || types[number - 1].shows);
                    int &kind = kinds[name];
                    // A name that stands below several parents has one kind for all of them, the
                    // larger value.
                    kind = std::max(kind, int(shows ? XML_SHOWS : XML_DESCRIBES));
                    // The first use in the table stays, so Area alone means PageArea and not
                    // ClipArea. The order of the rows therefore matters.
                    usual.emplace(name, number);
                }
            }
        }
        for (const auto &[name, number] : numbers) {
            // A name with a row of its own means that row, whatever the uses above said: Page was
            // entered as Name below Pages and becomes the type Page here.
            usual[name] = number;
            kinds.emplace(name, XML_DESCRIBES);
        }
        for (const auto &row : values)
            for (const std::string_view name : kw_split(row.names, ' '))
                holds.emplace(name, &row);
    }

    Place place(int type, std::string_view name) const
    {
        // Negative stands for the root, which has no parent; it ends in the empty slot 0.
        const auto &children = below[size_t(std::max(type, 0))];
        const auto found = children.find(name);
        return found == children.end() ? Place() : found->second;
    }

    std::unordered_map<std::string_view, int> numbers, kinds, usual; // the type of a name that stands alone
    std::vector<std::unordered_map<std::string_view, Place>> below;  // by type
    std::unordered_map<std::string_view, decltype(&values[0])> holds;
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
    // The element goes to the end first and is then moved. Where appending gave nothing, the type
    // and the place are 0 and null is returned; a name that the table doesn't have below this
    // parent stays last.
    ofd_xml *element = kw_xml_append_child(ctx, parent, name, attributes);
    const char *tag = element ? fz_xml_tag(parent) : nullptr;
    const int type = tag ? typeOf(tag) : 0, place = schema().place(type, name).order;
    if (!place)
        return element;
    ofd_xml *before = nullptr;
    // Ends at the element itself, which was appended as the last child. It goes behind the last
    // sibling whose order is not above its own: a PublicRes (3) between PageArea (2) and
    // TemplatePage (5), and behind any PublicRes that is there. Siblings unknown to the table
    // don't count.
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
    // Fetched before the removal, after which the element no longer leads to its parent.
    ofd_xml *list = fz_xml_up(element);
    kw_xml_remove(ctx, element);
    for (const char *name : { "Outlines", "Bookmarks", "CustomDatas", "MultiMedias", "Fonts", "ColorSpaces",
             "DrawParams", "CompositeGraphicUnits" })
        if (list && !fz_xml_down(list) && fz_xml_is_tag(list, name))
            return kw_xml_remove(ctx, list);
}

// parent is a type's number, or negative for the root element. The answer has the kind with its
// flags, whether the name may stand here, its order and its own type. A repeating element gives 0
// as its order; a root may be anything with a kind and gets its type by name alone.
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

namespace {

// They are long: a text has all its offsets, and a path each of its places.
struct Numbers {
    // What is still unread: the methods below cut off what they accept, so each goes on where the
    // one before stopped.
    std::string_view text;
    int longest = 0; // digits before the point
    // least and most start crossed over, so the first number sets both. As long as none was read
    // they satisfy every pair of bounds in the table.
    double last = 0, least = far, most = -far;

    template <class Is> size_t pass(const Is &is)
    {
        size_t length = 0;
        while (length < text.size() && is(text[length]))
            ++length;
        text.remove_prefix(length);
        return length;
    }
    size_t digits(double *value, bool fraction = false)
    {
        double unit = 1;
        // A fraction continues the value given: "25" behind a 3 gives 3 + 0.2 + 0.05. The result
        // is how many digits there were, 0 if none.
        return pass([&](char one) {
            const bool is = one >= '0' && one <= '9';
            if (is)
                *value = fraction ? *value + (one - '0') * (unit /= 10) : *value * 10 + (one - '0');
            return is;
        });
    }
    bool gap() // or the end
    {
        const auto isBlank = [](char one) {
            return one == ' ' || (one >= '\t' && one <= '\r') || one == ',';
        };
        // True at the end or after at least one blank or comma. Called without using the result,
        // it just skips them.
        return text.empty() || pass(isBlank);
    }
    bool passOne(std::string_view any)
    {
        const bool is = !text.empty() && any.find(text[0]) != any.npos;
        text.remove_prefix(is);
        return is;
    }

    // XML Schema 2, 3.2.5. An exponent that makes it larger may mean any number of digits.
    bool one()
    {
        const auto isZero = [](char digit) { return digit == '0'; };
        // A plus is consumed as well, but the comma operator makes the result false.
        const bool isMinus = passOne("-") || (passOne("+"), false);
        double value = 0, power = 0;
        // Leading zeros are passed separately so that longest leaves them out: "0012" has 2. "5."
        // and ".5" are numbers, a lone "." is none, because its digits add up to 0.
        const size_t zeros = pass(isZero), whole = digits(&value),
                     all = zeros + whole + (passOne(".") ? digits(&value, true) : 0);
        longest = std::max(longest, int(whole));
        bool is = all;
        if (all && passOne("eE")) {
            const bool isSmall = passOne("-") || (passOne("+"), false);
            is = digits(&power);
            value *= std::pow(10, isSmall ? -power : power);
            longest = power > 0 && !isSmall ? 99 : longest;
        }
        last = isMinus ? -value : value;
        least = std::min(least, last);
        most = std::max(most, last);
        return is;
    }
    int list() // how many; -1 where there is anything else
    {
        int count = 0;
        // An empty text gives 0, "1 2,3" gives 3 and "1 2x" gives -1.
        for (gap(); !text.empty(); ++count)
            if (!one() || !gap())
                return -1;
        return count;
    }
    bool offsets() // programs write them as they like: "g 3 2.5", "G3,2.5"
    {
        // For "g 3 2.5" the 3 is read into last just to see that digits are there. one() then
        // overwrites it with 2.5, so the count doesn't enter least and most.
        for (gap(); !text.empty();)
            if ((passOne("gG") && (gap(), !digits(&last) || !gap())) || !one() || !gap())
                return false;
        return true;
    }
    bool path()
    {
        // Both strings go by the same index: Q takes 4 numbers, B 6, A 7 and C none.
        const std::string_view commands = "SMLQBAC", counts = "2224670";
        bool isOpen = false; // a figure
        for (gap(); !text.empty(); gap()) {
            const size_t command = commands.find(text[0]);
            // S and M, the first two, may begin a figure, while the others need an open one: "M 0
            // 0 L 9 0 C" passes, but a further L behind that C doesn't.
            if (command == commands.npos || (!isOpen && command > 1))
                return false;
            isOpen = text[0] != 'C';
            text.remove_prefix(1);
            for (int left = counts[command] - '0'; left > 0; --left) {
                // The fourth and fifth of an arc's seven numbers, which must be 0 or 1. Behind a
                // command's last number no gap is needed, so "L 1 2C" passes.
                const bool isFlag = counts[command] == '7' && (left == 3 || left == 4); // of an arc
                if (gap(), !one() || (left > 1 && !gap()) || (isFlag && last != 0 && last != 1))
                    return false;
            }
        }
        return true;
    }
};

} // namespace

// Others go to the nearest one that there is, or count from 0 again. A "#" begins a hexadecimal one.
static int countShares(std::string_view text)
{
    int count = 0;
    for (Numbers all = { text }; all.gap(), !all.text.empty(); ++count) {
        const std::string one(all.text.substr(0, all.text.find_first_of(" ,\t\r\n")));
        // Reading also moves past the number. At a "#" nothing is consumed, so the whole token can
        // still be cut off below.
        const bool isWritten = one.find_first_of("eE-") == one.npos && all.one() && all.gap();
        if (one[0] != '#' && (!isWritten || ofd_parse_float(one.c_str(), nullptr) > 255))
            return 0;
        if (one[0] == '#') { // "#FF #00 #00", "#FF0000"
            // The loop adds the last 1 itself: "#FF0000" has 7 characters, which is 3 - 1 here and
            // 3 in the end; "#FF" gives 0 here and 1 in the end.
            count += int(one.size() / 2) - 1;
            all.text.remove_prefix(one.size());
        }
    }
    return count;
}

static std::string_view trimmed(std::string_view text)
{
    // With nothing but blanks, from is the size, and substr gives an empty view whatever length
    // comes out.
    const size_t from = std::min(text.find_first_not_of(" \t\r\n"), text.size());
    return text.substr(from, text.find_last_not_of(" \t\r\n") + 1 - from);
}

static bool isFalse(std::string_view text) { return trimmed(text) == "false" || trimmed(text) == "0"; }

// What nobody can read counts as missing, which means yes: a "True" does no harm.
static bool isDecided(std::string_view text)
{
    // "False" with a capital is neither of these and is refused.
    return isFalse(text) || trimmed(text) == "1" || ofd_is_word(std::string(text).c_str(), "true");
}

// Some programs give names, which nobody takes for a number.
static bool isPlainNumber(std::string_view text)
{
    text = trimmed(text); // elements of that name hold blanks
    // At most 9 digits, which an int can hold. A text that begins with no digit, sign or point is
    // a name and passes, as does an empty one; "12a" and "+5" don't.
    return (text.size() < 10 && text.find_first_not_of("0123456789") == text.npos)
        || text.find_first_of("0123456789+-.") != 0;
}

// Some take "background" for that, and others for what stands there by default.
static bool isSpelt(std::string_view text, bool any)
{
    const std::string own(text);
    const auto isIt = [&](const char *word) { return ofd_is_word(own.c_str(), word); };
    const char *const usual[] = { "NonZero", "Body", "Butt", "Miter", "Direct", "Normal", "Object",
        "Triangle" },
                      *const others[] = { "Background", "Foreground", "Even-Odd", "Round", "Square", "Bevel",
                          "Repeat", "Reflect", "Row", "Column", "RowAndColumn", "Page" };
    const auto found = std::find_if(std::begin(others), std::end(others), isIt);
    // A word from others must match letter by letter: "Background" passes, "background" doesn't.
    // For one from usual the spelling that ofd_is_word takes is enough. Unknown words pass for
    // Type alone.
    return found != std::end(others) ? text == *found
                                     : any || std::any_of(std::begin(usual), std::end(usual), isIt);
}

static bool isWritten(
    const decltype(values[0]) &row, std::string_view name, std::string_view text, int *longest)
{
    Numbers all = { text };
    const char holds = row.holds;
    // The order of the cases matters: those above the test for a comma may have commas, those
    // below it may not. So "0,0,10,10" fails as a Boundary, which has to be four numbers with
    // blanks between them.
    const bool is = holds == 'n'      ? isPlainNumber(text)
        : holds == 'w'                ? isSpelt(text, name == "Type")
        : holds == '?'                ? isDecided(text)
        : holds == '-'                ? isFalse(text)
        : holds == '%'                ? countShares(text)
        : holds == '~'                ? all.path()
        : holds == 'g'                ? all.offsets()
        : holds == '*'                ? all.list() >= 0
        : text.find(',') != text.npos ? false
        // Programs add a fraction, which changes little, but "2e2" means 2 to many.
        : holds == '#' ? all.list() == 1 && text.find_first_of("eE") == text.npos
        : holds == 'd' ? all.list() == 1 && std::fmod(all.most, 90) == 0
                       : all.list() == holds - '0';
    *longest = std::max(*longest, all.longest);
    return is && all.least >= row.least && all.most <= row.most;
}

static bool hasValues(std::string_view element, const kw_xml_values &values)
{
    // A bad value doesn't end the loop, since the attributes behind it may still have something to
    // note.
    bool all = true;
    int shares = 0;
    std::string space;
    for (const auto &[name, text] : values) {
        const bool isOther = name == "Substitution";
        ofd_noted.substitutes |= isOther || name == "BlendMode" || name == "TQMask";
        ofd_noted.is_one_sided |= isOther || (name == "Print" && ofd_is_false(std::string(text).c_str()))
            || (name == "Subtype" && text == "RectMask");
        const auto known = schema().holds.find(name);
        if (known == schema().holds.end())
            continue;
        // Blocks and layers are lists, and no readers agree what else of one counts.
        const bool isStray = element == "PageBlock"
            || (element == "Layer" && name == "Visible" && isFalse(text));
        // Once a value has failed, later ones aren't read any more and add nothing to the digit
        // counts. Those of a CTM are kept apart from the rest.
        all = all && !isStray
            && isWritten(*known->second, name, text, name == "CTM" ? &ofd_noted.matrix : &ofd_noted.place);
        if (name == "ColorSpace")
            space = text;
        else if (name == "Value" || name == "Index") {
            all = all && !shares; // one of the two
            // A Value gives its positive number of shares, an Index a negative one: 0 becomes -1
            // and 4 becomes -5. So an Index of 0 isn't mistaken for no colour, and a second of the
            // two is noticed above.
            shares = name == "Value" ? countShares(text) : -1 - fz_atoi(std::string(text).c_str());
        }
    }
    // Done after the loop, because ColorSpace may follow Value among the attributes. FillColor,
    // StrokeColor and the like are of the type Color and count, too.
    if (shares && typeOf(element) == typeOf("Color"))
        ofd_noted.colors.emplace(space, shares);
    return all;
}

const kw_xml_schema ofd_schema = { placeElement, hasValues };

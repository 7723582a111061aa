#include "engine/ofd/read/elements.h"

#include <algorithm>
#include <cstring>

// Elements of parents that no row names may stand in any order.
static const struct {
    const char *parent, *children;
} orders[] = {
    { "DocBody", "DocInfo DocRoot Versions Signatures" },
    { "DocInfo",
        "DocID Title Author Subject Abstract CreationDate ModDate DocUsage Cover Keywords Creator "
        "CreatorVersion CustomDatas" },
    { "Document",
        "CommonData Pages Outlines Permissions Actions VPreferences Bookmarks Annotations CustomTags "
        "Attachments Extensions" },
    { "CommonData", "MaxUnitID PageArea PublicRes DocumentRes TemplatePage DefaultCS" },
    { "PageArea", "PhysicalBox ApplicationBox ContentBox BleedBox" },
    { "Permissions", "Edit Annot Export Signature Watermark PrintScreen Print ValidPeriod" },
    { "Page", "Template PageRes Area Content Actions" },
    { "Area", "PhysicalBox ApplicationBox ContentBox BleedBox Rotate" },
    { "Signatures", "MaxSignId Signature" },
    { "OutlineElem", "Actions OutlineElem" },
    { "Annot", "Remark Parameters Appearance" },
    { "PathObject", "Actions Clips StrokeColor FillColor AbbreviatedData" },
    { "Path", "Actions Clips StrokeColor FillColor AbbreviatedData" }, // of a clip area
    { "TextObject", "Actions Clips FillColor StrokeColor CGTransform TextCode" },
    { "ImageObject", "Actions Clips Border" },
    { "CompositeObject", "Actions Clips" },
};

// The place of the name in the row, 0 when it has none.
static size_t placeOf(const char *row, const char *name)
{
    const size_t length = name ? strlen(name) : 0;
    for (const char *at = length ? row : nullptr; at && (at = strstr(at, name)); at += length) {
        if ((at == row || at[-1] == ' ') && (!at[length] || at[length] == ' '))
            return size_t(at - row) + 1;
    }
    return 0;
}

ofd_xml *ofd_add_element(fz_context *ctx, ofd_xml *parent, const char *name, ofd_xml_attr *attributes)
{
    ofd_xml *element = kw_xml_append_child(ctx, parent, name, attributes);
    for (const auto &order : orders) {
        const size_t place = element && fz_xml_is_tag(parent, order.parent) ? placeOf(order.children, name)
                                                                            : 0;
        if (!place)
            continue;
        ofd_xml *before = nullptr;
        for (ofd_xml *child = fz_xml_down(parent); child != element; child = fz_xml_next(child)) {
            const size_t other = placeOf(order.children, fz_xml_tag(child));
            if (other && other <= place)
                before = child;
        }
        kw_xml_attach_behind(ctx, parent, before, element);
        break;
    }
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
    for (const char *name : { "Outlines", "Bookmarks", "CustomDatas", "MultiMedias" })
        if (list && !fz_xml_down(list) && fz_xml_is_tag(list, name))
            return kw_xml_remove(ctx, list);
}

// What pages are made of, and where it lies.
static const char shown[]
    = "DocBody DocRoot Versions Version Document CommonData PageArea PhysicalBox ApplicationBox ContentBox "
      "BleedBox "
      "PublicRes DocumentRes TemplatePage DefaultCS Pages Page Template PageRes Area Content Layer PageBlock "
      "TextObject PathObject ImageObject CompositeObject Clips Clip Path Text AbbreviatedData FillColor "
      "StrokeColor "
      "Pattern CellContent AxialShd RadialShd GouraudShd LaGouraudShd Segment Point BackColor Color "
      "CGTransform "
      "Glyphs TextCode Border BorderColor Fonts Font FontFile ColorSpaces ColorSpace Palette CV DrawParams "
      "DrawParam "
      "MultiMedias MultiMedia MediaFile CompositeGraphicUnits CompositeGraphicUnit Substitution Annotations "
      "FileLoc PageAnnot Annot Appearance "
      // this reader's, and not the standard's
      "CropBox Rotate VideoObject Vector3DObject";

// What is told of it, and what follows from a click.
static const char described[] = "OFD DocInfo DocID Title Author Subject Abstract CreationDate ModDate "
                                "DocUsage Cover Keywords Keyword Creator "
                                "CreatorVersion CustomDatas CustomData Signatures MaxUnitID Outlines "
                                "OutlineElem Permissions Edit Export "
                                "Signature Watermark PrintScreen Print ValidPeriod Actions Action "
                                "VPreferences PageMode PageLayout TabDisplay "
                                "HideToolbar HideMenubar HideWindowUI ZoomMode Zoom Bookmarks Bookmark "
                                "CustomTags Attachments Extensions "
                                "Region Move Line QuadraticBezier CubicBezier Arc Close Goto Dest URI GotoA "
                                "Sound Movie Res Thumbnail Remark "
                                "Parameters Parameter DocVersion FileList File "
                                // this reader's, and not the standard's
                                "Fields PermissionsEncrypt";

int ofd_element_kind(std::string_view name)
{
    static const auto kinds = [] {
        std::unordered_map<std::string_view, int> kinds;
        for (const auto &[names, kind] : { std::pair<std::string_view, int>(shown, XML_SHOWS),
                 std::pair<std::string_view, int>(described, XML_DESCRIBES) })
            for (size_t from = 0; from < names.size();) {
                const size_t end = std::min(names.find(' ', from), names.size());
                kinds.emplace(names.substr(from, end - from), kind);
                from = end + 1;
            }
        kinds["PageRes"] |= XML_HAS_PAGE_RES;
        kinds["CommonData"] |= XML_HAS_COMMON_DATA;
        return kinds;
    }();
    const auto found = kinds.find(name);
    return found == kinds.end() ? int(XML_UNHEARD_OF) : found->second;
}

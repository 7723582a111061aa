/*
 * Reads and writes what a package says about its active body: DocInfo fields in OFD.xml, and
 * permissions, valid period and viewer preferences in the document part. DocInfo calls work
 * through an ofd_docinfo and the others through an ofd_document_part; setters call changed on it
 * so that the part counts as altered. Readers turn missing elements into defaults, while setters
 * make the elements they need. Clearing a field can also remove custom data, and
 * ofd_renew_mod_date goes through the same getter and setter as other callers.
 */
#include "engine/ofd/read/docinfo.h"

#include "engine/ofd/read/custom_data.h"

#include "engine/fitz/identifiers.h"
#include "engine/ofd/read/bodies.h"
#include "engine/ofd/read/document_xml.h"
#include "engine/ofd/read/elements.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/sealed.h"
#include "engine/ofd/read/values.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <ctime>

static const int cannotWrite = 4;

// ---- DocInfo ----

ofd_docinfo::ofd_docinfo(fz_context *ctx, ofd_document *doc)
    : ctx(ctx)
    , entry(ofd_read_entry_push(ctx, doc, nullptr, "/OFD.xml"))
    , body(entry ? ofd_get_doc_body(ctx, doc, entry->xml) : nullptr)
    , info(fz_xml_find_down(body, "DocInfo"))
{
}

// The elements in body and info belong to the entry's tree, so they must not be used after this
// object is gone.
ofd_docinfo::~ofd_docinfo() { ofd_drop_entry(ctx, entry); }

// Callers check body first, since DocInfo is added under it. The new element is kept in info, so a
// second call adds nothing. Marking the part as changed is left to the caller.
ofd_xml *ofd_docinfo::create()
{
    if (!info)
        info = ofd_add_element(ctx, body, "DocInfo", nullptr);
    return info;
}

void ofd_docinfo::changed() const { ofd_set_entry_state(entry, ENTRY_CHANGED); }

// Empty words leave no stray comma: a, an empty element and b give "a,b".
static std::string joinKeywords(ofd_xml *keywords)
{
    std::string text;
    for (ofd_xml *node = fz_xml_find_down(keywords, "Keyword"); node;
         node = fz_xml_find_next(node, "Keyword")) {
        const char *word = kw_xml_get_text(node);
        if (word && *word)
            text += (text.empty() ? "" : ",") + std::string(word);
    }
    return text;
}

// When a field is repeated, the last element counts. The answer says whether there is one, which
// an empty *value alone can't tell. For Keywords the text lies in child elements, so they are
// joined.
bool ofd_get_doc_info(fz_context *ctx, ofd_document *doc, const char *name, std::string *value)
{
    const ofd_docinfo docinfo(ctx, doc);
    ofd_xml *node = fz_xml_find_down(docinfo.info, name), *last = nullptr;
    for (; node; node = fz_xml_find_next(node, name))
        last = node;
    const char *text = kw_xml_get_text(last);
    if (!strcmp(name, "Keywords"))
        *value = joinKeywords(last);
    else
        *value = ofd_text(text);
    return last != nullptr;
}

// Replaces the whole list instead of merging. An empty value, or one of commas alone, leaves no
// Keywords element. On a failure the words added so far stay.
static bool writeKeywords(fz_context *ctx, ofd_xml *info, const char *value)
{
    if (ofd_xml *old = fz_xml_find_down(info, "Keywords"))
        kw_xml_remove(ctx, old);
    // The step skips a comma but stays on the final zero, and it also runs after continue. For
    // "a,,b" it adds a, meets an empty word at the second comma, then adds b and stops.
    for (const char *at = value; *at; at += *at == ',') {
        const std::string word(at, strcspn(at, ","));
        at += word.size();
        if (word.empty())
            continue;
        ofd_xml *keywords = ofd_ensure_element(ctx, info, "Keywords"); // there is none without words
        if (kw_xml_set_text(ctx, kw_xml_append_child(ctx, keywords, "Keyword", nullptr), word.c_str()))
            return false;
    }
    return true;
}

// What office programs say of a document beside what its reader sees: it goes with that. Other data are of
// use to the programs that wrote them.
static void forgetOthers(fz_context *ctx, ofd_document *doc)
{
    std::string text;
    for (const char *shown : { "Title", "Author", "Subject", "Abstract", "Keywords" })
        if (ofd_get_doc_info(ctx, doc, shown, &text) && !text.empty())
            return;
    // Reached only when all five fields are missing or empty; one that still has text keeps these
    // data.
    for (const char *other :
        { "Company", "Manager", "Comments", "Category", "LastModifiedBy", "SourceModified" })
        ofd_remove_custom_data(ctx, doc, other);
}

int ofd_set_doc_info(fz_context *ctx, ofd_document *doc, const char *name, const char *value)
{
    if (!doc || !name || !value)
        return OFD_ERROR_ARGUMENT;
    ofd_docinfo docinfo(ctx, doc);
    if (!docinfo.body)
        return OFD_ERROR_NO_PART;
    ofd_xml *info = docinfo.create();
    if (!info)
        return OFD_ERROR_NO_NODE;
    // Marked before writing, because writeKeywords takes the old list out first: even a write that
    // fails has altered the tree.
    docinfo.changed();
    if (!strcmp(name, "Keywords"))
        return writeKeywords(ctx, info, value) ? 0 : int(OFD_ERROR_NO_NODE);
    // The success of ofd_set_child_text is true, unlike that of kw_xml_set_text, where 0 means
    // success.
    const int code = ofd_set_child_text(ctx, info, name, value) ? 0 : cannotWrite;
    if (!code && !*value)
        forgetOthers(ctx, doc);
    return code;
}

void ofd_renew_mod_date(fz_context *ctx, ofd_document *doc)
{
    // Decrypted entries don't count as edits. Without this test, setting ModDate would itself turn
    // an untouched document into a changed one.
    const bool changed = std::any_of(doc->entries.begin(), doc->entries.end(), [](const ofd_entry *entry) {
        return entry->state != ENTRY_CLEAN && entry->state != ENTRY_DECRYPTED;
    });
    const std::string today = ofd_format_date(time(nullptr));
    std::string present;
    if (!changed || (ofd_get_doc_info(ctx, doc, "ModDate", &present) && present == today))
        return;
    ofd_entry *signedList = ofd_read_entry(ctx, doc, "/OFDEntries.xml"); // it has digests of all parts
    // ModDate lies in OFD.xml, so writing it would alter a part that a digest or seal covers. In
    // such a document the old date stays.
    if (!signedList && !ofd_is_sealed(ctx, doc, { "/OFD.xml" }))
        ofd_set_doc_info(ctx, doc, "ModDate", today.c_str());
    ofd_drop_entry(ctx, signedList);
}

// ---- permissions ----

static bool allows(const char *text) { return !text || !*text || ofd_is_true(text); }

// The element of Permissions; both are made when missing.
static ofd_xml *ensurePermission(fz_context *ctx, const ofd_document_part &document, const char *name)
{
    return ofd_ensure_element(ctx, ofd_ensure_element(ctx, document.root(), "Permissions"), name);
}

// Some write "2027/1/5" or "20270105": unread, the period would never end.
static std::string periodEnd(const char *written)
{
    const std::string text = ofd_text(written);
    int year = 0, month = 0, day = 0, length = 0;
    for (const char *form : { "%4d%*[^0-9]%2d%*[^0-9]%2d%n", "%4d%2d%2d%n" }) {
        // %n stores how far the scan got but isn't counted in the result, so a full match gives 3.
        if (sscanf(text.c_str(), form, &year, &month, &day, &length) != 3)
            continue;
        char iso[40];
        snprintf(iso, sizeof iso, "%04d-%02d-%02d", year, month, day);
        return (iso + text.substr(size_t(length))).substr(0, 19);
    }
    return text.substr(0, 19);
}

ofd_permissions ofd_get_permissions(fz_context *ctx, ofd_document *doc)
{
    ofd_permissions permissions;
    const struct {
        const char *name;
        bool *allowed;
    } rights[] = { { "Edit", &permissions.edit }, { "Annot", &permissions.annot },
        { "Export", &permissions.export_ }, { "Signature", &permissions.signature },
        { "Watermark", &permissions.watermark }, { "PrintScreen", &permissions.print_screen } };
    const ofd_document_part document(ctx, doc);
    ofd_xml *list = fz_xml_find_down(document.root(), "Permissions");
    // Without a Permissions element each lookup gives null, and allows turns that into a granted
    // right.
    for (const auto &right : rights)
        *right.allowed = allows(kw_xml_get_text(fz_xml_find_down(list, right.name)));

    ofd_xml *print = fz_xml_find_down(list, "Print");
    const char *copies = fz_xml_att(print, "Copies");
    permissions.printable = allows(fz_xml_att(print, "Printable"));
    // A missing or negative count becomes -1, and "3" stays 3. Zero copies switch printing off
    // below, whatever Printable says.
    permissions.copies = copies && fz_atoi(copies) >= 0 ? fz_atoi(copies) : -1;
    if (permissions.copies == 0)
        permissions.printable = false;

    ofd_xml *period = fz_xml_find_down(list, "ValidPeriod");
    permissions.start_date = periodEnd(fz_xml_att(period, "StartDate"));
    permissions.end_date = periodEnd(fz_xml_att(period, "EndDate"));
    return permissions;
}

// Print keeps its state in two attributes, while other rights are the text of their element and
// ignore copies. The name isn't checked against those that ofd_get_permissions reads. Allowing
// Print with 0 copies reads back as not printable.
int ofd_set_permission(fz_context *ctx, ofd_document *doc, const char *name, bool allowed, int copies)
{
    if (!doc || !name)
        return OFD_ERROR_ARGUMENT;
    const ofd_document_part document(ctx, doc);
    if (!document.root())
        return OFD_ERROR_NO_PART;
    ofd_xml *node = ensurePermission(ctx, document, name);
    if (!node)
        return OFD_ERROR_NO_NODE;
    const char *text = allowed ? "true" : "false";
    // Marked before the value is set, since ensurePermission may already have added elements.
    document.changed();
    if (strcmp(name, "Print"))
        return kw_xml_set_text(ctx, node, text) ? cannotWrite : 0;
    kw_xml_set_attribute(ctx, node, "Printable", text);
    kw_xml_set_attribute(ctx, node, "Copies", std::to_string(copies).c_str());
    return 0;
}

// Stores the date as given; periodEnd brings it into form on reading. An empty date removes the
// whole ValidPeriod with both dates, and makes no element when there is none.
int ofd_set_valid_period(fz_context *ctx, ofd_document *doc, const char *attribute, const char *date)
{
    if (!doc || !attribute || !date || (strcmp(attribute, "StartDate") && strcmp(attribute, "EndDate")))
        return OFD_ERROR_ARGUMENT;
    const ofd_document_part document(ctx, doc);
    if (!document.root())
        return OFD_ERROR_NO_PART;
    ofd_xml *period = *date
        ? ensurePermission(ctx, document, "ValidPeriod")
        : fz_xml_find_down(fz_xml_find_down(document.root(), "Permissions"), "ValidPeriod");
    if (*date && !period)
        return OFD_ERROR_NO_NODE;
    if (*date)
        kw_xml_set_attribute(ctx, period, attribute, date);
    else if (period)
        kw_xml_remove(ctx, period);
    document.changed();
    return 0;
}

// ---- viewer preferences ----

// The place of the text in the list, or the present value when it is not there.
static int placeOf(const char *text, const char *const *list, int present)
{
    for (int i = 0; text && list[i]; ++i) {
        if (ofd_is_word(text, list[i]))
            return i;
    }
    return text ? present : 0;
}

ofd_vpreferences ofd_get_vpreferences(fz_context *ctx, ofd_document *doc)
{
    // The position in the list is the value handed out, so the order must stay: "UseLayers" is 5.
    // "UseAttachs" is tested apart and gives 6, the place of "UseAttatchs" here.
    static const char *const modes[] = { "None", "FullScreen", "UseOutlines", "UseThumbs", "UseCustomTags",
        "UseLayers", "UseAttatchs", "UseBookmarks", nullptr };
    static const char *const layouts[] = { "OnePage", "OneColumn", "TwoPageL", "TwoColumnL", "TwoPageR",
        "TwoColumnR", nullptr };
    static const char *const zooms[] = { "Default", "FitHeight", "FitWidth", "FitRect", nullptr };

    ofd_vpreferences preferences;
    const struct {
        const char *name;
        int *value;
    } switches[] = { { "HideToolbar", &preferences.hide_toolbar },
        { "HideMenubar", &preferences.hide_menubar }, { "HideWindowUI", &preferences.hide_window_ui } };
    const ofd_document_part document(ctx, doc);
    // Goes through the children in order, so a later element overrides an earlier one of the same
    // name. Preferences without an element keep the initial values of the struct.
    for (ofd_xml *node = fz_xml_down(fz_xml_find_down(document.root(), "VPreferences")); node;
         node = fz_xml_next(node)) {
        const char *text = kw_xml_get_text(node);
        if (fz_xml_is_tag(node, "TabDisplay"))
            preferences.tab_display = text && !ofd_is_word(text, "FileName");
        else if (fz_xml_is_tag(node, "PageMode"))
            preferences.page_mode = ofd_is_word(text, "UseAttachs")
                ? 6
                : placeOf(text, modes, preferences.page_mode);
        else if (fz_xml_is_tag(node, "PageLayout"))
            preferences.page_layout = placeOf(text, layouts, preferences.page_layout);
        else if (fz_xml_is_tag(node, "ZoomMode"))
            preferences.zoom_mode = placeOf(text, zooms, preferences.zoom_mode);
        else if (fz_xml_is_tag(node, "Zoom"))
            preferences.zoom = text && std::isfinite(fz_atof(text)) ? fz_atof(text) : 0;
        // Any text but a false one switches these on; an element without text switches them off.
        for (const auto &each : switches) {
            if (fz_xml_is_tag(node, each.name))
                *each.value = text && !ofd_is_false(text);
        }
    }
    return preferences;
}

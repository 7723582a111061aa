#include "engine/ofd/sign/seen_pages.h"

#include "engine/fitz/alike.h"
#include "engine/fitz/covered.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/geometry.h"
#include "engine/ofd/read/page.h"
#include "engine/ofd/read/paths.h"
#include "engine/ofd/read/values.h"
#include "engine/ofd/run/page_run.h"
#include "engine/ofd/sign/known_parts.h"
#include "engine/ofd/sign/parts.h"
#include "engine/records/find_out.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace {

const int content = PART_LAYERS | PART_TEMPLATES;

bool isCovered(fz_context *ctx, ofd_page *page, int)
{
    const auto run = [&](fz_device *device, fz_matrix matrix, const char *usage, int parts) {
        ofd_run_page(ctx, page, device, matrix, nullptr, usage, parts);
    };
    const auto below = [&](fz_device *device, fz_matrix matrix) { run(device, matrix, "View", content); };
    const auto above = [&](fz_device *device, fz_matrix matrix) {
        run(device, matrix, "View", PART_ANNOTS);
        run(device, matrix, "Print", PART_ANNOTS | PART_PRINT_MASKS);
    };
    const fz_rect bounds = ofd_bound_page(ctx, &page->super);
    if (kw_is_covered(ctx, bounds, below, above))
        return true;
    page->doc->run_flags |= RUN_UNBLENDED; // who asks puts the flags back
    const fz_rect drawn = kw_drawn_box(ctx, bounds, above);
    return !fz_is_empty_rect(drawn)
        && kw_judge_above(ctx, fz_expand_rect(drawn, 4), 3, below, above, kw_erases_content);
}

// Printers get finer pictures, and other annotations.
bool isTwoFaced(fz_context *ctx, ofd_page *page, int annots)
{
    const float longest = 2000;
    const auto show = [&](const char *usage, int parts, const auto &use) {
        page->doc->output_resolution = strcmp(usage, "Print") ? 96 : 600; // who asks puts it back
        return kw_on_paper(
            ctx, ofd_bound_page(ctx, &page->super), longest,
            [&](fz_device *device, fz_matrix matrix) {
                ofd_run_page(ctx, page, device, matrix, nullptr, usage, content | parts);
            },
            use);
    };
    return show("View", annots & PART_ANNOTS, [&](fz_pixmap *screen, fz_matrix) {
        return show(
            "Print", annots, [&](fz_pixmap *paper, fz_matrix) { return !kw_says_the_same(screen, paper); });
    });
}

// What is loaded may show something else for the moment, as may a document where something is hidden.
bool isShownAsStored(const ofd_document *doc, const fixpage *page)
{
    const auto isHidden = [](const ofd_template_page &one) { return one.hidden; };
    return !page->loaded && doc->hidden_keyword.empty()
        && std::none_of(doc->templates.begin(), doc->templates.end(), isHidden);
}

using Answer = kw_finding<bool>;

template <class Question>
Answer askPage(fz_context *ctx, ofd_document *doc, int number, const Question &question, int parts)
{
    const int flags = doc->run_flags, resolution = doc->output_resolution;
    doc->run_flags |= RUN_HIDDEN;
    const Answer answer = kw_find_out(ctx, "what a page shows", false, [&] {
        return kw_with(ctx, &ofd_load_page(ctx, doc, number - 1)->super, fz_drop_page,
            [&](fz_page *page) { return question(ctx, ofd_page_from_fz_page(page), parts); });
    });
    doc->run_flags = flags;
    doc->output_resolution = resolution;
    return answer;
}

// Every signature asks the same.
template <class Question>
Answer ask(fz_context *ctx, ofd_document *doc, const fixpage *page, const Question &question, int parts,
    const char *name)
{
    const std::string key = name + std::to_string(parts) + doc->active->doc_root + '\n'
        + std::to_string(page->number);
    auto *kept = ofd_is_as_archived(doc) && isShownAsStored(doc, page) ? ofd_keep_answers(ctx, doc) : nullptr;
    if (kept && kept->count(key))
        return { kept->at(key), nullptr };
    const Answer answer = askPage(ctx, doc, page->number, question, parts);
    if (kept && !answer.untold)
        kept->emplace(key, answer.value);
    return answer;
}

bool isOpen(ofd_document *doc, const ofd_signature *signature, const std::string &annotations)
{
    return signature && signature->open_annotations.count(ofd_part_name(doc, annotations));
}

} // namespace

ofd_found_page ofd_find_covered_page(fz_context *ctx, ofd_document *doc, const ofd_signature *signature)
{
    if (signature->open_annotations.empty())
        return {};
    auto paths = ofd_list_annot_paths(ctx, doc);
    for (const fixpage *page : doc->pages) {
        const std::string &path = paths[page->id];
        const Answer answer = !path.empty() && isOpen(doc, signature, path)
            ? ask(ctx, doc, page, isCovered, 0, "covered")
            : Answer();
        if (answer.value || answer.untold)
            return { page->number, answer.untold };
    }
    return {};
}

static const double farthest = 1e6; // mm

// Whether large numbers cancel out there: they are held with 24 binary digits.
static bool losesPlace(double first, double second, double third, double fourth)
{
    const double onPage = 1e5; // mm
    const double parts[] = { std::fabs(first), std::fabs(second), std::fabs(third), std::fabs(fourth) };
    return std::fabs(first + second + third + fourth)<onPage && * std::max_element(parts, parts + 4)>
        farthest;
}

static bool losesPlaces(ofd_xml *element, fz_matrix matrix, fz_point corner)
{
    if (fz_xml_att(element, "Boundary")) { // an object
        const ofd_box box = ofd_parse_box(fz_xml_att(element, "Boundary"));
        matrix = ofd_parse_ctm(fz_xml_att(element, "CTM"));
        corner = { box.x, box.y };
        if (std::max(std::fabs(box.x), std::fabs(box.y)) > farthest)
            return true;
    }
    const auto lost = [&](double x, double y) {
        return losesPlace(x * matrix.a, y * matrix.c, matrix.e, corner.x)
            || losesPlace(x * matrix.b, y * matrix.d, matrix.f, corner.y);
    };
    bool any = lost(ofd_float_attribute(element, "X", 0), ofd_float_attribute(element, "Y", 0));
    const char *text = fz_xml_is_tag(element, "AbbreviatedData") ? kw_xml_get_text(element) : nullptr;
    float before = 0;
    for (bool second = false; text && *text && !any;) {
        const char *end = text;
        const float number = ofd_parse_float(text, &end);
        any = end != text && second && lost(before, number);
        second = end != text && !second;
        before = number;
        text = end == text ? text + 1 : end;
    }
    for (ofd_xml *child = fz_xml_down(element); child && !any; child = fz_xml_next(child))
        any = losesPlaces(child, matrix, corner);
    return any;
}

static bool drawsFar(fz_context *ctx, ofd_document *doc, const std::string &path)
{
    ofd_entry *entry = ofd_facts_of(ctx, doc, path).is_far ? ofd_read_entry(ctx, doc, path.c_str()) : nullptr;
    const bool any = entry && losesPlaces(entry->xml, fz_identity, {});
    ofd_drop_entry(ctx, entry);
    return any;
}

ofd_found_page ofd_find_two_faced_page(fz_context *ctx, ofd_document *doc, const ofd_signature *signature)
{
    if (doc->pages.empty()) // as long as a protected document is locked
        return {};
    bool anySubstitutes = false;
    for (const auto &[path, role] : ofd_list_shown_parts(ctx, doc)) {
        if (role != PART_CONTENT) // templates and resources belong to any page
            continue;
        if (drawsFar(ctx, doc, path))
            return { 1, nullptr };
        anySubstitutes = anySubstitutes || ofd_facts_of(ctx, doc, path).substitutes;
    }
    auto paths = ofd_list_annot_paths(ctx, doc);
    for (const fixpage *page : doc->pages) {
        if (drawsFar(ctx, doc, page->path))
            return { page->number, nullptr };
        const std::string &path = paths[page->id];
        const bool annots = !path.empty() && !isOpen(doc, signature, path)
            && ofd_has_one_sided_annots(ctx, doc, path);
        const Answer answer = anySubstitutes || annots || ofd_facts_of(ctx, doc, page->path).substitutes
            ? ask(ctx, doc, page, isTwoFaced, annots ? PART_ANNOTS | PART_PRINT_MASKS : 0, "two-faced")
            : Answer();
        if (answer.value || answer.untold)
            return { page->number, answer.untold };
    }
    return {};
}

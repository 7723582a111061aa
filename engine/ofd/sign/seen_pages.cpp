#include "engine/ofd/sign/seen_pages.h"

#include "crypto/ses.h"
#include "engine/fitz/covered.h"
#include "engine/fitz/errors.h"
#include "engine/fitz/paper.h"
#include "engine/fitz/progress.h"
#include "engine/ofd/read/annots.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/geometry.h"
#include "engine/ofd/read/page.h"
#include "engine/ofd/read/paths.h"
#include "engine/ofd/read/values.h"
#include "engine/ofd/run/page_run.h"
#include "engine/ofd/sign/parts.h"
#include "engine/ofd/sign/seal_picture.h"
#include "engine/records/find_out.h"

#include <algorithm>
#include <cstring>

namespace {

const int content = PART_LAYERS | PART_TEMPLATES;

bool onlyHides(fz_context *ctx, ofd_annot *annot)
{
    return ofd_annot_is_mask(annot) && kw_only_hides(ctx, [=](fz_device *device) {
        ofd_run_page(ctx, annot->page, device, fz_identity, nullptr, "View", 0, annot);
    });
}

bool isCoveredByShown(fz_context *ctx, ofd_page *page)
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

// By masks or by other annotations.
bool isCovered(fz_context *ctx, ofd_page *page, int masks)
{
    using Annots = std::vector<ofd_annot *>;
    const auto show = [](fz_context *, Annots *others) {
        for (ofd_annot *annot : *others)
            annot->hidden = false;
    };
    return kw_with_new<Annots>(ctx, [=](Annots *others) {
        return kw_with(ctx, others, show, [=](Annots *) {
            for (ofd_annot *annot : page->annots)
                if (!annot->hidden && onlyHides(ctx, annot) != bool(masks)) {
                    others->push_back(annot);
                    annot->hidden = true;
                }
            return others->size() < page->annots.size() && isCoveredByShown(ctx, page);
        });
    });
}

// Printers get finer pictures, and other annotations. Programs that know the standard alone draw the content
// without what this one adds.
bool isTwoFaced(fz_context *ctx, ofd_page *page, int annots)
{
    const float longest = 2000;
    const auto show = [&](const char *usage, int parts, const auto &use) {
        const bool prints = !strcmp(usage, "Print");
        page->doc->output_resolution = prints ? 600 : 96; // who asks puts both back
        page->doc->run_flags |= prints && !annots ? int(RUN_UNBLENDED) : 0;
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

// Every signature asks the same.
template <class Question>
Answer ask(fz_context *ctx, ofd_document *doc, const fixpage *page, const Question &question, int parts,
    const char *name)
{
    const std::string key = name + std::to_string(parts) + doc->active->doc_root + '\n'
        + std::to_string(page->number);
    auto *kept = ofd_is_as_archived(doc) && isShownAsStored(doc, page) ? &ofd_keep_answers(ctx, doc)->pages
                                                                       : nullptr;
    if (kept && kept->count(key))
        return { kept->at(key), nullptr };
    const int flags = doc->run_flags, resolution = doc->output_resolution;
    doc->run_flags |= RUN_HIDDEN;
    const Answer answer = kw_find_out(ctx, "what a page shows", false, [&] {
        return kw_with(ctx, &ofd_load_page(ctx, doc, page->number - 1)->super, fz_drop_page,
            [&](fz_page *loaded) { return question(ctx, ofd_page_from_fz_page(loaded), parts); });
    });
    doc->run_flags = flags;
    doc->output_resolution = resolution;
    if (kept && !answer.untold)
        kept->emplace(key, answer.value);
    return answer;
}

bool isOpen(ofd_document *doc, const ofd_signature *signature, const std::string &annotations)
{
    return signature && signature->open_annotations.count(ofd_part_name(doc, annotations));
}

// The first page for which `judge(page, annotations)` finds something, or nothing out.
template <class Judge> kw_finding<int> findPage(fz_context *ctx, ofd_document *doc, const Judge &judge)
{
    auto paths = ofd_list_annot_paths(ctx, doc);
    for (const fixpage *page : doc->pages) {
        if (!kw_may_go_on(0, 0))
            return { page->number, "stopped" };
        if (const Answer answer = judge(page, paths[page->id]); answer.value || answer.untold)
            return { page->number, answer.untold };
    }
    return {};
}

} // namespace

kw_finding<int> ofd_find_covered_page(
    fz_context *ctx, ofd_document *doc, const ofd_signature *signature, bool masks)
{
    if (signature->open_annotations.empty())
        return {};
    return findPage(ctx, doc, [&](const fixpage *page, const std::string &annotations) {
        return isOpen(doc, signature, annotations) ? ask(ctx, doc, page, isCovered, masks, "covered")
                                                   : Answer();
    });
}

kw_finding<int> ofd_find_two_faced_page(fz_context *ctx, ofd_document *doc, const ofd_signature *signature)
{
    bool substitutes = false;
    for (const auto &[path, role] :
        ofd_list_shown_parts(ctx, doc)) // templates and resources belong to any page
        substitutes = substitutes || (role == PART_CONTENT && ofd_facts_of(ctx, doc, path).noted.substitutes);
    return findPage(ctx, doc, [&](const fixpage *page, const std::string &path) {
        const bool annots = !path.empty() && !isOpen(doc, signature, path)
            && ofd_facts_of(ctx, doc, path).noted.is_one_sided;
        const Answer own = substitutes || ofd_facts_of(ctx, doc, page->path).noted.substitutes
            ? ask(ctx, doc, page, isTwoFaced, 0, "two-faced")
            : Answer();
        return annots && !own.value && !own.untold
            ? ask(ctx, doc, page, isTwoFaced, PART_ANNOTS | PART_PRINT_MASKS, "two-faced")
            : own;
    });
}

// ---- seals ----

void ofd_seek_annot(fz_context *ctx, ofd_document *doc, ofd_signature *signature)
{
    if (!signature->stamps.empty() || signature->plain || signature->annot_sought)
        return;
    signature->annot_sought = true;
    for (size_t i = 0; i < doc->pages.size() && signature->stamps.empty(); ++i)
        if (!ofd_page_get_annot_path(ctx, doc, doc->pages[i]).empty())
            fz_drop_page(ctx, &ofd_load_page(ctx, doc, int(i))->super);
}

namespace {

// ---- stamps, which show the seal's own picture ----

// The part of the page, in millimetres, where the stamp shows. Empty when its page is gone.
fz_rect shownPart(fz_context *ctx, ofd_document *doc, const ofd_page_signature &stamp, const ses_seal &stated)
{
    ofd_box page;
    const int number = ofd_stamp_page(doc, &stamp);
    if (number < 1 || ofd_get_page_box(ctx, doc, BOX_PHYSICAL, number, &page))
        return fz_empty_rect;
    const fz_rect seal = ofd_box_rect(ofd_stamp_shown_box(&stamp)), sheet = ofd_box_rect(page),
                  inside = fz_expand_rect(sheet, -0.01f); // places are rounded
    fz_rect part = fz_intersect_rect(seal, sheet);
    // Nobody misses what a whole page has no room for, unless the seal was made larger for it.
    const float rounded = 1;
    if (seal.x0 <= inside.x0 && seal.x1 >= inside.x1 && stamp.box.w < float(stated.width) + rounded)
        part = { seal.x0, part.y0, seal.x1, part.y1 };
    if (seal.y0 <= inside.y0 && seal.y1 >= inside.y1 && stamp.box.h < float(stated.height) + rounded)
        part = { part.x0, seal.y0, part.x1, seal.y1 };
    return part;
}

bool isReadable(const ofd_box &box, const ses_seal &seal)
{
    const float least = 3; // mm
    const float own = seal.width > 0 && seal.height > 0 ? float(std::min(seal.width, seal.height))
                                                        : 2 * least;
    return std::min(box.w, box.h) >= std::min(least, own / 2);
}

// The stamps together show a whole seal, and none is too small.
bool isSeenWhole(
    fz_context *ctx, ofd_document *doc, const std::vector<ofd_page_signature> &stamps, const ses_seal &stated)
{
    const float nearly = 0.97f; // programs round
    float shown = 0;
    for (const ofd_page_signature &stamp : stamps) {
        const fz_rect part = shownPart(ctx, doc, stamp, stated);
        if (fz_is_empty_rect(part))
            continue;
        if (!isReadable(stamp.box, stated))
            return false;
        shown += (part.x1 - part.x0) * (part.y1 - part.y0) / (stamp.box.w * stamp.box.h);
    }
    return shown > nearly;
}

// ---- annotations, which show any picture ----

bool isPictureOf(fz_context *ctx, ofd_annot *annot, fz_image *picture, fz_rect box)
{
    const float side = 288; // enough to tell one letter from another
    return kw_on_paper(
        ctx, fz_transform_rect(box, ofd_page_to_device(annot->page, fz_identity)), side,
        [&](fz_device *device, fz_matrix matrix) {
            ofd_run_page(ctx, annot->page, device, matrix, nullptr, "View", 0, annot);
        },
        [&](const fz_pixmap *shown, fz_matrix) { // whole, and stretched as stamps are
            return kw_with_drawn(
                ctx, kw_new_paper(ctx, shown->w, shown->h),
                [&](fz_device *device) {
                    fz_fill_image(ctx, device, picture, fz_scale(float(shown->w), float(shown->h)), 1,
                        fz_default_color_params);
                },
                [&](const fz_pixmap *seal) { return kw_says_the_same(shown, seal); });
        });
}

bool annotShowsSeal(fz_context *ctx, ofd_document *doc, ofd_signature *signature, fz_image *picture)
{
    const ofd_page_signature &stamp = signature->stamps.front();
    const int number = ofd_stamp_page(doc, &stamp);
    const auto isOther = [&](ofd_annot *annot) {
        return ofd_is_named_by(signature, annot)
            && !isPictureOf(ctx, annot, picture, ofd_box_rect(stamp.box));
    };
    return number < 1 || ofd_unmarked(ctx, signature, [&] {
        return kw_with(ctx, &ofd_load_page(ctx, doc, number - 1)->super, fz_drop_page, [&](fz_page *page) {
            const auto &annots = ofd_page_from_fz_page(page)->annots;
            return std::none_of(annots.begin(), annots.end(), isOther);
        });
    });
}

} // namespace

kw_finding<bool> ofd_lacks_seal(
    fz_context *ctx, ofd_document *doc, ofd_signature *signature, const ofd_signature_files &files)
{
    ses_seal stated;
    const bool readable = ses_read_seal(der_from(files.seal), &stated);
    return kw_find_out(ctx, "what a seal shows", false, [&] {
        ofd_seek_annot(ctx, doc, signature);
        if (signature->stamps.empty())
            return false;
        fz_image *const picture = ofd_seal_picture(ctx, doc, signature, &files);
        if (!picture || !readable)
            ofd_throw(ctx, OFD_ERROR_GENERIC, "the seal's picture cannot be read");
        return signature->by_annot ? !annotShowsSeal(ctx, doc, signature, picture)
                                   : !isSeenWhole(ctx, doc, signature->stamps, stated);
    });
}

bool ofd_would_show_seal(fz_context *ctx, ofd_document *doc, const ofd_sign_request &request)
{
    ses_seal stated;
    if (!ses_read_seal(der_from(request.seal), &stated))
        return true; // nothing to be seen
    return kw_find_out(ctx, "what a new seal will show", false, [&] {
        return !request.annot
            ? isSeenWhole(ctx, doc, request.stamps, stated)
            : kw_with(ctx, ofd_new_seal_picture(ctx, stated.picture), fz_drop_image, [&](fz_image *picture) {
                  return isPictureOf(
                      ctx, request.annot, picture, ofd_annot_get_boundary(request.annot, true));
              });
    }).value;
}

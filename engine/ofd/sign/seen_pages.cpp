/*
 * Finds pages that show something else than they seem to, by drawing them and comparing the
 * pixels. isCovered compares the content with and without what lies above it, and isTwoFaced
 * compares the screen with the paper. Both change the document's run flags or resolution, so they
 * are to be called through ask, which puts these back and remembers answers. findPage takes a
 * question from page to page, and ofd_judge_looks turns the outcome into findings of the
 * signature. ofd_seek_annot stands apart: it loads pages until a signature has its stamps.
 */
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
#include "engine/ofd/run/annot_run.h"
#include "engine/ofd/run/page_run.h"
#include "engine/ofd/sign/parts.h"
#include "engine/ofd/sign/seal_picture.h"
#include "engine/records/find_out.h"

#include <algorithm>
#include <cstring>

namespace {

const int content = PART_LAYERS | PART_TEMPLATES;

// An annotation of the mask kind that also draws something of its own does not count here, so
// isCovered treats it as an ordinary one.
bool onlyHides(fz_context *ctx, ofd_annot *annot)
{
    return ofd_annot_is_mask(annot) && kw_only_hides(ctx, [=](fz_device *device) {
        ofd_run_page(ctx, annot->page, device, fz_identity, nullptr, "View", 0, annot);
    });
}

// By masks or by other annotations, on the screen or on paper.
bool isCovered(fz_context *ctx, ofd_page *page, int masks)
{
    const auto below = [=](fz_device *device, fz_matrix matrix) {
        ofd_run_page(ctx, page, device, matrix, nullptr, "View", content);
    };
    const auto above = [=](fz_device *device, fz_matrix matrix) {
        // Each annotation that is shown on either medium falls into exactly one of the two groups,
        // by `masks`. Those for print alone are drawn as "View" too, so one drawing covers both.
        for (ofd_annot *annot : page->annots)
            if ((ofd_annot_is_shown(annot, "View", PART_ANNOTS)
                    || ofd_annot_is_shown(annot, "Print", PART_ANNOTS | PART_PRINT_MASKS))
                && onlyHides(ctx, annot) == bool(masks))
                ofd_run_page(ctx, page, device, matrix, nullptr, "View", 0, annot);
    };
    // Just the area that the annotations touch is compared, with a small margin. It is empty when
    // no annotation of this group is shown.
    const fz_rect drawn = kw_drawn_box(ctx, ofd_bound_page(ctx, &page->super), above);
    const auto hides = [&](bool sheets) {
        return kw_judge_above(ctx, fz_expand_rect(drawn, 4), 3, below, above,
            [&](const fz_pixmap *before, const fz_pixmap *after, fz_matrix matrix) {
                // The annotations are drawn a third time by themselves, so that the comparison can
                // tell their own marks from changes to the content below.
                return kw_with_drawn(
                    ctx, kw_new_paper(ctx, after->w, after->h),
                    [&](fz_device *device) { above(device, matrix); },
                    [&](const fz_pixmap *alone) { return kw_hides_content(before, after, alone, sheets); });
            });
    };
    // An empty box gives false without any comparison; otherwise the first try has found something
    // and this gives true.
    if (fz_is_empty_rect(drawn) || hides(true))
        return !fz_is_empty_rect(drawn);
    page->doc->run_flags |= RUN_UNBLENDED; // who asks puts the flags back
    return hides(false);                   // there marks in colour lie above the text
}

// Printers get finer pictures, and other annotations. Programs that know the standard alone draw the content
// without what this one adds.
bool isTwoFaced(fz_context *ctx, ofd_page *page, int annots)
{
    // Both drawings get the same limit and the same page box, so they can be compared.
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
    // The screen has to come first: the flag set for the paper stays set until ask restores it.
    // The calls are nested so that the screen's pixels still exist when the paper is done. With
    // `annots` 0 both show the content alone; otherwise the print masks go to the paper only.
    return show("View", annots & PART_ANNOTS, [&](fz_pixmap *screen, fz_matrix) {
        return show(
            "Print", annots, [&](fz_pixmap *paper, fz_matrix) { return !kw_says_the_same(screen, paper); });
    });
}

using Answer = kw_finding<bool>;

// Every signature asks the same.
template <class Question>
Answer ask(fz_context *ctx, ofd_document *doc, const fixpage *page, const Question &question, int parts,
    const char *name)
{
    // The line break keeps the root and the number apart: without it "Doc_1" with page 23 and
    // "Doc_12" with page 3 would share a key.
    const std::string key = name + std::to_string(parts) + doc->active->doc_root + '\n'
        + std::to_string(page->number);
    // What is loaded may show something else for the moment.
    const bool isStored = ofd_is_as_archived(doc) && !page->loaded && doc->hidden_keyword.empty();
    // When this is null the question is still answered, but the answer is neither looked up nor
    // kept.
    auto *kept = isStored ? &ofd_keep_answers(ctx, doc)->pages : nullptr;
    if (kept && kept->count(key))
        return { kept->at(key), nullptr };
    const int flags = doc->run_flags, resolution = doc->output_resolution;
    doc->run_flags |= RUN_HIDDEN;
    const Answer answer = kw_find_out(ctx, "what a page shows", false, [&] {
        // Pages are numbered from 1 but loaded by an index from 0.
        return kw_with(ctx, &ofd_load_page(ctx, doc, page->number - 1)->super, fz_drop_page,
            [&](fz_page *loaded) { return question(ctx, ofd_page_from_fz_page(loaded), parts); });
    });
    doc->run_flags = flags;
    doc->output_resolution = resolution;
    // An answer that could not be found out is not kept, so the next signature tries again.
    if (kept && !answer.untold)
        kept->emplace(key, answer.value);
    return answer;
}

// Without a signature nothing counts as left open.
bool isOpen(ofd_document *doc, const ofd_signature *signature, const std::string &annotations)
{
    return signature && signature->open_annotations.count(ofd_part_name(doc, annotations));
}

// The first page for which `judge(page, annotations)` finds something, or nothing out.
template <class Judge> kw_finding<int> findPage(fz_context *ctx, ofd_document *doc, const Judge &judge)
{
    auto paths = ofd_list_annot_paths(ctx, doc);
    for (const fixpage *page : doc->pages) {
        // Being stopped is reported as not found out, or the pages not yet seen would pass as
        // having nothing.
        if (!kw_may_go_on(0, 0))
            return { page->number, "stopped" };
        // A page that gives no answer ends the search too, as a later one could not be called the
        // first.
        if (const Answer answer = judge(page, paths[page->id]); answer.value || answer.untold)
            return { page->number, answer.untold };
    }
    return {};
}

} // namespace

kw_finding<int> ofd_find_two_faced_page(fz_context *ctx, ofd_document *doc, const ofd_signature *signature)
{
    // Drawing pages twice is slow, so the noted facts choose which ones are drawn. One shared part
    // with substitutes is enough to have every page asked.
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
        // The annotations are added only when the content alone has shown no difference and was
        // found out.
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
    // Set before the loading, so that a search that fails or finds nothing is not repeated.
    signature->annot_sought = true;
    // The pages are dropped at once: what matters is that loading one may fill in the signature's
    // stamps, which ends the loop.
    for (size_t i = 0; i < doc->pages.size() && signature->stamps.empty(); ++i)
        if (!ofd_page_get_annot_path(ctx, doc, doc->pages[i]).empty())
            fz_drop_page(ctx, &ofd_load_page(ctx, doc, int(i))->super);
}

void ofd_judge_looks(fz_context *ctx, ofd_document *doc, ofd_signature *signature)
{
    // The value is a page number and serves as the place of the finding; 0 adds nothing.
    const auto note = [=](const auto &answer, int code, const char *question) {
        if (answer.untold)
            signature->findings.push_back(kw_untold(answer.untold, question));
        else if (answer.value)
            signature->findings.push_back({ code, "", kw_page_place(answer.value) });
    };
    for (const bool masks : { false, true }) {
        const auto judge = [&](const fixpage *page, const std::string &annotations) {
            // Pages whose annotations are not left open by the signature are passed over without
            // drawing them.
            return isOpen(doc, signature, annotations) ? ask(ctx, doc, page, isCovered, masks, "covered")
                                                       : Answer();
        };
        note(findPage(ctx, doc, judge), masks ? MASKED : TEXT_COVERED,
            masks ? "遮罩是否遮盖了文档内容" : "批注是否遮盖了文档内容");
    }
    note(ofd_find_two_faced_page(ctx, doc, signature), TWO_FACED, "打印的内容与屏幕上显示的是否相同");
}

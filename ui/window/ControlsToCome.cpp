// Controls that stand in the ribbon while nothing stands behind them. A feature that brings one takes its row
// from here and adds what it does.
#include "ui/window/KWControlTable.h"

KWControlTable controlsToCome()
{
    const auto needs = [](KWRight right) { return KWControl().needs(right); };
    const auto switchedBy = [](const char *setting) { return KWControl().switchedBy(setting); };
    const auto annotates = [=](int tool) { return needs(KWRight::Annotates).isTool(tool); };
    const auto signs = [=](int tool, const char *setting) {
        return needs(KWRight::Signs).isTool(tool).switchedBy(setting);
    };
    return {
        // Annotations.
        { "ribb_btn_annot_pen", annotates(4) },
        { "ribb_btn_annot_range", annotates(3) },
        { "ribb_btn_annot_circle", annotates(14) },
        { "ribb_btn_annot_line", annotates(2) },
        { "ribb_btn_annot_arrow", annotates(16) },
        { "ribb_btn_annot_polygon", annotates(17) },
        { "ribb_btn_annot_polyline", annotates(18) },
        { "ribb_btn_annot_cloud", annotates(22) },
        { "ribb_btn_annot_free_text", annotates(10) },
        { "ribb_btn_annot_note_box", annotates(15) },
        { "ribb_btn_annot_high_light", annotates(9) },
        { "ribb_btn_annot_under_line", annotates(11) },
        { "ribb_btn_annot_squiggly_line", annotates(12) },
        { "ribb_btn_annot_strikeout_line", annotates(13) },
        { "ribb_btn_annot_wacom", annotates(19) },
        { "ribb_btn_annot_link", annotates(23) },
        { "ribb_btn_annot_print_mask", annotates(20) },
        { "ribb_btn_annot_display_mask", annotates(21) },
        { "ribb_btn_annot_print_area", annotates(42) },

        // Marks for changes of the text.
        { "ribb_btn_review_annotrevise", annotates(28) },
        { "ribb_btn_review_deleterevise", annotates(29) },
        { "ribb_btn_review_insertrevise", annotates(30) },
        { "ribb_btn_review_replacerevise", annotates(31) },
        { "ribb_btn_review_moverevise", annotates(36) },
        { "ribb_btn_review_incspacerevise", annotates(32) },
        { "ribb_btn_review_reducespacerevise", annotates(33) },
        { "ribb_btn_review_moveforwardrevise", annotates(34) },
        { "ribb_btn_review_movebackrevise", annotates(35) },
        { "ribb_btn_review_clearrevise", needs(KWRight::Annotates) },

        // Stamps.
        { "ribb_btn_stamp_affix", signs(27, "VerifySignEnable") },
        { "ribb_btn_stamp_chapter", signs(24, "VerifySignEnable") },
        { "ribb_btn_stamp_preseal", signs(25, "VerifySignEnable") },
        { "ribb_btn_stamp_stamp", signs(26, "VerifySignEnable") },

        // Objects and marks.
        { "ribb_btn_page_watermark", needs(KWRight::Marks) },
        { "ribb_btn_insertText", needs(KWRight::Edits) },
        { "ribb_edit_edittxt", needs(KWRight::Edits) },
        { "ribb_btn_addImage", needs(KWRight::Edits) },
    };
}

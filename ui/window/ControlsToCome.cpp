// Controls that stand in the ribbon while nothing stands behind them. A feature that brings one takes its row
// from here and adds what it does.
#include "ui/window/KWControlTable.h"

KWControlTable controlsToCome()
{
    const auto needs = [](KWRight right) { return KWControl().needs(right); };
    const auto annotates = [=](int tool) { return needs(KWRight::Annotates).isTool(tool); };
    const auto signs = [=](int tool, const char *setting) {
        return needs(KWRight::Signs).isTool(tool).switchedBy(setting);
    };
    return {
        { "ribb_btn_annot_wacom", annotates(19) },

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

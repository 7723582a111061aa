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

        // Pages and objects.
        { "ribb_btn_movepage", needs(KWRight::Edits) },
        { "ribb_btn_copypage", needs(KWRight::Edits) },
        { "ribb_btn_exchange", needs(KWRight::Edits) },
        { "ribb_btn_page_insertempty", needs(KWRight::Edits) },
        { "ribb_btn_page_insertfile", needs(KWRight::Edits) },
        { "ribb_btn_page_replacepage", needs(KWRight::Edits) },
        { "ribb_btn_page_appendfile", needs(KWRight::Edits) },
        { "ribb_btn_page_extractpage", needs(KWRight::Exports) },
        { "ribb_btn_page_clippage", needs(KWRight::Edits) },
        { "ribb_btn_page_deletepage", needs(KWRight::Edits) },
        { "ribb_btn_page_turnleft_page", needs(KWRight::Edits) },
        { "ribb_btn_page_turnright_page", needs(KWRight::Edits) },
        { "ribb_btn_page_watermark", needs(KWRight::Marks) },
        { "ribb_btn_insertText", needs(KWRight::Edits) },
        { "ribb_edit_edittxt", needs(KWRight::Edits) },
        { "ribb_btn_addImage", needs(KWRight::Edits) },

        // Conversion.
        { "ribb_menu_export", needs(KWRight::Exports) },
        { "ribb_menu_exportImg", needs(KWRight::Exports) },
        { "ribb_btn_modify_OFD2PDF", needs(KWRight::Exports) },
        { "ribb_btn_modify_PDF2OFD", needs(KWRight::Exports) },
        { "ribb_btn_modify_PDF2PNG", needs(KWRight::Exports) },
        { "ribb_btn_modify_PNG2PDF", needs(KWRight::Exports) },
        { "ribb_btn_modify_OFD2PNG", needs(KWRight::Exports) },
        { "ribb_btn_modify_OFD2JPG", needs(KWRight::Exports) },
        { "ribb_btn_modify_PDF2JPG", needs(KWRight::Exports) },
        { "ribb_btn_modify_PNG2OFD", needs(KWRight::Exports) },
        { "ribb_btn_modify_JPG2OFD", needs(KWRight::Exports) },
        { "ribb_btn_modify_JPG2PDF", needs(KWRight::Exports) },
        { "ribb_btn_modify_docmerge", needs(KWRight::Exports) },
        { "ribb_btn_modify_docsplit", needs(KWRight::Exports) },
    };
}

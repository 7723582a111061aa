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
        { "ribb_btn_annot_wacom", annotates(19) },

        // Seals and signatures.
        { "ribb_menu_encrypt", needs(KWRight::Protects) },
        { "ribb_btn_stamp_sign", signs(5, "SealSignEnable") },
        { "ribb_btn_stamp_cross_page_sign", signs(6, "CrossSignEnable") },
        { "ribb_btn_stamp_tlkey_sign", signs(5, "TlKeySignEnable") },
        { "ribb_btn_stamp_tlscan_sign", signs(8, "TlScanSignEnable") },
        { "ribb_btn_stamp_batch_verify", switchedBy("VerifySignEnable") },
        { "ribb_btn_stamp_handwriting_sign", signs(7, "HandWriteSignEnable") },
        { "ribb_btn_stamp_affix", signs(27, "VerifySignEnable") },
        { "ribb_btn_stamp_chapter", signs(24, "VerifySignEnable") },
        { "ribb_btn_stamp_preseal", signs(25, "VerifySignEnable") },
        { "ribb_btn_stamp_stamp", signs(26, "VerifySignEnable") },
        { "ribb_btn_stamp_encrypt", needs(KWRight::Protects) },
        { "ribb_btn_stamp_ukey_sign", signs(5, "SealSignEnable") },

        // Printing.
        { "ribb_menu_print", switchedBy("PrintEnable") },
        { "quick_access_print", switchedBy("PrintEnable") },
        { "ribb_btn_print", switchedBy("PrintEnable") },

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
        { "ribb_btn_handle_antifake", needs(KWRight::Marks) },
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

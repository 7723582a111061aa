// Controls that stand in the ribbon while nothing stands behind them. A feature that brings one takes its row
// from here and adds what it does.
#include "ui/window/KWControlTable.h"

KWControlTable controlsToCome()
{
    const auto needs = [](KWRight right) { return KWControl().needs(right); };
    const auto annotates = [=](int tool) { return needs(KWRight::Annotates).isTool(tool); };
    return {
        { "ribb_btn_annot_wacom", annotates(19) },

        // Objects.
        { "ribb_btn_addImage", needs(KWRight::Edits) },
    };
}

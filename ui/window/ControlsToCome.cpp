// Controls that stand in the ribbon while nothing stands behind them. A feature that brings one takes its row
// from here and adds what it does.
#include "ui/window/KWControlTable.h"

KWControlTable controlsToCome()
{
    const auto needs = [](KWRight right) { return KWControl().needs(right); };
    return {
        // Objects.
        { "ribb_btn_insertText", needs(KWRight::Edits) },
        { "ribb_edit_edittxt", needs(KWRight::Edits) },
    };
}

/*
 * Translates between the annotation types that windows ask for and the kinds that the engine
 * stores, and tells what can be done with each. One constant table holds it all. kwAnnotKind()
 * searches it by engine kind, recordOf() by window type, and the other functions build on these
 * two. Both searches run from the top and stop at the first match, so the order of rows counts
 * where a value occurs twice.
 */
#include "document/fixed/KWAnnotKinds.h"

using namespace AnnotTrait;

// A row without a fifth value reports the type it is made as. Rows ending in AnnotNone differ:
// windows can ask for AnnotHighlight, yet kwAnnotKind(KWPW_ANNOT_HIGHLIGHT).type is AnnotNone.
// KWPW_ANNOT_UNKNOWN stands in the first and the last row, and a search by engine kind finds the
// first.
static const KWAnnotKind kinds[] = {
    { AnnotNone, KWPW_ANNOT_UNKNOWN, "未知类型", 0 }, { AnnotLink, KWPW_ANNOT_LINK, "链接", Moves },
    { AnnotTextBox, KWPW_ANNOT_FREE_TEXT, "文本框", Moves },
    { AnnotLine, KWPW_ANNOT_LINE, "线段", Moves | Stretches },
    { AnnotRectangle, KWPW_ANNOT_RECTANGLE, "矩形", Moves | Stretches },
    { AnnotEllipse, KWPW_ANNOT_ELLIPSE, "椭圆", Moves | Stretches },
    { AnnotPolygon, KWPW_ANNOT_POLYGON, "多边形", Moves | Stretches | GrowsByClicks },
    { AnnotPolyline, KWPW_ANNOT_POLY_LINE, "折线", Moves | Stretches | GrowsByClicks },
    { AnnotHighlight, KWPW_ANNOT_HIGHLIGHT, "高亮", MarksText, AnnotNone },
    { AnnotUnderline, KWPW_ANNOT_UNDERLINE, "下划线", MarksText, AnnotNone },
    { AnnotSquiggly, KWPW_ANNOT_SQUIGGLY, "波浪线", MarksText, AnnotNone },
    { AnnotStrikeout, KWPW_ANNOT_STRIKE_OUT, "删除线", MarksText, AnnotNone },
    { AnnotStamp, KWPW_ANNOT_STAMP, "橡皮图章", Moves | Stamp },
    { AnnotPen, KWPW_ANNOT_PENCIL, "铅笔", Moves | Stretches }, { AnnotNone, KWPW_ANNOT_FILE, "附件批注", 0 },
    { AnnotNone, KWPW_ANNOT_SOUND, "声音批注", 0 }, { AnnotNone, KWPW_ANNOT_FILM, "视频批注", 0 },
    { AnnotNone, KWPW_ANNOT_OTHER_WATERMARK, "水印批注", 0 },
    { AnnotNone, KWPW_ANNOT_TEXT_WATERMARK, "文本水印", Watermark },
    { AnnotNone, KWPW_ANNOT_PICTURE_WATERMARK, "图片水印", Watermark },
    { AnnotNone, KWPW_ANNOT_TILED_WATERMARK, "其他批注", Watermark },
    { AnnotArrow, KWPW_ANNOT_ARROW, "箭头", Moves | Stretches },
    { AnnotNoteBox, KWPW_ANNOT_NOTE_BOX, "注释框", Moves },
    { AnnotTablet, KWPW_ANNOT_TABLET, "手写笔迹", Moves | Stretches },
    { AnnotPrintMask, KWPW_ANNOT_PAPER_MASK, "掩膜", 0 },
    { AnnotDisplayMask, KWPW_ANNOT_SCREEN_MASK, "掩膜", 0 },
    { AnnotCloud, KWPW_ANNOT_CLOUD, "其他批注", Moves | Stretches | GrowsByClicks },
    { AnnotIncreaseSpace, KWPW_ANNOT_INCREASE_SPACE, "增加间距", Revision },
    { AnnotReduceSpace, KWPW_ANNOT_REDUCE_SPACE, "减少间距", Revision },
    { AnnotMoveBack, KWPW_ANNOT_MOVE_BACK, "后退", Revision },
    { AnnotMoveForward, KWPW_ANNOT_MOVE_FORWARD, "前进", Revision },
    { AnnotCorrection, KWPW_ANNOT_ADD_REVISION, "更正", Revision | MarksText },
    { AnnotDeletion, KWPW_ANNOT_DELETE_REVISION, "删除", Revision | MarksText },
    { AnnotInsertion, KWPW_ANNOT_INSERT_LINE, "增补", Revision },
    { AnnotReplacement, KWPW_ANNOT_REPLACE, "替换", Revision | MarksText },
    { AnnotMovedOut, KWPW_ANNOT_MOVED_OUT, "移出", Revision | MarksText },
    { AnnotMovedIn, KWPW_ANNOT_MOVED_IN, "移入", Revision },
    { AnnotChapter, KWPW_ANNOT_CHAPTER, "戳记", Moves | Stamp },
    { AnnotPreSeal, KWPW_ANNOT_PRE_SEAL, "预盖章", Moves },
    { AnnotAffix, KWPW_ANNOT_AFFIX, "署名签", Moves | Stamp },
    { AnnotKeywordMask, KWPW_ANNOT_RECTANGLE_DS, "其他批注", 0, AnnotNone },
    { AnnotPrintArea, KWPW_ANNOT_UNKNOWN, "打印区域", 0 }, // never in the document
};

const KWAnnotKind &kwAnnotKind(int engineKind)
{
    // Leaves out the traits and the type, which become 0 and AnnotNone, so an unlisted kind gets a
    // name but no abilities.
    static const KWAnnotKind other = { AnnotNone, KWPW_ANNOT_UNKNOWN, "其他批注" };
    for (const KWAnnotKind &kind : kinds)
        if (kind.engineKind == engineKind)
            return kind;
    return other;
}

// AnnotNone is refused because several rows carry it for "cannot be made"; without the test it
// would match the first row. Null means that there is no row.
static const KWAnnotKind *recordOf(int annotType)
{
    for (const KWAnnotKind &kind : kinds)
        if (kind.made == annotType && annotType != AnnotNone)
            return &kind;
    return nullptr;
}

// KWPW_ANNOT_UNKNOWN has two sources: a type without a row, and AnnotPrintArea, whose row says so.
// hasAnnotRecord() tells them apart.
kwpw_annot_kind kwEngineKindOf(int annotType)
{
    const KWAnnotKind *const record = recordOf(annotType);
    return record ? record->engineKind : KWPW_ANNOT_UNKNOWN;
}

bool hasAnnotRecord(int annotType) { return recordOf(annotType) != nullptr; }

// With several traits joined in one argument, a single one that the row has is enough. A type
// without a row has none.
bool annotHas(int annotType, int trait)
{
    const KWAnnotKind *const record = recordOf(annotType);
    return record && record->traits & trait;
}

// True only for rows with the Watermark trait; KWPW_ANNOT_OTHER_WATERMARK has no traits and so
// gives false.
bool isWatermark(int engineKind) { return kwAnnotKind(engineKind).traits & Watermark; }

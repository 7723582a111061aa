#include "document/fixed/KWAnnotKinds.h"

static const KWAnnotKind kinds[] = {
    { AnnotNone, KWPW_ANNOT_UNKNOWN, "未知类型" },
    { AnnotLink, KWPW_ANNOT_LINK, "链接" },
    { AnnotTextBox, KWPW_ANNOT_FREE_TEXT, "文本框" },
    { AnnotLine, KWPW_ANNOT_LINE, "线段" },
    { AnnotRectangle, KWPW_ANNOT_RECTANGLE, "矩形" },
    { AnnotEllipse, KWPW_ANNOT_ELLIPSE, "椭圆" },
    { AnnotPolygon, KWPW_ANNOT_POLYGON, "多边形" },
    { AnnotPolyline, KWPW_ANNOT_POLY_LINE, "折线" },
    { AnnotHighlight, KWPW_ANNOT_HIGHLIGHT, "高亮", AnnotNone },
    { AnnotUnderline, KWPW_ANNOT_UNDERLINE, "下划线", AnnotNone },
    { AnnotSquiggly, KWPW_ANNOT_SQUIGGLY, "波浪线", AnnotNone },
    { AnnotStrikeout, KWPW_ANNOT_STRIKE_OUT, "删除线", AnnotNone },
    { AnnotStamp, KWPW_ANNOT_STAMP, "橡皮图章" },
    { AnnotPen, KWPW_ANNOT_PENCIL, "铅笔" },
    { AnnotNone, KWPW_ANNOT_FILE, "附件批注" },
    { AnnotNone, KWPW_ANNOT_SOUND, "声音批注" },
    { AnnotNone, KWPW_ANNOT_FILM, "视频批注" },
    { AnnotNone, KWPW_ANNOT_OTHER_WATERMARK, "水印批注" },
    { AnnotNone, KWPW_ANNOT_TEXT_WATERMARK, "文本水印" },
    { AnnotNone, KWPW_ANNOT_PICTURE_WATERMARK, "图片水印" },
    { AnnotArrow, KWPW_ANNOT_ARROW, "箭头" },
    { AnnotNoteBox, KWPW_ANNOT_NOTE_BOX, "注释框" },
    { AnnotTablet, KWPW_ANNOT_TABLET, "手写笔迹" },
    { AnnotPrintMask, KWPW_ANNOT_PAPER_MASK, "掩膜" },
    { AnnotDisplayMask, KWPW_ANNOT_SCREEN_MASK, "掩膜" },
    { AnnotCloud, KWPW_ANNOT_CLOUD, "其他批注" },
    { AnnotIncreaseSpace, KWPW_ANNOT_INCREASE_SPACE, "增加间距" },
    { AnnotReduceSpace, KWPW_ANNOT_REDUCE_SPACE, "减少间距" },
    { AnnotMoveBack, KWPW_ANNOT_MOVE_BACK, "后退" },
    { AnnotMoveForward, KWPW_ANNOT_MOVE_FORWARD, "前进" },
    { AnnotCorrection, KWPW_ANNOT_ADD_REVISION, "更正" },
    { AnnotDeletion, KWPW_ANNOT_DELETE_REVISION, "删除" },
    { AnnotInsertion, KWPW_ANNOT_INSERT_LINE, "增补" },
    { AnnotReplacement, KWPW_ANNOT_REPLACE, "替换" },
    { AnnotMovedOut, KWPW_ANNOT_MOVED_OUT, "移出" },
    { AnnotMovedIn, KWPW_ANNOT_MOVED_IN, "移入" },
    { AnnotChapter, KWPW_ANNOT_CHAPTER, "戳记" },
    { AnnotPreSeal, KWPW_ANNOT_PRE_SEAL, "预盖章" },
    { AnnotAffix, KWPW_ANNOT_AFFIX, "署名签" },
    { AnnotKeywordMask, KWPW_ANNOT_RECTANGLE_DS, "其他批注", AnnotNone },
};

const KWAnnotKind &kwAnnotKind(int engineKind)
{
    static const KWAnnotKind other = { AnnotNone, KWPW_ANNOT_UNKNOWN, "其他批注" };
    for (const KWAnnotKind &kind : kinds)
        if (kind.engineKind == engineKind)
            return kind;
    return other;
}

kwpw_annot_kind kwEngineKindOf(int annotType)
{
    for (const KWAnnotKind &kind : kinds)
        if (kind.made == annotType && annotType != AnnotNone)
            return kind.engineKind;
    return KWPW_ANNOT_UNKNOWN;
}

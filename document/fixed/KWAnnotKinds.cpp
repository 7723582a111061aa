#include "document/fixed/KWAnnotKinds.h"

#include <algorithm>

static const KWAnnotKind kinds[] = {
    { -1, "未知类型", AnnotNone },
    { 0, "文本", AnnotNone },
    { 1, "链接", AnnotLink },
    { 2, "文本框", AnnotTextBox },
    { 3, "线段", AnnotLine },
    { 4, "矩形", AnnotRectangle },
    { 5, "椭圆", AnnotEllipse },
    { 6, "多边形", AnnotPolygon },
    { 7, "折线", AnnotPolyline },
    { 8, "高亮", AnnotNone },
    { 9, "下划线", AnnotNone },
    { 10, "波浪线", AnnotNone },
    { 11, "删除线", AnnotNone },
    { 12, "橡皮图章", AnnotStamp },
    { 13, "下划线", AnnotNone },
    { 14, "铅笔", AnnotPen },
    { 15, "POPUP", AnnotNone },
    { 16, "附件批注", AnnotNone },
    { 17, "声音批注", AnnotNone },
    { 18, "视频批注", AnnotNone },
    { 19, "widget", AnnotNone },
    { 20, "screen", AnnotNone },
    { 21, "打印标记", AnnotNone },
    { 22, "trap", AnnotNone },
    { 23, "水印批注", AnnotNone },
    { 24, "3D", AnnotNone },
    { 25, "AddSeal", AnnotNone },
    { 26, "图片批注", AnnotNone },
    { 27, "文本水印", AnnotNone },
    { 28, "图片水印", AnnotNone },
    { 30, "箭头", AnnotArrow },
    { 31, "注释框", AnnotNoteBox },
    { 32, "手写笔迹", AnnotTablet },
    { 33, "掩膜", AnnotPrintMask },
    { 34, "掩膜", AnnotDisplayMask },
    { 35, "其他批注", AnnotCloud },
    { 36, "增加间距", AnnotIncreaseSpace },
    { 37, "减少间距", AnnotReduceSpace },
    { 38, "后退", AnnotMoveBack },
    { 39, "前进", AnnotMoveForward },
    { 40, "更正", AnnotCorrection },
    { 41, "删除", AnnotDeletion },
    { 42, "增补", AnnotInsertion },
    { 43, "替换", AnnotReplacement },
    { 44, "移出", AnnotMovedOut },
    { 45, "移入", AnnotMovedIn },
    { 46, "戳记", AnnotChapter },
    { 47, "预盖章", AnnotPreSeal },
    { 48, "署名签", AnnotAffix },
};

const KWAnnotKind &kwAnnotKind(int engineKind)
{
    static const KWAnnotKind other = { 49, "其他批注", AnnotNone };
    for (const KWAnnotKind &kind : kinds)
        if (kind.engineKind == engineKind)
            return kind;
    return other;
}

int kwEngineKindOf(int annotType)
{
    for (const KWAnnotKind &kind : kinds)
        if (kind.type == annotType && annotType != AnnotNone)
            return kind.engineKind;
    return annotType == AnnotKeywordMask ? 49 : -1;
}

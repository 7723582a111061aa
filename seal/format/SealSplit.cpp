#include "seal/format/SealSplit.h"

#include "base/KWXmlConfig.h"

const SealNumber sealNumbers[sealNumberCount] = {
    { "FirstSideScale", TwoSides, &SealPlan::first },
    { "OneSideStrategy1", FirstThenEven, &SealPlan::first },
    { "OneSideFirstPageStrategy3", FirstThenCycles, &SealPlan::first },
    { "OneSideOtherPageStrategy3", FirstThenCycles, &SealPlan::cyclePages },
    { "OneSideStrategy4", EvenCycles, &SealPlan::cyclePages },
};

SealPlan keptSealPlan(int pageCount)
{
    KWXmlConfig settings = platformSettings();
    const auto number = [&settings](const char *key) { return atoi(settings.value(crossPageSection, key).c_str()); };
    const int strategy = qBound(0, number("OneSideStrategy"), EvenCycles - FirstThenEven);
    SealPlan plan = { pageCount, qBound(int(AllPages), number("OddOrEven"), int(EvenPages)),
        number("OneSide") ? SealWay(FirstThenEven + strategy) : TwoSides, 0, 0 };
    for (const SealNumber &each : sealNumbers) {
        if (each.way == plan.way)
            plan.*each.part = number(each.key);
    }
    return plan;
}

QByteArray splitText(const SealSplit &split)
{
    QByteArray text;
    for (const PageShare &share : split.shares)
        text += QByteArray::number(share.page) + '-' + QByteArray::number(share.percent / 100.0, 'f', 6) + ',';
    return text;
}

// A narrower part cannot be seen.
static bool isShare(int percent) { return percent > 3 && percent < 97; }

static int pagesInRange(const SealPlan &plan)
{
    return plan.range == AllPages ? plan.pageCount : (plan.pageCount + (plan.range == OddPages)) / 2;
}

static int pageNumber(int index, int range)
{
    return range == AllPages ? index + 1 : 2 * index + (range == OddPages ? 1 : 2);
}

static SealSplit failed(const char *text, bool firstIsWrong = false)
{
    SealSplit split;
    split.error = QString::fromUtf8(text);
    split.firstIsWrong = firstIsWrong;
    return split;
}

// One whole seal: the first page's own part, if it has one, and equal parts of the rest; the first pages take
// what is left over. Empty when a part would be too small or too large.
static QVector<int> cycle(int pages, int first)
{
    const int others = pages - (first > 0), rest = 100 - first;
    if (others <= 0 || !isShare(rest / others))
        return {};
    QVector<int> percents;
    if (first > 0)
        percents.append(first);
    for (int i = 0; i < others; ++i)
        percents.append(rest / others + (i < rest % others));
    return percents;
}

// Pages that fill no whole cycle make one of their own when they are more than half of it, else they join the
// last one.
static SealSplit splitInCycles(const SealPlan &plan, int pages, int length, int first)
{
    if (length > pages)
        return failed("比例分配失败，循环页数不应大于签章页数，请尝试其他方案。");
    const int left = length > 0 ? pages % length : 0;
    const QVector<int> whole = cycle(length, first),
                       last = cycle(left > length / 2 ? left : left + length, first);
    if (whole.isEmpty() || last.isEmpty())
        return failed("比例分配失败，存在比例小于3%或大于97%的页面，请尝试其他方案。");
    SealSplit split;
    for (int i = 0; i < pages; ++i) {
        const int ofLast = i - (pages - last.size());
        split.shares.append({ pageNumber(i, plan.range), ofLast < 0 ? whole[i % length] : last[ofLast] });
    }
    return split;
}

SealSplit splitSeal(const SealPlan &plan)
{
    const bool hasFirst = plan.way == TwoSides || plan.way == FirstThenEven || plan.way == FirstThenCycles;
    if (hasFirst && !isShare(plan.first))
        return failed(plan.way == FirstThenEven ? "首页占印章比例应大于3%且小于97%，请重新设置。"
                                                : "首页占印章比例应大于3%且小于97%。",
            true);
    const int pages = pagesInRange(plan);
    switch (plan.way) {
    case TwoSides: {
        SealSplit split;
        split.shares = { { 0, plan.first }, { 1, 100 - plan.first } };
        return split;
    }
    case FirstThenEven:
    case Even:
        return splitInCycles(plan, pages, pages, hasFirst ? plan.first : 0);
    case FirstThenCycles:
        return splitInCycles(plan, pages, plan.cyclePages + 1, plan.first);
    default:
        return splitInCycles(plan, pages, plan.cyclePages, 0);
    }
}

// How a seal across pages is divided among them, in whole percent.
#ifndef SEAL_FORMAT_SEALSPLIT_H
#define SEAL_FORMAT_SEALSPLIT_H

#include <QString>
#include <QVector>

#include "base/KWExport.h"

struct PageShare {
    int page; // counts from 1; of a two-side seal 0 is its part on a page's right edge, 1 that on the next
              // page
    int percent;
};

enum PageRange { AllPages, OddPages, EvenPages };

enum SealWay {
    TwoSides,        // the edges of two neighbours carry a seal together
    FirstThenEven,   // the first page its own part, the others equal ones
    Even,            // equal parts
    FirstThenCycles, // one page with its own part and some with equal ones, again and again
    EvenCycles,      // some pages with equal parts, again and again
};

struct SealPlan {
    int pageCount;
    int range; // PageRange
    SealWay way;
    int first;      // percent of the first page, where it has its own part
    int cyclePages; // with equal parts in a cycle
};

struct SealSplit {
    QVector<PageShare> shares; // empty: it cannot be divided so
    QString error;
    bool firstIsWrong = false;
};

KW_EXPORT SealSplit splitSeal(const SealPlan &plan);
KW_EXPORT QByteArray splitText(const SealSplit &split); // "1-0.340000,2-0.330000,3-0.330000,"

// What the user is asked for, and where it is kept beside the range, the side and the strategy.
struct SealNumber {
    const char *key;
    SealWay way; // that needs it
    int SealPlan::*part;
};
const int sealNumberCount = 5;
KW_EXPORT extern const SealNumber sealNumbers[sealNumberCount];
const char crossPageSection[] = "CrossPage";
KW_EXPORT SealPlan keptSealPlan(int pageCount); // for a document of so many pages

#endif

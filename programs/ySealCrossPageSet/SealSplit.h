// How a seal across pages is divided among them, in whole percent.
#ifndef PROGRAMS_YSEALCROSSPAGESET_SEALSPLIT_H
#define PROGRAMS_YSEALCROSSPAGESET_SEALSPLIT_H

#include <QString>
#include <QVector>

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

SealSplit splitSeal(const SealPlan &plan);

#endif

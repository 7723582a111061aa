// How a cross-page seal is shared out among the pages. The seal platform keeps this, and its program changes
// it.
#ifndef UI_SIGNING_CROSSPAGESETTINGS_H
#define UI_SIGNING_CROSSPAGESETTINGS_H

#include <QString>

#include "base/KWExport.h"

class QWidget;
struct stSealData;

struct KW_EXPORT CrossPageSettings {
    int oddOrEven = 0;       // 0 all pages, 1 odd, 2 even
    int oneSide = 0;         // 0: a seal across each pair of edges; else one seal, shared out by `split`
    int firstSideScale = 50; // percent of the seal on the first page
    QString split = QStringLiteral("0-0.500000,1-0.500000,"); // parts, each followed by ","

    static CrossPageSettings read();
    void write() const;
    bool fits(int pageCount) const;
    // Divides the seal among so many pages, as the user once said it should be; false: that is not possible.
    bool divideFor(int pageCount);
    // One seal over all pages, or one for each two neighbours: keeps that, divided in a way that goes with so
    // many pages.
    static void choose(bool oneSeal, int pageCount);
    static QString pagesText(int oddOrEven);
    static QString wayText(bool oneSeal);
    void fill(stSealData *record) const;
};

// Asks the user in the platform's program and keeps the answer. False: he changed nothing, or there is no
// such program, and he knows it.
bool changeCrossPageSettings(QWidget *parent, int pageCount);
// Offers that when the settings do not fit so many pages.
KW_EXPORT bool crossPageSettingsFit(QWidget *parent, int pageCount);

#endif

// A name stamp: who and where in the user's own words, or a picture, with the day and time of stamping.
#ifndef UI_STAMP_AFFIXENTRY_H
#define UI_STAMP_AFFIXENTRY_H

#include <QColor>
#include <QStringList>

#include "ui/stamp/StampList.h"

enum AffixType { AffixText = 1, AffixPicture, AffixDrawing };

struct AffixEntry {
    QString name, department;
    QString fontfamily;
    int fontsize = 0; // pixels
    QColor fontcolor;
    bool fontbold = false, fontitalic = false;
    int postype = 0;                   // 0 left, 1 centre, 2 right: a picture and the line below it
    int linespace = 0, fieldspace = 0; // points
    QString date, time;                // as a sample shows it; empty: none
    bool boneline = true;              // name, department and date on lines of their own
    QPixmap picture;
    QString imagename; // under which the list keeps the picture
    int affixtype = AffixText;
};

KW_EXPORT AffixEntry affixOf(const StampRecord &record); // without its picture
KW_EXPORT StampRecord recordOf(const AffixEntry &entry);

// With the present date and time. Its size is in pixels at 96 dpi; it holds more of them, for the printer.
KW_EXPORT QPixmap composeAffixPicture(const AffixEntry &entry);
// An empty picture to draw a stamp on, as sharp as its size allows.
KW_EXPORT QPixmap newStampPicture(QSize size);

// "无", then the present date or time in every form. The form is found again from such a sample.
KW_EXPORT QStringList dateTimeSamples(bool forTime);
KW_EXPORT QString dateFormatOfSample(const QString &sample);
KW_EXPORT QString timeFormatOfSample(const QString &sample);

#endif

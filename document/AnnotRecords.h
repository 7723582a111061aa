// Kinds and records of annotations.
#ifndef DOCUMENT_ANNOTRECORDS_H
#define DOCUMENT_ANNOTRECORDS_H

#include <QColor>
#include <QMetaType>
#include <QPixmap>
#include <QRectF>
#include <QString>
#include <QStringList>

#include "base/KWExport.h"

struct kwpw_annot; // one that a page holds, as the engine knows it
Q_DECLARE_OPAQUE_POINTER(kwpw_annot *)
Q_DECLARE_METATYPE(kwpw_annot *)

// As tool panels, signals and hosts number them; the engine has its own numbers.
enum enAnnotType {
    AnnotPen = 0,
    AnnotRectangle = 1,
    AnnotPrintMask = 2,   // only in print
    AnnotDisplayMask = 3, // only on the screen
    AnnotEllipse = 4,
    AnnotLine = 5,
    AnnotArrow = 6,
    AnnotTextBox = 7,
    AnnotNoteBox = 8, // with a leader line
    AnnotPolygon = 9,
    AnnotPolyline = 10,
    AnnotTablet = 11,
    AnnotCloud = 12,
    AnnotHighlight = 13,
    AnnotUnderline = 14,
    AnnotSquiggly = 15,
    AnnotStrikeout = 16,
    AnnotLink = 17,
    AnnotIncreaseSpace = 18,
    AnnotReduceSpace = 19,
    AnnotMoveBack = 20,
    AnnotMoveForward = 21,
    AnnotCorrection = 22,
    AnnotDeletion = 23,
    AnnotInsertion = 24,
    AnnotReplacement = 25,
    AnnotMovedOut = 26,
    AnnotMovedIn = 27,
    AnnotPreSeal = 28,
    AnnotChapter = 29, // date stamp
    AnnotAffix = 30,   // name stamp
    AnnotStamp = 31,   // rubber stamp
    AnnotKeywordMask = 32,
    AnnotPrintArea = 33, // never in the document
    AnnotNone = 34,      // none, or any other
};
Q_DECLARE_METATYPE(enAnnotType)

// What can be done with a kind; its record is a row in document/fixed/KWAnnotKinds.cpp.
namespace AnnotTrait {
enum {
    Moves = 1,
    Stretches = 2,
    MarksText = 4,     // is drawn on selected text; others have places of their own
    GrowsByClicks = 8, // a corner a click, until a double click
    Revision = 16,     // a mark for a change of the text
    Stamp = 32,
    Watermark = 64,
};
}
KW_EXPORT bool hasAnnotRecord(int annotType); // else no tool can draw it
KW_EXPORT bool annotHas(int annotType, int trait);
inline bool isRevision(int annotType) { return annotHas(annotType, AnnotTrait::Revision); }
inline bool marksText(int annotType) { return annotHas(annotType, AnnotTrait::MarksText); }

struct stAnnotParam { // the tool panel's settings; new annotations take their style from it
    int type = 0;     // enAnnotType
    QString creator;
    QStringList contents; // lines of a text or note box
    QColor textcolor{ 255, 0, 0 }, textbkcolor{ 234, 234, 234 };
    QString fontname = QStringLiteral("宋体");
    int fontsize = 10; // points
    bool bold = false, italic = false, serif = false;
    int linewidth = 2;
    QColor color{ 255, 0, 0 }; // stroke
};

struct stAnnotProp { // one annotation of a page
    QString creator, remark;
    QString modified; // "yyyy-MM-dd hh:mm:ss", local time
    QString typeName;
    int page = 0;
    bool visible = true;          // on the screen; not what the document says
    kwpw_annot *handle = nullptr; // null: no annotation
    int annotType = 0;
    bool onText = false; // it marks words, and means these
    QRectF rect;
};

struct PreSealPlacement { // a place that is kept for a seal
    QString id, name;
    int heightMM = 0, widthMM = 0;
    QPixmap seal; // as it will look

    // What stands there until then: the seal, so pale and with such words in a frame that nobody takes it for
    // one.
    KW_EXPORT QPixmap picture() const;
};

#endif

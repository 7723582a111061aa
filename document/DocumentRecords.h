// Records of a document that travel by value: text, page objects, watermarks, actions, attachments, fonts.
// Lengths and places are pixels of the unzoomed page at 96 dpi; pages count from 1.
#ifndef DOCUMENT_DOCUMENTRECORDS_H
#define DOCUMENT_DOCUMENTRECORDS_H

#include <QByteArray>
#include <QColor>
#include <QFont>
#include <QList>
#include <QPixmap>
#include <QRectF>
#include <QString>
#include <QVector>

enum KWDocKind { // what IKWDocument::docType answers
    OfdDocument, // to 3
    OfdtDocument = 2,
    PdfDocument = 4,
    PngPicture, // the first of the pictures; also one of no known kind
    JpegPicture,
    BmpPicture,
    TiffPicture,
    GifPicture, // and the last
    UnknownDocument,
};
inline bool isOfdKind(int kind) { return kind >= OfdDocument && kind < PdfDocument; }
inline bool isPictureKind(int kind) { return kind >= PngPicture && kind <= GifPicture; }

// How a document asks to be shown.
enum KWDocPageMode {
    DocShowsNone,
    DocFullScreen,
    DocShowsOutline,
    DocShowsThumbnails,
    DocShowsCustomTags,
    DocShowsLayers,
    DocShowsAttachments,
    DocShowsBookmarks,
};
enum KWDocPageLayout {
    DocOnePage,
    DocOneColumn,
    DocTwoPages,
    DocTwoColumns,
    DocTwoPagesRight, // page 1 stands on the right
    DocTwoColumnsRight,
};
enum KWDocZoomMode { DocZoomByFactor, DocFitHeight, DocFitWidth, DocFitPage };

struct stTextChar { // one character; lists stand in reading order
    int page = 0;
    int index = 0;    // in the page's text; in a search hit: in the hit; -1: a whole object that a tag names
    int code = 0;     // Unicode value; 13 separates pages
    int objectId = 0; // the text object that holds it; characters of one line share it
    QRectF rect;
    int turn = 0; // how its line stands: quarters of a circle, clockwise
};
using stTextChars = QVector<stTextChar>;

struct stTextObjectInfo { // text of one format
    float lineWidth = 0;
    QFont font;           // point size at zoom 1
    QColor color, color2; // fill; the second one is only carried
    QString text;         // for writing
    QRectF rect;
    stTextChars characters;   // the glyphs it describes, when read
    QVector<QPointF> origins; // where each character stands on its line; empty: as the font sets them
    float rotation = 0;       // of the line, degrees
    int objectId = 0; // the text object that it comes from: what is not told here stays as it is there
};

enum WatermarkType { TextMark, PictureMark };

struct KWWatermarkParam {
    int type = TextMark;
    // 0 centre, 1 left, 2 top, 3 right, 4 bottom, 5 top left, 6 bottom left, 7 top right, 8 bottom right
    int alignment = 0;
    int offsetX = 0, offsetY = 0;
    float opacity = 0;  // 0 to 1
    float scale = 0;    // 1.0 = 100 %
    float rotation = 0; // degrees, signed
    QColor color;
    QString pages; // "all", "odd", "even" or a page list
    QString creator, text, fontName;
    int fontSize = 0;
    bool aboveContent = true;
    bool tiled = false; // written watermarks only
    QPixmap image;
};

enum ActionType {
    PlaceAction,
    BookmarkAction,
    AttachmentAction,
    AddressAction,
    SoundAction,
    MovieAction,
    NoAction, // nothing usable
};

struct stActionInfo {
    int type = NoAction;
    QString name;     // the bookmark, the address, or the file name of an attachment, sound or movie
    QByteArray data;  // what an attachment, sound or movie holds; extractFile writes it
    QString destType; // of a place: "XYZ", "Fit", "FitH", "FitV", "FitR"
    int page = 0;
    QRectF rect;    // of a place; its top left is the point
    float zoom = 0; // for "XYZ"; 0 keeps the zoom
};

struct stPageLink { // something on a page that a click does
    QVector<QRectF> areas;
    stActionInfo action;
};

struct stAttachInfo {
    QString sizeText, name, creationDate, modDate, usage; // sizeText "12 KB" or "<1KB"
    bool visible = true;
};

struct stFontInfo {
    QString family, name, encoding, type;
    bool missing = false; // shown with a substitute
};

struct stResourceInfo {
    int id = 0;
    int kind = 0; // 1 picture, 2 audio, 3 video or other
    QString name;
};

enum KWPrintFlag : quint32 {
    PrintBody = 0x1,
    PrintAnnotations = 0x2,
    PrintSeals = 0x4,
    PrintFormFields = 0x8,
    PrintTemplates = 0x100,
    PrintMasks = 0x200,
    PrintEverything = PrintBody | PrintAnnotations | PrintSeals | PrintFormFields | PrintTemplates
        | PrintMasks,

    PrintGrey = 0x10,
    PrintUnrotated = 0x20,
    PrintKeepsDpi = 0x40,
    PrintNotCentred = 0x400,
    PrintHiddenBlank = 0x1000, // also what masks cover on the screen alone: for pictures that leave the
                               // document
};

struct stDispMask { // of a window; nothing below it goes into a copy
    int page = 0;
    QRectF rect; // px
    QColor color;
};

struct KWPrintPageParams {
    quint32 flags = 0;          // of KWPrintFlag
    float scale = 1;            // image pixels a page pixel
    float rotation = 0;         // 0 or 90
    float dpiY = 96, dpiX = 96; // of the target
    QRectF clip;                // the part to draw; empty: the whole page
    QList<QRectF> blanks;       // left white
    bool forScreen = false;     // with what a host has laid over the pages there, not on paper
};

#endif

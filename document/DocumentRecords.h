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

struct stTextChar { // one character; lists stand in reading order
    int page = 0;
    int index = 0;    // in the page's text; in a search hit: in the hit
    int code = 0;     // Unicode value; 13 separates pages
    int objectId = 0; // the text object that holds it; characters of one line share it
    QRectF rect;
};
using stTextChars = QVector<stTextChar>;

struct stTextObjectInfo { // text of one format
    float lineWidth = 0;
    QFont font;           // point size at zoom 1
    QColor color, color2; // fill; the second one is only carried
    QString text;         // for writing
    QRectF rect;
    stTextChars characters; // the glyphs it describes, when read
};

struct KWWatermarkParam {
    int type = 0; // 0 text, 1 picture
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

struct stActionInfo {
    int type = 6;     // 0 place, 1 bookmark, 2 attachment, 3 address, 4 sound, 5 movie, 6 nothing usable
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

struct KWPrintPageParams {
    // 0x1 body, 0x2 annotations, 0x4 seals, 0x8 form fields, 0x10 grey, 0x20 no rotation, 0x40 keep the dpi,
    // 0x100 templates, 0x200 masks, 0x400 not centred
    quint32 flags = 0;
    float scale = 1;            // image pixels a page pixel
    float rotation = 0;         // 0 or 90
    float dpiY = 96, dpiX = 96; // of the target
    QRectF clip;                // the part to draw; empty: the whole page
    QList<QRectF> blanks;       // left white
};

#endif

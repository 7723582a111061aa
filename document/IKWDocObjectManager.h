#ifndef DOCUMENT_IKWDOCOBJECTMANAGER_H
#define DOCUMENT_IKWDOCOBJECTMANAGER_H

#include "base/KWExport.h"
#include "document/DocumentRecords.h"
#include <QObject>
#include <QPoint>
#include <QVariant>

struct kwpw_object; // one of a page, as the engine knows it

struct stPageObject {
    int index = -1, type = 3; // as objectType()
    QRectF rect;
    QVector<QRectF> hidden; // below pictures and shapes that let nothing through
    bool slanted = false;   // its edges are not those of the page
    int vertical = 0;       // the pieces of one vertical line have the same number
};

// Of objectProperty() and setObjectProperty().
namespace ObjectProperty {
enum {
    LineWidth,
    FillColor,
    StrokeColor,
    Opacity,
    Type,
    Bounds,
    Stacking = 7, // write only
    Rotation,     // writing turns by the value
    Dash,
    Upright // the rotation at which a photo stands upright; read only
};
}

// The objects on a page. One is named by page and index, or by a handle that lives until the page's next
// edit.
class KW_EXPORT IKWDocObjectManager : public QObject {
    Q_OBJECT
public:
    explicit IKWDocObjectManager(QObject *parent)
        : QObject(parent)
    {
    }

    virtual int objectCount(int page) = 0;
    // Those of the page alone, in the order of their indexes: what a template brings belongs to other pages,
    // too.
    virtual QVector<stPageObject> pageObjects(int page) = 0;
    // Beside the window's thread, which may handle other events than the user's meanwhile: pageObjects() then
    // has its answer at once.
    virtual void readAhead(int page) = 0;
    // scaled down to fit the page
    virtual bool addImage(QPoint position, int page, const QString &imagePath, int width, int height) = 0;
    virtual kwpw_object *objectAt(int page, double x, double y) = 0;
    // 38 line, 39 rectangle, 40 circle; the new ID or -1
    virtual int addShape(const QVector<QPoint> &points, int page, int shape) = 0;
    virtual kwpw_object *firstChild(int page, int index) = 0;
    virtual QVariant objectProperty(kwpw_object *object, int code) = 0;
    virtual bool setObjectProperty(kwpw_object *object, int code, const QVariant &value) = 0;
    virtual bool mirrorObject(int page, int index, int vertical) = 0;
    virtual bool replaceImage(kwpw_object *object, int page, const QString &imagePath, int width, int height)
        = 0;
    virtual QRectF objectRect(int page, int index) = 0; // (10, 10, 20, 20) when it has no bounds
    // moves by offset.topLeft(); 0 on success
    virtual int moveObject(int page, int index, const QRectF &offset) = 0;
    virtual int objectType(int page, int index) = 0; // 0 text, 1 image, 2 path, 3 other or none
    virtual bool setObjectVisible(int page, int index, bool visible) = 0; // written to the document
    // Leaves it out of the page's pictures while it is edited; -1: nothing any more, and the indexes of the
    // page may change. Never written.
    virtual void concealObject(int page, int index) = 0;
    // Changes of a page's content can be taken back, one by one: each call of takeBackStep() makes it as it
    // was before the last beginStep() that still counts. With keepSteps() all of them stay. False: none
    // counts.
    virtual void beginStep(int page) = 0;
    virtual bool takeBackStep(int page) = 0;
    virtual void keepSteps(int page) = 0;
    virtual bool clearObject(int page, int index) = 0;
    virtual bool deleteObject(kwpw_object *object) = 0;
    virtual bool addText(int page, const stTextObjectInfo &info) = 0;
    // an empty list clears it
    virtual bool replaceText(int page, int index, const QList<stTextObjectInfo> &texts) = 0;
    virtual QList<stTextObjectInfo> textObjects(int page, int index) = 0; // runs of one format, in order
    // The families by which Qt finds the faces that the document draws such a text with. The second one has
    // the letters that the first one lacks. line: all that stands there with it.
    virtual QStringList shownFamilies(int page, const stTextObjectInfo &text, const QString &line) = 0;
    // crops to the rectangle
    virtual bool addCoverRect(kwpw_object *object, int left, int top, int right, int bottom) = 0;
};

#endif

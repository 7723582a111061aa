#ifndef DOCUMENT_IKWDOCANNOTMANAGER_H
#define DOCUMENT_IKWDOCANNOTMANAGER_H

#include "base/KWExport.h"
#include "document/AnnotRecords.h"
#include "document/DocumentRecords.h"
#include <QMap>
#include <QObject>
#include <QPair>
#include <QPixmap>
#include <QPoint>
#include <QRectF>
#include <QVariant>
#include <QVector>

// Of getAnnotProperty() and setAnnotProperty().
namespace AnnotProperty {
enum {
    LineWidth,
    FillColor,
    StrokeColor,
    Opacity, // 0 to 255
    Font,
    TextColor,
    Remark,
    Creator,
    Changed, // when
    Kind,    // enAnnotType
    Rect,
    Visible,
    Page,
    Text
};
}

// The annotations of a document. A handle lives until its annotation or page is deleted or the document
// closed.
class KW_EXPORT IKWDocAnnotManager : public QObject {
    Q_OBJECT
public:
    explicit IKWDocAnnotManager(QObject *parent)
        : QObject(parent)
    {
    }

    // kind and style come from annotStyle()
    virtual bool addAnnotation(const QVector<QPointF> &points, int page) = 0;
    // the target of a moved-out text; false beside text
    virtual bool addMoveInRevise(kwpw_annot *markup, int x, int y, int page) = 0;
    // annotType: one that marksText(), any other highlights. The first annotation made, null when none.
    virtual kwpw_annot *addHighLightAnnot(const stTextChars &selection, int annotType) = 0;
    // Any number on any pages, beside the window. False when one is missing.
    virtual bool addMasks(const QVector<QPair<int, QRectF>> &places, int maskKind) = 0;
    // 0: all pages; leaves revisions, read-only and signed ones; 1 when any went
    virtual int deleteAnnots(int page) = 0;
    virtual bool deleteAnnot(kwpw_annot *handle) = 0;
    virtual bool deleteAnnot(double x, double y, int page) = 0;
    virtual int deleteRevise(int page) = 0; // 0: all pages
    // no invisible ones; read-only ones when asked for, to be read
    virtual bool annotInfoAt(double x, double y, int page, stAnnotProp *info, bool readOnlyToo = false) = 0;
    virtual bool addHandwritingImage(const QPixmap &image, const QRectF &rect, int page) = 0;
    // "M x y " and "B x y x y x y "
    virtual bool addWacom(const QString &path, const QRectF &rect, int page) = 0;
    // keeps the pointer: put the old one back before freeing yours
    virtual void setAnnotStyle(stAnnotParam *style) = 0;
    virtual stAnnotParam *annotStyle() = 0;
    // also invisible and read-only ones
    virtual kwpw_annot *annotAt(double x, double y, int page, QRectF *rect, int *annotType) = 0;
    virtual QString getAnnotParam(kwpw_annot *handle, const QString &name) = 0;
    // alone marks nothing changed
    virtual bool setAnnotParam(kwpw_annot *handle, const QString &name, const QString &value) = 0;
    virtual QVariant getAnnotProperty(kwpw_annot *handle, int property) = 0;
    virtual bool setAnnotProperty(kwpw_annot *handle, int property, const QVariant &value) = 0;
    // a rectangle from first and last point
    virtual bool modifyAnnotPos(kwpw_annot *handle, const QVector<QPointF> &points, int page) = 0;
    virtual QList<stAnnotProp> listAnnots(int page) = 0; // its part of the next; on any thread
    virtual void loadAllAnnot() = 0;                     // fills the list of annotCount and annotInfo
    virtual int annotCount() = 0;
    virtual QList<stAnnotProp> loadAnnot(int page) = 0;
    virtual stAnnotProp annotInfo(int index) = 0;
    virtual stAnnotProp getAnnotInfoById(int page, int id) = 0;
    virtual bool setAnnotVisable(kwpw_annot *handle, bool visible) = 0; // on the screen only, never saved
    virtual bool setAnnotRemark(kwpw_annot *handle, const QString &remark) = 0;
    // 0 page, 1 address, 2 sound, 3 movie, 4 attachment
    virtual bool addLinkAnnot(
        const QVector<QPoint> &points, int page, int linkKind, const QString &target, const QString &resource)
        = 0;
    virtual kwpw_annot *addChapterAnnot(QPoint topLeft, int page, const QPixmap &picture) = 0;
    virtual bool addPreSealAnnot(
        QPoint topLeft, int page, const PreSealPlacement &seal, int width, int height)
        = 0;
    virtual kwpw_annot *addStampAnnot(QPoint topLeft, int page, const QPixmap &picture, int width, int height)
        = 0;
    virtual QString sealIdAt(double x, double y, int page) = 0;
    virtual bool addAffixAnnot(QPoint topLeft, int page, const QPixmap &picture, int width, int height) = 0;
    // Print areas live in memory only.
    virtual void addPrintArea(int page, const QRectF &rect) = 0;
    virtual QList<QRectF> printAreas(int page) = 0;
    virtual QMap<int, QList<QRectF>> allPrintAreas() = 0;
    virtual void clearPrintAreas() = 0;
    virtual int printAreaAt(int page, QPointF point) = 0; // index or -1
    virtual void removePrintArea(int index) = 0;

    // Whether any mask hides on the screen what the file still has.
    virtual bool hasDisplayMasks() = 0;
    virtual bool hasMasks() = 0; // those for paper alone included
    // How many there are while a change of annotations breaks one; 0 when they leave annotations open.
    virtual int signaturesOnAnnots() = 0;
    // Where an annotation stands that was on the page `told`: that may have another number since. 0: it is
    // gone.
    virtual int pageOfAnnot(int id, int told) = 0;

signals:
    void deleteAnnotSuccess(int page);
    void addAnnotSuccess(int page, int annotType);
    void annotChanged(int page, int annotType);
};

#endif

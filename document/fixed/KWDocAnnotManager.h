/*
 * Creates, finds, changes and deletes the annotations of one fixed-layout document through the
 * engine's function table. A new annotation travels as an owning KWNewAnnot through drawing,
 * styling and signing, and keep() at the end turns it into a plain handle on the page. Changes to
 * an existing one are written to the engine, dated where the document itself changes, and then
 * told to listeners by signals. Look-ups walk the engine's own list of a page, while annotCount()
 * and annotInfo() answer from a stored copy that loadAllAnnot() must have filled before.
 */
#ifndef DOCUMENT_FIXED_KWDOCANNOTMANAGER_H
#define DOCUMENT_FIXED_KWDOCANNOTMANAGER_H

#include <functional>
#include <memory>

#include "document/IKWDocAnnotManager.h"
#include "engine/table/kwpw_ops.h"

class KWFixedDocument;
struct KWAnnotLines;
struct KWAnnotOutline;
struct KWTextLine;

// An annotation that goes again unless it is released: whatever fails on the way leaves nothing behind.
struct KWAnnotDiscard {
    // unique_ptr calls this only for a pointer that is not null, so the early returns with nullptr
    // cost nothing here.
    void operator()(kwpw_annot *annot) const;
};
using KWNewAnnot = std::unique_ptr<kwpw_annot, KWAnnotDiscard>;

// Null for what is no mask, and without a page.
KWNewAnnot kwDrawMask(kwpw_page *page, int maskKind, const QRectF &rect, const QColor &color = Qt::white);

// Adding shapes is in the file of this name; _Text has boxes with text and marks on it, _Stamps has pictures
// and the marks at one character, _Query finds and deletes, _Property changes.
class KWDocAnnotManager : public IKWDocAnnotManager {
    Q_OBJECT
public:
    explicit KWDocAnnotManager(KWFixedDocument *document);

    bool addAnnotation(const QVector<QPointF> &points, int page) override;
    bool addMasks(const QVector<QPair<int, QRectF>> &places, int maskKind) override;
    bool addWacom(const QString &path, const QRectF &rect, int page) override;
    bool addLinkAnnot(const QVector<QPoint> &points, int page, int linkKind, const QString &target,
        const QString &resource) override;
    // The pointer is stored, not what it points to, so the style must outlive its use here. Null
    // is allowed: addHighLightAnnot() and addMoveInRevise() then refuse to work.
    void setAnnotStyle(stAnnotParam *style) override { m_style = style; }
    stAnnotParam *annotStyle() override { return m_style; }
    // Only remembered in this object; nothing is written to the document and no signal goes out.
    void addPrintArea(int page, const QRectF &rect) override { m_printAreas.append({ page, rect }); }
    // A page without areas gives an empty list.
    QList<QRectF> printAreas(int page) override { return allPrintAreas().value(page); }
    QMap<int, QList<QRectF>> allPrintAreas() override;
    void clearPrintAreas() override { m_printAreas.clear(); }
    int printAreaAt(int page, QPointF point) override;
    void removePrintArea(int index) override;

    // _Text
    kwpw_annot *addHighLightAnnot(const stTextChars &selection, int annotType) override;

    // _Stamps
    kwpw_annot *addChapterAnnot(QPoint topLeft, int page, const QPixmap &picture) override;
    bool addPreSealAnnot(
        QPoint topLeft, int page, const PreSealPlacement &seal, int width, int height) override;
    kwpw_annot *addStampAnnot(
        QPoint topLeft, int page, const QPixmap &picture, int width, int height) override;
    bool addAffixAnnot(QPoint topLeft, int page, const QPixmap &picture, int width, int height) override;
    bool addHandwritingImage(const QPixmap &image, const QRectF &rect, int page) override;
    bool addMoveInRevise(kwpw_annot *markup, int x, int y, int page) override;

    // _Query
    int deleteAnnots(int page) override;
    bool deleteAnnot(kwpw_annot *handle) override;
    bool deleteAnnot(double x, double y, int page) override;
    int deleteRevise(int page) override;
    bool annotInfoAt(double x, double y, int page, stAnnotProp *info, bool readOnlyToo) override;
    kwpw_annot *annotAt(double x, double y, int page, QRectF *rect, int *annotType) override;
    bool hasDisplayMasks() override;
    bool hasMasks() override;
    int signaturesOnAnnots() override;
    QString sealIdAt(double x, double y, int page) override;
    QList<stAnnotProp> listAnnots(int page) override;
    void loadAllAnnot() override;
    // Counts the stored copy, so it is 0 until loadAllAnnot() has run.
    int annotCount() override { return m_annots.size(); }
    QList<stAnnotProp> loadAnnot(int page) override;
    // An index outside the list gives a default-made entry instead of failing.
    stAnnotProp annotInfo(int index) override { return m_annots.value(index); }
    stAnnotProp getAnnotInfoById(int page, int id) override;
    // Told is the page to start looking from, counted from 1; the result is 0 when the id is not
    // found.
    int pageOfAnnot(int id, int told) override;

    // _Property
    QString getAnnotParam(kwpw_annot *handle, const QString &name) override;
    bool setAnnotParam(kwpw_annot *handle, const QString &name, const QString &value) override;
    QVariant getAnnotProperty(kwpw_annot *handle, int property) override;
    bool setAnnotProperty(kwpw_annot *handle, int property, const QVariant &value) override;
    bool modifyAnnotPos(kwpw_annot *handle, const QVector<QPointF> &points, int page) override;
    bool setAnnotVisable(kwpw_annot *handle, bool visible) override;
    bool setAnnotRemark(kwpw_annot *handle, const QString &remark) override;

private:
    // addPrintArea() fills this by position, so page has to stay before rect.
    struct PrintArea {
        int page;
        QRectF rect;
    };

    kwpw_page *pageData(int page);
    kwpw_annot *otherEnd(kwpw_annot *annot);
    // Null when it cannot be made there.
    KWNewAnnot create(int page, int annotType, const QRectF &box);
    KWNewAnnot draw(int page, int annotType, const KWAnnotOutline &outline);
    bool sign(kwpw_annot *annot); // who made it, and when
    bool addWriter(kwpw_annot *annot);
    bool date(kwpw_annot *annot); // it was changed now
    bool applyStyle(kwpw_annot *annot);
    // Takes the annotation over for good. Callers hand in the results of stamp() and drawMarkup()
    // without a look, so null has to be accepted and answered with null.
    kwpw_annot *keep(KWNewAnnot annot, int page, int announcedType);
    kwpw_annot *announce(KWNewAnnot annot, int page, int announcedType); // the second half

    KWNewAnnot writeTextBox(int page, const QRectF &drawn);
    KWNewAnnot writeNoteBox(int page, const QVector<QPointF> &points);
    KWNewAnnot drawMarkup(int page, const QVector<KWTextLine> &lines, int annotType);

    KWNewAnnot stamp(int page, int annotType, const QPixmap &picture, const QRectF &place);
    KWNewAnnot drawRevision(int page, int annotType, QPoint point);

    // Page 0 stands for the whole document. The answer is 1 if something was deleted and 0 if not,
    // no count.
    int deleteWhere(int page, const std::function<bool(kwpw_annot *)> &goes);
    kwpw_annot *at(double x, double y, int page); // no watermark
    stAnnotProp describe(kwpw_annot *annot, int page);
    QDateTime changedAt(kwpw_annot *annot); // invalid: nobody says
    bool setLines(kwpw_annot *annot, const std::function<void(KWAnnotLines *)> &change);
    bool changed(kwpw_annot *annot, bool inDocument); // tells the others; true

    KWFixedDocument *m_document;
    stAnnotParam *m_style = nullptr;
    // Filled page by page from page 1, so the index follows the order of the pages.
    QVector<stAnnotProp> m_annots; // as last loaded
    QVector<PrintArea> m_printAreas;
};

#endif

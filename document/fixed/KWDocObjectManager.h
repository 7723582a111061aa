#ifndef DOCUMENT_FIXED_KWDOCOBJECTMANAGER_H
#define DOCUMENT_FIXED_KWDOCOBJECTMANAGER_H

#include <QHash>
#include <QVector>

#include "document/IKWDocObjectManager.h"
#include "engine/table/kwpw_ops.h"

class KWFixedDocument;

// Edits the objects of a page in place. The engine's lists of them hold until one is added or deleted; what
// has to be found again after that is found by its ID.
class KWDocObjectManager : public IKWDocObjectManager {
    Q_OBJECT
public:
    explicit KWDocObjectManager(KWFixedDocument *document);

    int objectCount(int page) override;
    void readAhead(int page) override;
    QVector<stPageObject> pageObjects(int page) override;
    bool addImage(QPoint position, int page, const QString &imagePath, int width, int height) override;
    kwpw_object *objectAt(int page, double x, double y) override;
    int addShape(const QVector<QPoint> &points, int page, int shape) override;
    kwpw_object *firstChild(int page, int index) override;
    QVariant objectProperty(kwpw_object *object, int code) override;
    bool setObjectProperty(kwpw_object *object, int code, const QVariant &value) override;
    bool mirrorObject(int page, int index, int vertical) override;
    bool replaceImage(
        kwpw_object *object, int page, const QString &imagePath, int width, int height) override;
    QRectF objectRect(int page, int index) override;
    int moveObject(int page, int index, const QRectF &offset) override;
    int objectType(int page, int index) override;
    bool setObjectVisible(int page, int index, bool visible) override;
    void concealObject(int page, int index) override;
    void beginStep(int page) override;
    bool takeBackStep(int page) override;
    void keepSteps(int page) override;
    bool clearObject(int page, int index) override;
    bool deleteObject(kwpw_object *object) override;
    bool addText(int page, const stTextObjectInfo &info) override;
    bool replaceText(int page, int index, const QList<stTextObjectInfo> &texts) override;
    QList<stTextObjectInfo> textObjects(int page, int index) override;
    QStringList shownFamilies(int page, const stTextObjectInfo &text, const QString &line) override;
    bool addCoverRect(kwpw_object *object, int left, int top, int right, int bottom) override;

private:
    struct KnownPage {
        QVector<stPageObject> objects;
        long long state = 0; // as the engine counts the changes
    };

    kwpw_page *pageData(int page);
    static bool isCurrent(const KnownPage &known, kwpw_page *data);
    static KnownPage readObjects(kwpw_page *data);
    kwpw_block *block(int page, int index);
    kwpw_object *objectById(int page, int id);
    bool deleteByIds(int page, const QVector<int> &ids);
    QRectF placeOfImage(QPointF position, int page, QSizeF size); // px
    bool showImage(kwpw_object *object, const QString &path, const QRectF &place);
    // _Text
    bool writeText(int page, stTextObjectInfo info, QVector<int> *ids); // adds the new objects' IDs
    bool writeRun(int page, const stTextObjectInfo &info, bool keepFont, QVector<int> *ids);
    void handBackTags(int page);
    stTextObjectInfo formatOf(kwpw_object *object); // without its characters
    bool changed(kwpw_result result);               // of an edit

    KWFixedDocument *m_document;
    QHash<int, KnownPage> m_known;
    using Heirs = QHash<int, QVector<int>>; // the texts that stand for each old one
    QVector<Heirs> m_heirs;                 // of each step that counts
};

#endif

#ifndef DOCUMENT_FIXED_KWFIXEDDOCUMENT_H
#define DOCUMENT_FIXED_KWFIXEDDOCUMENT_H

#include <memory>

#include "document/fixed/KWDocumentHandle.h"
#include "document/model/KWDocument.h"

class KWHttpFile;

// A document of the engine as a document object: an OFD document, and through its subclass a PDF document.
// The engine decides by the handle how an operation is done. The page operations are in KWFixedDocument.cpp;
// _Managers, _Render, _Save, _Props and _Url hold what their names say.
class KWFixedDocument : public KWDocument {
    Q_OBJECT
public:
    KWFixedDocument(kwpw_document *handle, QObject *parent); // takes the handle; null: bytes will follow
    ~KWFixedDocument() override;

    KWDocumentHandle *const d;

    void judgeSeals(); // before pages are drawn for others: a wrong seal leaves the program struck out
    // As contentChanged(), for masks of this program, which judgeSeals() has to precede: they only hide.
    void masksAdded();
    bool isJudgedBelowMasks() const { return m_judgedChanges == m_changes && m_maskedChanges == m_changes; }

    bool openLocalFile(const QString &path) override;
    void changeDocStatus(bool modified) override;
    void endContent() override;
    void release() override;
    bool isLocked() override;
    bool isOvertaken() override;
    int docType() override;
    int signatureCount() override;
    int pageFlag(int page) override;
    bool deletePage(int page) override;
    bool insertPage(int position, const QString &file, const QString &pages, QSizeF unused) override;
    bool insertPage(int position, QSizeF sizeMM) override;
    bool movePage(int from, int to) override;
    bool copyPage(int from, int to) override;
    bool clipPage(int page, const QRectF &margins, QSizeF size) override;
    void setRotate(int degrees, const QString &pages) override;
    using KWDocument::setRotate;
    int pageNoToId(int page) override;
    int pageIdToNo(int id) override;
    int documentCount() override;
    bool switchDoc(int body) override;
    QStringList versionList(int body) override;
    int defaultVersion(int body) override;
    bool appendDocument(const QString &file, const QString &pages) override;

    // _Managers
    IKWDocOutlineManager *outlineManager() override;
    IKWDocCustomTagManager *customTagManager() override;
    IKWDocBookmarkManager *bookmarkManager() override;
    IKWDocSignatureManager *signatureManager() override;
    IKWDocTextManager *textManager() override;
    IKWDocWatermarkManager *watermarkManager() override;
    IKWDocAnnotManager *annotManager() override;
    IKWDocAttachedManager *attachedManager() override;
    IKWDocFormManager *formManager() override;
    IKWDocActionManager *actionManager() override;
    IKWDocObjectManager *objectManager() override;
    IKWDocEncryptManager *encryptManager() override;

    // _Render
    QSize pageSize(int page) override;
    QSizeF pagePhysicalSize(int page) override;
    QRect getPageBox(int page, int kind) override;
    QRectF pageMargins(int page) override;
    QSize getDocPhysicalSize() override;
    QImage getPageImage(int page, const QRectF &area) override;
    QImage getPageImage(int page, const QRectF &area, float zoom) override;
    QImage getThumbnail(int page, float zoom) override;
    void breakOffDrawing(QThread *thread) override { d->breakOff(thread); }
    QImage printPage(int page, const KWPrintPageParams &params) override;
    kwpw_sheets *newSheets(const QByteArray &path) override;
    bool addToSheet(
        kwpw_sheets *sheets, int page, const KWPrintPageParams &params, const QRectF &place) override;
    bool coverImage(QImage *target) override;
    bool getBodyVisible(int page) override;
    bool setBodyVisible(int page, bool visible) override;
    int getBackgroundTemplateCount() override;
    int getForegroundTemplateCount() override;
    bool setTemplateVisible(int index, bool visible, bool background) override;

    // _Save
    bool save(bool anew) override;
    bool saveAs(const QString &path, bool embedFonts, bool switchToPath) override;
    bool saveAsGraySeal(const QString &path) override;
    bool exportToFile(const QString &path, const QString &pages, QString *reason = nullptr,
        const QVector<stDispMask> &masks = {}) override;
    bool exportPictures(const QString &folder, const QString &pages, QString *reason) override;
    bool uploadFile(const QString &url, const QString &fileName) override;
    QString uploadFileWithResponse(const QString &url) override;

    // _Props
    bool grants(KWRight right, KWRightAsked asked = KWRightAsked::ByUser) override;
    void setRight(KWRight right, bool granted, int copies = -1) override;
    int grantedCopies() override;
    KWValidPeriod validPeriod() override;
    void setValidPeriod(const KWValidPeriod &period) override;
    QVariant getDocProperty(const QString &key, int body, bool effective) override;
    void setDocProperty(const QString &key, const QVariant &value, int body) override;
    bool setDocPassword(const QString &password) override;
    int checkDocPassword(const QString &password) override;
    QString getDocumentMetaData(const QString &key) override;
    void setDocumentMetaData(const QString &key, const QString &value) override;
    int getDocumentMetaDataCount() override;
    void getDocumentMetaDataByIndex(int index, QString *key, QString *value) override;
    void deleteDocumentMateData(const QString &key) override;
    void deleteDocumentMetaDataByIndex(int index) override;
    QList<stFontInfo> getFontInfo() override;
    QList<stResourceInfo> getResourceInfo() override;
    int setDocumentData(const QString &name, const QByteArray &data) override;
    int getDocTabDisplay() override;
    bool docHideToolbar() override;
    bool docHideWindowUI() override;
    bool docHideMenubar() override;
    int getDocPageMode() override;
    int getDocPageLayout() override;
    int getDocZoomMode() override;
    float getDocZoom() override;

    // _Save
    // The one gate before anything of its content goes into another file. False: lastError says so.
    bool mayLeave(QString *reason = nullptr);
    void work(
        const QString &text, const std::function<void()> &operation, KWProgress *progress = nullptr) override;

    // _Url
    QByteArray urlContent() override;
    QString damage() override;
    QString damageOn(const QVector<int> &pages) override;
    bool isArriving() override { return m_showsWhileLoading; }
    bool urlAppendData(const QByteArray &data) override;
    bool urlDownloadFinished() override;

protected:
    // What a kind of document does in its own way.
    virtual IKWDocSignatureManager *newSignatureManager();
    virtual IKWDocEncryptManager *newEncryptManager();
    virtual bool rightsNeedOthers() const { return true; } // who may not edit may not annotate either

private:
    using Question = int (*kwpw_ops::*)(kwpw_document *);
    // The answer as it was after the last change. The window asks again and again, also while pages are
    // drawn.
    int known(Question question);
    void learn(); // before anything is drawn
    void learnAnew();
    void learnDamage(); // on any thread, while it has the document
    void forget();

    // An edit of the page list: the change itself, then the new number of each page, 0 for one that went.
    bool editPages(const std::function<bool()> &change, const std::function<int(int)> &newNumber);
    // The same for pages of another file, which may take long: the user can stop it.
    bool importPages(const std::function<kwpw_result()> &change, int position);
    bool mayTakePages(const QString &file);
    void followPlaces(); // entries that lead to pages which have changed
    bool finishEdit(bool done, const std::function<int(int)> &newNumber);
    QImage draw(int page, QRectF area, double zoom);
    void drawWatermarks(QImage *image, int page, const QTransform &fromPage, bool print);
    bool saveBy(const std::function<kwpw_result()> &operation);
    bool isTaken(const QString &path, IKWDocument *except);
    kwpw_document *openCopy();
    QByteArray savedState(bool embedFonts);
    bool writeCopy(const QString &path, bool embedFonts);
    bool convertPages(
        const QString &path, const QByteArray &pages, const QVector<stDispMask> &masks, QString *reason);
    bool takeOut(const std::function<kwpw_result(kwpw_document *)> &operation, QString *reason,
        bool changes = false); // a copy alone
    bool exportPages(
        const QString &path, const QVector<int> &pages, const QVector<stDispMask> &masks, QString *reason);
    QString uploadName();
    std::unique_ptr<KWHttpFile> newUpload();
    QStringList customDatas();
    bool isClosedToChanges();
    bool mayLiftRights();

    IKWDocOutlineManager *m_outlineManager = nullptr;
    IKWDocCustomTagManager *m_customTagManager = nullptr;
    IKWDocBookmarkManager *m_bookmarkManager = nullptr;
    IKWDocSignatureManager *m_signatureManager = nullptr;
    IKWDocTextManager *m_textManager = nullptr;
    IKWDocAnnotManager *m_annotManager = nullptr;
    IKWDocAttachedManager *m_attachedManager = nullptr;
    IKWDocFormManager *m_formManager = nullptr;
    IKWDocActionManager *m_actionManager = nullptr;
    IKWDocObjectManager *m_objectManager = nullptr;
    IKWDocEncryptManager *m_encryptManager = nullptr;
    std::atomic<IKWDocWatermarkManager *> m_watermarkManager{ nullptr }; // read wherever pages are drawn

    QVector<QPair<Question, int>> m_known;
    int m_knownSignatures = -1, m_knownCover = -1;
    QString m_damage;                                          // behind m_boxLock
    std::mutex m_boxLock;                                      // pages are drawn on any thread
    std::map<std::pair<int, int>, QRect> m_knownBoxes;         // by page and kind
    std::atomic<int> m_judgedChanges{ 0 };                     // m_changes when the seals were last judged
    std::atomic<int> m_maskedChanges{ -2 };                    // the same, when nothing but masks came since
    QVector<int> m_backgroundTemplates, m_foregroundTemplates; // as last counted
    QString m_password;                                        // permission password
    bool m_passwordAccepted = false;
    KWValidPeriod m_openedWithin;     // the period that it came with; a window may stay open longer
    int m_newVersion = -1;            // that pages were appended to; -1: the one that was opened
    bool m_showsWhileLoading = false; // a download that opened before its end
};

#endif

#ifndef DOCUMENT_IKWDOCUMENT_H
#define DOCUMENT_IKWDOCUMENT_H

#include "base/KWExport.h"
#include "base/KWProgress.h"
#include "document/KWDocKinds.h"
#include "document/KWRight.h"
#include <QDateTime>
#include <QImage>
#include <QObject>
#include <QSize>
#include <QStringList>
#include <QVariant>
#include <functional>

class IKWDocActionManager;
class IKWDocAnnotManager;
class IKWDocAttachedManager;
class IKWDocBookmarkManager;
class IKWDocCustomTagManager;
class IKWDocEncryptManager;
class IKWDocFormManager;
class IKWDocObjectManager;
class IKWDocOutlineManager;
class IKWDocSignatureManager;
class IKWDocTextManager;
class IKWDocWatermarkManager;
class QThread;

// An open document. Coordinates are pixels of the unzoomed, unrotated page at 96 dpi unless a name ends in
// MM; pages count from 1. Without an open document every operation answers false, 0, empty or null.
class KW_EXPORT IKWDocument : public QObject {
    Q_OBJECT
public:
    explicit IKWDocument(QObject *parent)
        : QObject(parent)
    {
    }

    // The file.
    virtual bool openLocalFile(const QString &path) = 0;
    // the bytes follow through urlAppendData
    virtual bool openCloudFile(const QString &url, const QString &fileName) = 0;
    virtual void close() = 0;
    virtual QString cloudFileName() = 0; // name of a file that came from an address or a stream, else empty
    virtual QString filePath() = 0;      // what it was opened under, an address with its query
    virtual QString localFilePath() = 0; // the file it lives in
    virtual QByteArray urlContent() = 0; // the whole file as it stands now, edits included
    // names a document that has no file yet; empty path: unchanged
    virtual bool setTemporaryName(const QString &name, const QString &path) = 0;
    virtual bool isTemporary() = 0;
    virtual int docType() = 0; // a KWDocKind; what follows from it is asked of can()
    virtual bool can(KWDocAbility ability) = 0;
    const KWDocFormat &format() { return docFormat(docType()); }
    // `anew`: also where its file has gone meanwhile, under the old name.
    virtual bool save(bool anew = false) = 0;
    // an http address uploads
    virtual bool saveAs(const QString &path, bool embedFonts, bool switchToPath) = 0;
    virtual void setDocumentReadOnly(bool on) = 0;
    virtual bool uploadFile(const QString &url, const QString &fileName) = 0;
    virtual QString uploadFileWithResponse(const QString &url) = 0;
    virtual QString lastError() = 0; // why the last save, export or import failed
    // How long work is done when the document's own thread asks for it, as saving; null: at once.
    virtual void setWorkRunner(const KWWorkRunner &runner) = 0;
    // What another program has put in the place of its file since it was opened or saved: another text each
    // time, empty while the file is as the document knows it.
    virtual QByteArray foreignFile() = 0;
    virtual int signatureCount() = 0; // valid or not
    virtual bool isModified() = 0;
    virtual void changeDocStatus(bool modified) = 0;
    // What it lacks of what it was written with, as far as pages were read; empty while nothing is missing.
    virtual QString damage() = 0;
    // What these pages lack, as a sentence. Reads them, on any thread.
    virtual QString damageOn(const QVector<int> &pages) = 0;
    virtual bool isCloudFile() = 0;
    virtual bool isDownloadCloudFileFinished() = 0; // it can be shown; true for local files
    virtual bool isArriving() = 0;                  // it shows, but not all of its pages are here

    // Pages.
    virtual int pageCount() = 0;
    virtual QSize pageSize(int page) = 0;
    virtual QSizeF pagePhysicalSize(int page) = 0;    // mm
    virtual double pixelsPerInch(int page) = 0;       // on paper: 96, but for pictures
    virtual QRect getPageBox(int page, int kind) = 0; // 0 physical, 1 application, 2 bleed, 3 content
    virtual QRectF pageMargins(int page) = 0;         // cut off by clipPage: left, top, right, bottom
    virtual QSize getDocPhysicalSize() = 0;           // the document's default page size
    virtual int pageFlag(int page) = 0;               // 1 while the page is protected and not yet opened
    // at the document's zoom and rotation; empty area: the whole page
    virtual QImage getPageImage(int page, const QRectF &area) = 0;
    virtual QImage getPageImage(int page, const QRectF &area, float zoom) = 0; // for denser screens
    virtual QImage getThumbnail(int page, float zoom) = 0;
    // The picture that this thread is having drawn right now comes back null. Null: whoever draws lets others
    // go first, and begins again. Does not wait.
    virtual void breakOffDrawing(QThread *thread) = 0;
    virtual QImage printPage(int page, const KWPrintPageParams &params) = 0;
    virtual float scale() = 0;
    virtual int rotation() = 0;
    virtual void setScale(float zoom) = 0;
    virtual void setRotate(int degrees, const QString &pages) = 0; // turns the pages in the document
    virtual void setRotate(int degrees) = 0;                       // turns the view
    // the text stands on hidden pages
    virtual bool visiblePages(const QString &pages, bool visible, const QString &prohibitText) = 0;
    virtual QVector<int> hiddenPages() = 0; // nothing of them is shown, found or handed out; any thread
    virtual QVector<int> parsePageDesc(const QString &pages) = 0; // "all", "odd", "even" or "1,3,5-N"
    virtual double pxConvertToMM(double px) = 0;
    virtual double mmConvertToPx(double mm) = 0;
    virtual bool deletePage(int page) = 0;
    virtual bool insertPage(int position, const QString &file, const QString &pages, QSizeF unused) = 0;
    virtual bool insertPage(int position, QSizeF sizeMM) = 0; // a blank page
    virtual bool movePage(int from, int to) = 0;
    virtual bool copyPage(int from, int to) = 0;
    // margins: left, top, right, bottom; all -1 keeps them
    virtual bool clipPage(int page, const QRectF &margins, QSizeF size) = 0;
    // The suffix names the format. On any thread. For the user the reason of a failure, or what a damaged
    // document lacks that was written all the same.
    virtual bool exportToFile(const QString &path, const QString &pages, QString *reason = nullptr,
        const QVector<stDispMask> &masks = {})
        = 0;
    // The pictures on its pages, but for seals, as files. The reason as above.
    virtual bool exportPictures(const QString &folder, const QString &pages, QString *reason) = 0;
    virtual int pageNoToId(int page) = 0;
    virtual int pageIdToNo(int id) = 0;
    virtual bool getBodyVisible(int page) = 0; // the page's own content, without templates
    virtual bool setBodyVisible(int page, bool visible) = 0;
    virtual int getBackgroundTemplateCount() = 0; // fills the list that setTemplateVisible refers to
    virtual int getForegroundTemplateCount() = 0;
    virtual bool setTemplateVisible(int index, bool visible, bool background) = 0;

    // Managers: made on the first call, null where the kind of document has none.
    virtual IKWDocOutlineManager *outlineManager() = 0;
    virtual IKWDocCustomTagManager *customTagManager() = 0;
    virtual IKWDocBookmarkManager *bookmarkManager() = 0;
    virtual IKWDocSignatureManager *signatureManager() = 0;
    virtual IKWDocTextManager *textManager() = 0;
    virtual IKWDocWatermarkManager *watermarkManager() = 0;
    virtual IKWDocAnnotManager *annotManager() = 0;
    virtual IKWDocAttachedManager *attachedManager() = 0;
    virtual IKWDocFormManager *formManager() = 0;
    virtual IKWDocActionManager *actionManager() = 0;
    virtual IKWDocObjectManager *objectManager() = 0;
    virtual IKWDocEncryptManager *encryptManager() = 0;

    // Properties, rights and passwords.
    virtual bool grants(KWRight right, KWRightAsked asked = KWRightAsked::ByUser) = 0;
    // copies: how often it may be printed; below 0 any number
    virtual void setRight(KWRight right, bool granted, int copies = -1) = 0;
    virtual int grantedCopies() = 0; // below 0 any number
    virtual KWValidPeriod validPeriod() = 0;
    virtual void setValidPeriod(const KWValidPeriod &period) = 0;
    // Today, or for whoever has given the permission password: its owner must not lose it.
    bool isInPeriod()
    {
        return validPeriod().holds() || getDocProperty(QStringLiteral("docPremsDecrypt")).toBool();
    }
    // effective false: what the document itself says
    virtual QVariant getDocProperty(const QString &key, int body = -1, bool effective = true) = 0;
    virtual void setDocProperty(const QString &key, const QVariant &value, int body = -1) = 0;
    virtual bool setDocPassword(const QString &password) = 0; // the permission password; empty removes it
    // 0 accepted, 1 wrong or failed, 2 the document has none
    virtual int checkDocPassword(const QString &password) = 0;
    virtual QString getDocumentMetaData(const QString &key) = 0;
    virtual void setDocumentMetaData(const QString &key, const QString &value) = 0;
    virtual int getDocumentMetaDataCount() = 0;
    virtual void getDocumentMetaDataByIndex(int index, QString *key, QString *value) = 0;
    virtual void deleteDocumentMateData(const QString &key) = 0;
    virtual void deleteDocumentMetaDataByIndex(int index) = 0;
    virtual QList<stFontInfo> getFontInfo() = 0;
    virtual QList<stResourceInfo> getResourceInfo() = 0;
    virtual int setDocumentData(const QString &name, const QByteArray &data) = 0; // 0 on success
    virtual bool coverImage(QImage *target) = 0;          // null only asks whether there is one
    virtual bool saveAsGraySeal(const QString &path) = 0; // a copy whose seals are grey

    // The documents and versions of a package.
    virtual int documentCount() = 0;
    virtual bool switchDoc(int body) = 0;
    virtual QStringList versionList(int body) = 0;
    virtual int defaultVersion(int body) = 0;
    virtual bool appendDocument(const QString &file, const QString &pages) = 0;

    // How the document wants to be shown.
    virtual int getDocTabDisplay() = 0; // 1: its title instead of the file name
    virtual bool docHideToolbar() = 0;
    virtual bool docHideWindowUI() = 0;
    virtual bool docHideMenubar() = 0;
    virtual int getDocPageMode() = 0;   // a KWDocPageMode
    virtual int getDocPageLayout() = 0; // a KWDocPageLayout
    virtual int getDocZoomMode() = 0;   // a KWDocZoomMode
    virtual float getDocZoom() = 0;     // for DocZoomByFactor

public slots:
    virtual bool urlAppendData(const QByteArray &data) = 0;
    virtual bool urlDownloadFinished() = 0;

signals:
    void openCloudFileFinished(); // enough bytes arrived to open
    void moreArrived();           // of a document that shows already
    void downloadCloudFileFinished();
    void scaleChanged(float zoom);
    void rotateChanged(int degrees);
    void pageLoaded(int page);
    void docModified(bool modified);
    void damageFound(); // more of it than before
    void openURLError();
    void uploadURLError();
    void uploadURLFinished();
    void rename(); // the document lives under another path now
    // What holds numbers of pages takes the new ones; 0: the page is gone. Comes before the next three.
    void pagesRenumbered(const std::function<int(int)> &newNumber);
    void removePageFinished(int page);
    void insertPageFinished(int page);
    void movePageFinished(int from, int to);
    void pageTurned(int page, int degrees); // in the document, clockwise: a multiple of 90 below 360
    void documentSaveBefore();
    void documentSave();
    void documentSaveAsBefore();
    void documentSaveAs();
};

#endif

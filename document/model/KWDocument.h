#ifndef DOCUMENT_MODEL_KWDOCUMENT_H
#define DOCUMENT_MODEL_KWDOCUMENT_H

#include <atomic>
#include <functional>
#include <mutex>

#include "document/IKWDocument.h"

struct kwpw_sheets;

// What documents of all kinds share: names and flags, zoom and rotation, hidden pages and page descriptions.
// What only some kinds have is answered neutrally here.
class KWDocument : public IKWDocument {
    Q_OBJECT
public:
    explicit KWDocument(QObject *parent);
    ~KWDocument() override;

    void setPageCount(int count) { m_pageCount = count; }
    // Its file is what it should be, as of this stamp or now: it was just opened or written.
    void rememberFile(const QByteArray &stamp = QByteArray());
    void onlyRead() { m_onlyRead = true; } // until it has a file of its own
    void hidePage(int page);               // under the notice that stands on the others
    // Its name and its file as realDocName() gives them, from the time when the file answered: its drive may
    // have stopped to since, and others ask for these.
    QString realName() const { return m_realName; }
    QString realFile() const { return m_realFile; }
    bool hadFile() const { return !m_fileStamp.isEmpty(); } // when it was opened or last saved
    void renumberHiddenPages(const std::function<int(int)> &newNumber);
    // Closing, in two steps: its managers let go of what they hold, then the content goes, on any thread.
    virtual void endContent();
    virtual void release() = 0;
    // Protected, and shows nothing before it is opened with its password.
    virtual bool isLocked() { return false; }
    void close() override;
    // As changeDocStatus, for what touches neither rights nor signatures: annotations, objects, marks.
    void contentChanged() { KWDocument::changeDocStatus(true); }
    // Its file holds something else than what is shown or was changed here.
    virtual bool isOvertaken() { return true; }
    // What takes long, by the window's runner when there is one.
    virtual void work(const QString &, const std::function<void()> &operation, KWProgress * = nullptr)
    {
        operation();
    }

    // The file.
    bool openLocalFile(const QString &path) override;
    bool openCloudFile(const QString &url, const QString &fileName) override;
    QString cloudFileName() override { return m_cloudFileName; }
    QString filePath() override { return m_filePath; }
    QString localFilePath() override { return m_localFilePath; }
    QByteArray urlContent() override { return QByteArray(); }
    bool setTemporaryName(const QString &name, const QString &path) override;
    bool isTemporary() override { return m_temporary; }
    int docType() override { return UnknownDocument; }
    bool can(KWDocAbility ability) override; // in KWDocKinds.cpp
    bool save(bool) override { return false; }
    bool saveAs(const QString &, bool, bool) override { return false; }
    void setDocumentReadOnly(bool on) override;
    bool uploadFile(const QString &, const QString &) override { return false; }
    QString uploadFileWithResponse(const QString &) override { return QString(); }
    QString lastError() override { return m_lastError; }
    void setWorkRunner(const KWWorkRunner &runner) override { m_runner = runner; }
    QByteArray foreignFile() override;
    int signatureCount() override { return 0; }
    bool isModified() override { return m_modified; }
    void changeDocStatus(bool modified) override;
    QString damage() override { return QString(); }
    QString damageOn(const QVector<int> &) override { return QString(); }
    bool isCloudFile() override { return m_cloudFile; }
    bool isDownloadCloudFileFinished() override { return !m_cloudFile || m_downloadFinished; }
    bool isArriving() override { return false; }

    // Pages.
    int pageCount() override { return m_pageCount; }
    QSizeF pagePhysicalSize(int) override { return QSizeF(); }
    double pixelsPerInch(int) override { return 96; }
    int pageFlag(int) override { return 0; }
    void breakOffDrawing(QThread *) override { }
    float scale() override { return m_scale; }
    int rotation() override { return m_rotation; }
    void setScale(float zoom) override;
    void setRotate(int, const QString &) override { }
    void setRotate(int degrees) override;
    bool visiblePages(const QString &pages, bool visible, const QString &prohibitText) override;
    QVector<int> hiddenPages() override;
    QVector<int> parsePageDesc(const QString &pages) override;
    double pxConvertToMM(double px) override { return px * 25.4 / 96; }
    QRectF pageMargins(int) override { return QRectF(); }
    double mmConvertToPx(double mm) override { return mm * 96 / 25.4; }
    bool deletePage(int) override { return false; }
    bool insertPage(int, const QString &, const QString &, QSizeF) override { return false; }
    bool insertPage(int, QSizeF) override { return false; }
    bool movePage(int, int) override { return false; }
    bool copyPage(int, int) override { return false; }
    bool clipPage(int, const QRectF &, QSizeF) override { return false; }
    bool exportToFile(const QString &, const QString &, QString *, const QVector<stDispMask> &) override
    {
        return false;
    }
    bool exportPictures(const QString &, const QString &, QString *) override { return false; }
    int pageNoToId(int) override { return -1; }
    int pageIdToNo(int) override { return 0; }
    bool getBodyVisible(int) override { return false; }
    bool setBodyVisible(int, bool) override { return false; }
    int getBackgroundTemplateCount() override { return 0; }
    int getForegroundTemplateCount() override { return 0; }
    bool setTemplateVisible(int, bool, bool) override { return false; }

    // Managers.
    IKWDocOutlineManager *outlineManager() override { return nullptr; }
    IKWDocCustomTagManager *customTagManager() override { return nullptr; }
    IKWDocBookmarkManager *bookmarkManager() override { return nullptr; }
    IKWDocSignatureManager *signatureManager() override { return nullptr; }
    IKWDocTextManager *textManager() override { return nullptr; }
    IKWDocWatermarkManager *watermarkManager() override { return nullptr; }
    IKWDocAnnotManager *annotManager() override { return nullptr; }
    IKWDocAttachedManager *attachedManager() override { return nullptr; }
    IKWDocFormManager *formManager() override { return nullptr; }
    IKWDocActionManager *actionManager() override { return nullptr; }
    IKWDocObjectManager *objectManager() override { return nullptr; }
    IKWDocEncryptManager *encryptManager() override { return nullptr; }

    // Properties, rights and passwords. A picture forbids nothing, but nobody can change it here.
    bool grants(KWRight right, KWRightAsked) override
    {
        return right == KWRight::Exports || right == KWRight::Prints;
    }
    void setRight(KWRight, bool, int) override { }
    int grantedCopies() override { return -1; }
    KWValidPeriod validPeriod() override { return {}; }
    void setValidPeriod(const KWValidPeriod &) override { }
    QVariant getDocProperty(const QString &, int, bool) override { return QVariant(); }
    void setDocProperty(const QString &, const QVariant &, int) override { }
    bool setDocPassword(const QString &) override { return false; }
    int checkDocPassword(const QString &) override { return 2; }
    QString getDocumentMetaData(const QString &) override { return QString(); }
    void setDocumentMetaData(const QString &, const QString &) override { }
    int getDocumentMetaDataCount() override { return 0; }
    void getDocumentMetaDataByIndex(int, QString *, QString *) override { }
    void deleteDocumentMateData(const QString &) override { }
    void deleteDocumentMetaDataByIndex(int) override { }
    QList<stFontInfo> getFontInfo() override { return {}; }
    QList<stResourceInfo> getResourceInfo() override { return {}; }
    int setDocumentData(const QString &, const QByteArray &) override { return -1; }
    bool coverImage(QImage *) override { return false; }
    bool saveAsGraySeal(const QString &) override { return false; }

    // Documents and versions of a package; how it wants to be shown.
    int documentCount() override { return 0; }
    bool switchDoc(int) override { return false; }
    QStringList versionList(int) override { return {}; }
    int defaultVersion(int) override { return 0; }
    bool appendDocument(const QString &, const QString &) override { return false; }
    int getDocTabDisplay() override { return 0; }
    bool docHideToolbar() override { return false; }
    bool docHideWindowUI() override { return false; }
    bool docHideMenubar() override { return false; }
    int getDocPageMode() override { return 0; }
    int getDocPageLayout() override { return 0; }
    int getDocZoomMode() override { return 0; }
    float getDocZoom() override { return 1; }

    // For KWSheetFile. A sheet shows the clip of the page in that place (points).
    virtual kwpw_sheets *newSheets(const QByteArray &path);
    virtual bool addToSheet(
        kwpw_sheets *sheets, int page, const KWPrintPageParams &params, const QRectF &place);
    // Without a format that one which takes less room.
    static bool addPictureToSheet(
        kwpw_sheets *sheets, const QImage &picture, const char *format, const QRectF &place);

signals:
    // For the managers. Handles of pages, and of what lies on them, end after this signal ...
    void pagesEnd();
    // ... and after this one every other handle of the document too: it closes, or shows another content.
    void contentEnds();

protected:
    // A white picture with the text that stands on hidden pages; false when the page is not hidden.
    bool hiddenPageImage(int page, const QRectF &area, double zoom, QImage *image);

    QString m_cloudFileName, m_filePath, m_localFilePath, m_lastError;
    bool m_cloudFile = false, m_downloadFinished = false, m_temporary = false;
    bool m_readOnly = false, m_modified = false;
    bool m_onlyRead = false;         // whatever its user or host may do
    bool m_saving = false;           // what comes into its file now is its own
    std::atomic<int> m_changes{ 0 }; // so far; saving on a thread sees those that came meanwhile
    KWWorkRunner m_runner;

private:
    void learnRealNames();

    QByteArray m_fileStamp;
    QString m_realName, m_realFile;

    std::atomic<int> m_pageCount{ 0 }, m_rotation{ 0 };
    std::atomic<float> m_scale{ 1 };
    std::mutex m_hiddenLock; // pages are drawn on any thread
    QVector<int> m_hiddenPages;
    QString m_prohibitText;
};

#endif

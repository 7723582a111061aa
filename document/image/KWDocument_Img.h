#ifndef DOCUMENT_IMAGE_KWDOCUMENT_IMG_H
#define DOCUMENT_IMAGE_KWDOCUMENT_IMG_H

#include <mutex>

#include "document/image/EnginePicture.h"
#include "document/model/KWDocument.h"

// A raster picture as a document: a TIFF has a page a frame, every other picture one page.
class KWDocument_Img : public KWDocument {
    Q_OBJECT
public:
    using KWDocument::KWDocument;
    ~KWDocument_Img() override;

    int docType() override;
    bool openLocalFile(const QString &path) override;
    void release() override;
    QByteArray urlContent() override;
    QString damage() override;
    bool urlAppendData(const QByteArray &data) override;
    bool urlDownloadFinished() override;

    QSize pageSize(int page) override;
    double pixelsPerInch(int page) override;
    QRect getPageBox(int page, int) override { return QRect(QPoint(), pageSize(page)); }
    QSize getDocPhysicalSize() override { return pageSize(1); }
    QImage getPageImage(int page, const QRectF &area) override;
    QImage getPageImage(int page, const QRectF &area, float zoom) override;
    QImage getThumbnail(int page, float zoom) override;
    QImage printPage(int page, const KWPrintPageParams &params) override;
    // A picture has no measure but its pixels.
    double pxConvertToMM(double px) override { return px; }
    double mmConvertToPx(double mm) override { return mm; }

private:
    bool readSizes();
    QImage frame(int page); // decoded; null when it cannot be read
    void learnDamage();
    QImage draw(int page, QRectF area, double zoom, double degrees);

    QByteArray m_data; // of a download
    std::mutex m_lock; // pages are drawn on any thread
    QVector<PictureLook> m_looks;
    QString m_damage;
    std::mutex m_reading; // all below; may take long
    EnginePicture m_picture;
};

#endif

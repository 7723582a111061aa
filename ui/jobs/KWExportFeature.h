// Export jobs. A dialog runs them on a thread of its own, asks for their state and may cancel them.
#ifndef UI_JOBS_KWEXPORTFEATURE_H
#define UI_JOBS_KWEXPORTFEATURE_H

#include <atomic>

#include "base/KWProgress.h"
#include "ui/frame/KWFrameFeature.h"

class IKWDocTextManager;

enum ExportStatus { // hosts know the numbers
    NoExport = -1,
    ExportRuns = 0,
    ExportDone = 1,
    ExportCancelled = 2,
    ExportFailed = 3,
};

class KW_EXPORT KWExportFeature : public KWFrameFeature {
    Q_OBJECT
public:
    using KWFrameFeature::KWFrameFeature;

    KWCommandTable commands() override;
    void partsMade() override;
    void documentEnds() override;

    // Any thread.
    bool exportFile(const QString &path, int dpi, const QString &pages); // the suffix names the format
    bool exportImgResource(const QString &folder, const QString &pages);
    int getExportStatus() { return m_status; }    // -1 none yet, 0 running, 1 done, 2 cancelled, 3 failed
    QString failure() const { return m_failure; } // of the last job, once it has ended
    void onCancelExport();
    static QString pictureName(const QString &folder, int number, const QString &suffix);

private:
    bool mayExport() const; // the document permits it
    bool endExport(bool success, const QVector<int> &read = {});
    bool isReadable(int page);
    bool exportText(const QString &path, const QVector<int> &pages);
    bool exportPictures(const QString &path, const QVector<int> &pages, int dpi);

    IKWDocTextManager *m_text = nullptr; // a job may not ask for it
    std::atomic<int> m_status{ NoExport };
    QString m_failure;
    KWProgress m_progress;
    std::atomic<int> m_jobs{ 0 };
};

#endif

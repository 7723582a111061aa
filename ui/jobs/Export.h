// Write pages of the open document, or the pictures in them, to files.
#ifndef UI_JOBS_EXPORT_H
#define UI_JOBS_EXPORT_H

#include <functional>
#include <memory>

#include <QDir>
#include <QPointer>

#include "ui/jobs/KWExportFeature.h"
#include "ui/widgets/KWJobDialog.h"

class IKWFixedChildFrame;
class KWBusyMark;
class PageChoice;
class QComboBox;
class QFormLayout;
class QLineEdit;
class QThread;

// Which pages, and into which folder. The window of the document does the work on a thread; the dialog waits
// for it and tells how it went.
class KW_EXPORT KWExportDlg : public KWJobDialog {
    Q_OBJECT
public:
    ~KWExportDlg() override;

    void setPageRange(const QString &range);
    void accept() override;

protected:
    KWExportDlg(IKWFixedChildFrame *window, const QString &title);

    // What the thread does. Null: the user gave it up.
    virtual std::function<void()> newJob(const QString &folder, const QString &pages) = 0;
    virtual void cancelled() { }
    virtual QString success() const { return QStringLiteral("导出成功"); }

    bool isWorking() const override { return m_thread != nullptr; }
    QString stopQuestion() const override { return QStringLiteral("正在导出，是否取消？"); }
    void stopWork() override;

    IKWFixedChildFrame *frame() const { return m_window; }
    KWExportFeature *exports() const { return m_exports; } // does the work
    QFormLayout *form() const { return m_form; }

private:
    void chooseFolder();
    void onFinished();

    QPointer<IKWFixedChildFrame> m_window;
    QPointer<KWExportFeature> m_exports;
    QFormLayout *m_form;
    PageChoice *m_pages;
    QLineEdit *m_folder;
    std::unique_ptr<QThread> m_thread; // while it works
    QPointer<KWBusyMark> m_busy;
};

class KW_EXPORT Export : public KWExportDlg {
    Q_OBJECT
public:
    explicit Export(IKWFixedChildFrame *window);

protected:
    std::function<void()> newJob(const QString &folder, const QString &pages) override;
    void cancelled() override;

private:
    QString nameOf(IKWDocument *document, const QString &pages) const;

    QComboBox *m_type, *m_dpi;
    QString m_target; // a single file
};

class KW_EXPORT ExportImg : public KWExportDlg {
    Q_OBJECT
public:
    explicit ExportImg(IKWFixedChildFrame *window);

protected:
    std::function<void()> newJob(const QString &folder, const QString &pages) override;
    QString success() const override;

private:
    QDir m_target;
    uint m_before = 0; // files there
};

#endif

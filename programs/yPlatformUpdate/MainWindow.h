// The updater's window: what the check found, the offer of a newer release, and how its installation goes.
#ifndef PROGRAMS_YPLATFORMUPDATE_MAINWINDOW_H
#define PROGRAMS_YPLATFORMUPDATE_MAINWINDOW_H

#include <functional>
#include <future>

#include <QHash>
#include <QMainWindow>

class QLabel;
class QProgressBar;
class QPushButton;
class UpdateManager;
struct UpdateSettings;

namespace Updater {

class MainWindow : public QMainWindow {
    Q_OBJECT
public:
    explicit MainWindow(const UpdateSettings &settings);
    ~MainWindow() override;

public slots:
    void handleMessage(const QString &message); // of this or another start: command words
    void handleTimeout();                       // looks for a newer release
    void button_start();
    void button_cancel() { close(); }
    void download_changed(int percent);
    void download_finished();
    void lanuch_errcode(int code) { m_errcode = code; }

protected:
    void closeEvent(QCloseEvent *event) override;

private:
    QLabel *addLabel(int top, int height, int pixels);
    QPushButton *addButton(const char *text, int left, const char *style, void (MainWindow::*slot)());
    void initmap();
    void silentUpdate();
    void showState(const QString &status, const QString &version, const QList<QWidget *> &controls);
    void showCheck(bool newer);
    void showFailure();
    void work(const std::function<bool()> &task, const std::function<void(bool)> &then);

    UpdateManager *m_manager;
    QLabel *m_status, *m_version;
    QPushButton *m_later, *m_close, *m_start;
    QProgressBar *m_progress;
    QHash<int, QString> m_errorTexts;
    int m_errcode = 0;     // of the last installation; 0 when nothing was wrong with the download
    bool m_silent = false; // hidden, and installs without asking; for good
    bool m_busy = false;
    std::future<void> m_work;
};

} // namespace Updater

#endif

#include "programs/yPlatformUpdate/MainWindow.h"

#include <chrono>

#include <QApplication>
#include <QCloseEvent>
#include <QFile>
#include <QLabel>
#include <QProgressBar>
#include <QPushButton>
#include <QTimer>

#include "base/KWPaths.h"
#include "base/platform/ILocalHostNetPlugin.h"
#include "programs/yPlatformUpdate/UpdateManager.h"
#include "programs/yPlatformUpdate/yLog.h"
#include "ui/widgets/KWTools.h"

namespace Updater {

static const int Width = 603, Height = 700, PictureHeight = 350, ControlTop = 580;
static const int CheckAgainMs = 2 * 3600 * 1000;

static const char whiteButton[] = "QPushButton { background: #ffffff; border: 1px solid #cccccc; color: "
                                  "#333333; }"
                                  "QPushButton:hover, QPushButton:focus { border-color: #e6a520; }"
                                  "QPushButton:pressed { background: #f7f3ea; }";
static const char accentButton[] = "QPushButton { background: #e6b04e; border: 1px solid #e6a520; color: "
                                   "#ffffff; }"
                                   "QPushButton:hover, QPushButton:focus { background: #dfa23a; }"
                                   "QPushButton:pressed { background: #cf922b; }";

static QRect scaled(int left, int top, int width, int height)
{
    return { dpiScaled(left), dpiScaled(top), dpiScaled(width), dpiScaled(height) };
}

MainWindow::MainWindow(const UpdateSettings &settings)
    : m_manager(new UpdateManager(settings, this))
{
    setWindowTitle(QStringLiteral("在线升级"));
    setWindowIcon(svgPixmap(themeFile(QStringLiteral("home/product.svg")), 64, 64));
    setWindowFlags(Qt::Window | Qt::WindowMinimizeButtonHint | Qt::WindowCloseButtonHint
        | Qt::MSWindowsFixedSizeDialogHint);
    setFixedSize(dpiScaled(Width), dpiScaled(Height));
    setStyleSheet(QStringLiteral("QMainWindow { background: #ffffff; }"));

    auto *picture = new QLabel(this);
    picture->setGeometry(scaled(0, 0, Width, PictureHeight));
    picture->setPixmap(
        svgPixmap(themeFile(QStringLiteral("programs/update.svg")), picture->width(), picture->height()));
    m_status = addLabel(0, PictureHeight, 19);
    m_version = addLabel(370, 100, 12);
    m_later = addButton("暂不更新", 40, whiteButton, &MainWindow::button_cancel);
    m_close = addButton("关闭", 176, whiteButton, &MainWindow::button_cancel);
    m_start = addButton("立即更新", 310, accentButton, &MainWindow::button_start);
    m_progress = new QProgressBar(this);
    m_progress->setGeometry(scaled(40, ControlTop, 523, 40));
    m_progress->setAlignment(Qt::AlignCenter);
    m_progress->setStyleSheet(
        QStringLiteral("QProgressBar { border: 1px solid #fbad23; background: transparent; padding: %1px; }"
                       "QProgressBar::chunk { background: #fbad23; }")
            .arg(dpiScaled(5)));
    m_progress->hide();

    connect(m_manager, &UpdateManager::downloadChanged, this, &MainWindow::download_changed);
    connect(m_manager, &UpdateManager::downloadFinished, this, &MainWindow::download_finished);
    connect(m_manager, &UpdateManager::lanuchErrcode, this, &MainWindow::lanuch_errcode);
    auto *timer = new QTimer(this);
    connect(timer, &QTimer::timeout, this, &MainWindow::handleTimeout);
    timer->start(CheckAgainMs);
    initmap();
}

MainWindow::~MainWindow()
{
    while (m_work.valid() && m_work.wait_for(std::chrono::milliseconds(100)) != std::future_status::ready)
        m_manager->stop();
}

QLabel *MainWindow::addLabel(int top, int height, int pixels)
{
    auto *label = new QLabel(this);
    label->setGeometry(scaled(0, top, Width, height));
    label->setContentsMargins(dpiScaled(40), 0, dpiScaled(40), 0);
    label->setAlignment(Qt::AlignCenter);
    label->setTextFormat(Qt::PlainText);
    label->setWordWrap(true);
    label->setFont(themeFont(pixels));
    label->setStyleSheet(QStringLiteral("color: #512807;"));
    return label;
}

QPushButton *MainWindow::addButton(const char *text, int left, const char *style, void (MainWindow::*slot)())
{
    auto *button = new QPushButton(QString::fromUtf8(text), this);
    button->setGeometry(scaled(left, ControlTop, 250, 60));
    button->setCursor(Qt::PointingHandCursor);
    button->setFont(themeFont(13));
    button->setStyleSheet(QLatin1String(style));
    button->setAutoDefault(true); // Enter presses it, too
    button->hide();
    connect(button, &QPushButton::clicked, this, slot);
    return button;
}

// Each line is a code in hexadecimal digits, "=" and what the user reads.
void MainWindow::initmap()
{
    const QString path = getInstallPath() + QStringLiteral("/langs/yplatform.xml");
    Y_DEBUG(QStringLiteral("filepath") + path);
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly))
        return Y_DEBUG(QStringLiteral("openfile fault"));
    for (const QString &line : QString::fromUtf8(file.readAll()).split(QLatin1Char('\n'))) {
        bool valid = false;
        const uint code = line.section(QLatin1Char('='), 0, 0).trimmed().toUInt(&valid, 16);
        if (valid && line.contains(QLatin1Char('=')))
            m_errorTexts[int(code)] = line.section(QLatin1Char('='), 1).trimmed();
    }
}

// ---- what the user sees ----

void MainWindow::showState(const QString &status, const QString &version, const QList<QWidget *> &controls)
{
    m_status->setText(status);
    m_version->setText(version);
    for (QWidget *control : QList<QWidget *>{ m_later, m_close, m_start, m_progress })
        control->setVisible(controls.contains(control));
    if (!controls.isEmpty())
        controls.first()->setFocus();
}

void MainWindow::showCheck(bool newer)
{
    if (newer) {
        showState(QStringLiteral("检测到新版本"), QStringLiteral("最新版本号：") + m_manager->remoteVersion(),
            { m_start, m_later });
        return;
    }
    const QString problem = m_manager->problem();
    showState(problem.isEmpty() ? QStringLiteral("当前已是最新版本") : QStringLiteral("检测失败\n") + problem,
        QStringLiteral("版本号：") + UpdateManager::readConfig("Global", "Version"), { m_close });
}

void MainWindow::showFailure()
{
    QString text = QStringLiteral("升级失败\n") + m_errorTexts.value(m_errcode);
    if (m_errcode == 0 || m_errcode == 200)
        text = (QStringLiteral("安装失败...\n") + m_manager->problem()).trimmed();
    else if (m_errcode == DownloadBusy)
        text = QStringLiteral("该程序正在进行升级，请勿重复调用...");
    showState(text, m_version->text(), { m_close });
}

void MainWindow::download_changed(int percent) { m_progress->setValue(percent); }

void MainWindow::download_finished() { m_progress->setValue(100); }

// ---- what it does ----

// The task runs beside the window, the rest in it.
void MainWindow::work(const std::function<bool()> &task, const std::function<void(bool)> &then)
{
    m_busy = true;
    m_work = std::async(std::launch::async, [this, task, then] {
        const bool result = task();
        QMetaObject::invokeMethod(
            this,
            [this, then, result] {
                m_busy = false;
                then(result);
            },
            Qt::QueuedConnection);
    });
}

void MainWindow::handleMessage(const QString &message)
{
    const QString words = message.toLower();
    if (words.contains(QLatin1String("/silent")))
        silentUpdate();
    if (words.contains(QLatin1String("/update")))
        handleTimeout();
}

void MainWindow::silentUpdate()
{
    m_silent = true;
    hide();
}

void MainWindow::handleTimeout()
{
    Y_DEBUG(QStringLiteral("handleTimeout call..."));
    if (m_busy)
        return;
    const bool silent = m_silent;
    if (!silent)
        showState(QStringLiteral("正在检测版本..."), QString(), {});
    const auto check = [this, silent] {
        m_manager->checkSSL();
        const bool newer = m_manager->checkVersion(silent);
        return newer && silent ? m_manager->doUpdate() : newer;
    };
    work(check, [this, silent](bool result) {
        if (silent && result)
            QCoreApplication::quit(); // the new release is installed
        else if (!silent && m_silent)
            handleTimeout(); // servers tell the two kinds of requests apart
        else if (!silent)
            showCheck(result);
    });
}

void MainWindow::button_start()
{
    if (m_busy)
        return;
    m_errcode = 0;
    m_progress->setValue(0);
    showState(QStringLiteral("正在进行升级..."), m_version->text(), { m_progress });
    work([this] { return m_manager->doUpdate(); },
        [this](bool installed) {
            if (installed)
                close();
            else if (!m_silent)
                showFailure();
        });
}

void MainWindow::closeEvent(QCloseEvent *event)
{
    // An installer that was left alone could end with half a platform.
    event->setAccepted(m_manager->installState() != UpdateManager::Installing);
}

} // namespace Updater

// Requests that document windows send to the main window by name.
#include "reader/mainframe/KWMainFrame.h"

#include <memory>

#include <QFileInfo>
#include <QHash>
#include <QUrl>
#include <QUrlQuery>

#include "base/IKWConfigManager.h"
#include "base/IKWCurlManager.h"
#include "base/IKWOESManager.h"
#include "reader/mainframe/JsonCommand.h"
#include "reader/mainframe/KWAboutDlg.h"
#include "reader/mainframe/KWGlobalManager.h"
#include "reader/mainframe/KWOpenUrlDlg.h"
#include "reader/mainframe/KWSetting.h"
#include "reader/mainframe/KWSettingDlg.h"
#include "ui/widgets/KWLongWork.h"

// showSettings reads and writes the provider under this one pair of section and key, so the dialog
// starts with what was last chosen.
static const QString oes = QStringLiteral("OES"), defaultKey = QStringLiteral("Default");

QByteArray KWMainFrame::jsonCommand(const QByteArray &request) { return runJsonCommand(this, request); }

// The table is built on the first call and shared by all windows, so its entries capture nothing
// and get the window as an argument. Names are matched exactly, case included. An unknown name
// gives an invalid QVariant, as does a request without a result. Missing arguments do no harm
// here: args.value(i) gives an invalid QVariant, which turns into an empty string or list.
QVariant KWMainFrame::invoke(const QString &name, const QVariantList &args)
{
    using Request = std::function<QVariant(KWMainFrame *, const QVariantList &)>;
    static const QHash<QString, Request> requests = {
        { "getSettingValue",
            [](KWMainFrame *frame, const QVariantList &args) {
                return frame->m_setting->value(args.value(0).toString());
            } },
        { "getUserName",
            [](KWMainFrame *frame, const QVariantList &) -> QVariant { return frame->getUserName(); } },
        { "getModalType",
            [](KWMainFrame *frame, const QVariantList &) -> QVariant {
                // A number, not a bool: callers get 1 or 0.
                return frame->alertBlocking() ? 1 : 0;
            } },
        { "openFile",
            [](KWMainFrame *frame, const QVariantList &args) {
                // Goes through the waiting list of openFiles, so the caller learns nothing about
                // success. An empty name there asks the user for files.
                frame->openFiles({ args.value(0).toString() });
                return QVariant();
            } },
        { "openCloud",
            [](KWMainFrame *frame, const QVariantList &) -> QVariant { return frame->openAddress(); } },
        { "ShowAboutDlg",
            [](KWMainFrame *frame, const QVariantList &) {
                KWAboutDlg(frame, frame->m_manager, frame->getVersion()).exec();
                return QVariant();
            } },
        { "ShowThanksDlg",
            [](KWMainFrame *frame, const QVariantList &) {
                KWThanksDlg(frame).exec();
                return QVariant();
            } },
        { "Help",
            [](KWMainFrame *frame, const QVariantList &) -> QVariant {
                const QString manual = frame->m_manager->programPath() + QStringLiteral("/docs/用户手册.ofd");
                // Both branches give a bool: what openFile says, or the false that tellFailure
                // returns after its message.
                return QFileInfo::exists(manual) ? frame->openFile(manual)
                                                 : frame->tellFailure(QStringLiteral("没有找到用户手册"));
            } },
        { "showAppSet",
            [](KWMainFrame *frame, const QVariantList &args) -> QVariant {
                // Without a list the argument is empty, and showSettings then offers the providers
                // that the program knows itself.
                return frame->showSettings(args.value(0).toStringList());
            } },
        { "uploadMyCloudFile",
            [](KWMainFrame *frame, const QVariantList &args) -> QVariant {
                return frame->uploadToCloud(
                    args.value(0).toString(), args.value(1).toString(), args.value(2).toByteArray());
            } },
    };
    const Request request = requests.value(name);
    return request ? request(this, args) : QVariant();
}

bool KWMainFrame::openAddress()
{
    KWOpenUrlDlg dialog(this);
    // A cancelled dialog gives false without a message, since openFile is not reached.
    return dialog.exec() == QDialog::Accepted && openFile(dialog.address());
}

bool KWMainFrame::showSettings(QStringList providers)
{
    if (providers.isEmpty()) {
        for (const stOESInfo *provider : m_manager->oesManager()->providers())
            providers.append(provider->name);
    }
    providers.removeDuplicates();
    IKWConfigManager *config = m_manager->configManager();
    KWSettingDlg dialog(this, m_setting, providers, config->value(oes, defaultKey));
    if (dialog.exec() != QDialog::Accepted)
        return false;
    QVariantMap values = dialog.values();
    bool kept = true;
    if (!dialog.provider().isEmpty()) {
        // An empty choice never gets here, so it leaves the stored provider as it was.
        kept = config->setValue(oes, defaultKey, dialog.provider());
        values.insert(QStringLiteral("OESProviderName"), dialog.provider());
    }
    for (auto value = values.begin(); value != values.end(); ++value) {
        // The call stands before "&& kept" so that it runs for each value even after one could not
        // be stored. One failure still keeps the result false.
        kept = m_manager->setUserValue(QStringLiteral("setting/") + value.key(), value.value()) && kept;
        // Both setting objects take the value whether or not it was stored, which is why the
        // message below speaks of this run only.
        m_manager->setting()->setValue(value.key(), value.value());
        m_setting->setValue(value.key(), value.value());
    }
    updateCurrentFrame();
    return kept || tellFailure(QStringLiteral("设置无法保存，只在本次运行中有效"));
}

// True once the server has it: until then the document is not saved.
bool KWMainFrame::uploadToCloud(const QString &name, const QString &fileId, const QByteArray &content)
{
    QUrl url(m_manager->configManager()->value(QStringLiteral("Cloud"), QStringLiteral("UploadUrl")));
    // Without a configured address nothing is sent and nobody is told here: the caller sees only
    // false.
    if (url.isEmpty())
        return false;
    // Starts from the query that the configured address already has, so its items stay.
    QUrlQuery query(url);
    // Encoded by hand, since QUrlQuery leaves a plus sign alone and many servers read that as a
    // space: "a+b" goes out as "a%2Bb".
    query.addQueryItem(QStringLiteral("fileID"), QString::fromLatin1(QUrl::toPercentEncoding(fileId)));
    url.setQuery(query);
    const std::unique_ptr<IKWCurlManager> client(m_manager->newCurlManager(nullptr));
    // The client hands its work to doLongWork, with this window as the one concerned. The lambda
    // holds this window, but the client ends with this method.
    client->setWorkRunner([this](const QString &text, const auto &work, KWProgress *progress) {
        doLongWork(this, text, work, progress);
    });
    return client->uploadData(
               url.toEncoded().toStdString(), name.toStdString(), content.constData(), content.size(), false)
        == 0;
}

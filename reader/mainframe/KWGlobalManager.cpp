#include "reader/mainframe/KWGlobalManager.h"

#include <QFile>

#include "document/IKWDocManager.h"
#include "reader/mainframe/KWConfigManager.h"
#include "reader/mainframe/KWCurlManager.h"
#include "reader/mainframe/KWFramesManager.h"
#include "reader/mainframe/KWMainFrame.h"
#include "ui/providers/KWOESManager.h"
#include "reader/mainframe/KWRecentFileManager.h"
#include "reader/mainframe/KWSetting.h"
#include "reader/mainframe/KWThemeManager.h"
#include "reader/mainframe/Log.h"

void KWGlobalManager::makeServices()
{
    const QString mainConfig = QStringLiteral("MainCfg.xml");
    m_configManager = new KWConfigManager(userConfigFile(mainConfig), configFile(mainConfig), this);
    const QString log = QStringLiteral("Log");
    m_log = new Log(userLogPath(), m_configManager->value(log, QStringLiteral("Info"), QStringLiteral("all")),
        m_configManager->value(log, QStringLiteral("Debug")), this);
    m_setting = new KWSetting(this);
    QVariantMap ribbons;
    for (const QString &kind : { QStringLiteral("ofd"), QStringLiteral("pdf") }) {
        const QString name = m_configManager->value(QStringLiteral("Ribbon"), kind);
        QFile definition(qrcPath(name));
        if (!name.isEmpty() && definition.open(QIODevice::ReadOnly))
            ribbons.insert(kind, definition.readAll());
    }
    m_setting->setValue(QStringLiteral("RibbonXml"), ribbons);
    for (const QString &name : KWSetting::names()) {
        const QVariant value = userValue(QStringLiteral("setting/") + name);
        if (value.isValid())
            m_setting->setValue(name, value);
    }
    m_themeManager = new KWThemeManager(resourcePath(), this);
    m_recentFileManager = new KWRecentFileManager(userHistoryFile(QStringLiteral("historydocs.xml")), this);
    m_curlManager = new KWCurlManager(this);
    m_oesManager = new KWOESManager(m_configManager, this);
    m_framesManager = new KWFramesManager(frameDir(), this);
}

IKWCurlManager *KWGlobalManager::newCurlManager(QObject *parent) { return new KWCurlManager(parent); }

IKWDocManager *KWGlobalManager::docManager()
{
    void *manager = m_docManager;
    if (!manager && KW_CreateDocInstane(&manager, this) == 0)
        m_docManager = static_cast<IKWDocManager *>(manager);
    return m_docManager;
}

void KWGlobalManager::closeDocuments()
{
    for (KWMainFrame *window : qAsConst(m_windows))
        window->dropDocuments();
    m_docManager = nullptr; // it ends next
}

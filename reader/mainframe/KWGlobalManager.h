// The reader's global manager: paths, and the services that exist once.
#ifndef READER_MAINFRAME_KWGLOBALMANAGER_H
#define READER_MAINFRAME_KWGLOBALMANAGER_H

#include <QList>

#include "base/KWPlainGlobalManager.h"

class KWMainFrame;

class KWGlobalManager : public KWPlainGlobalManager {
    Q_OBJECT
public:
    void makeServices(); // after setKwGlobal, so that services can log

    IKWConfigManager *configManager() override { return m_configManager; }
    IKWSetting *setting() override { return m_setting; }
    IKWThemeManager *themeManager() override { return m_themeManager; }
    IKWRecentFileManager *recentFileManager() override { return m_recentFileManager; }
    ILog *log() override { return m_log; }
    IKWCurlManager *curlManager() override { return m_curlManager; }
    IKWCurlManager *newCurlManager(QObject *parent) override;
    IKWOESManager *oesManager() override { return m_oesManager; }
    IKWDocManager *docManager() override;
    IKWFramesManager *framesManager() override { return m_framesManager; }

    void windowOpened(KWMainFrame *window) { m_windows.append(window); }
    void windowClosed(KWMainFrame *window) { m_windows.removeAll(window); }
    void closeDocuments(); // of all windows, without a question: the process ends

private:
    QList<KWMainFrame *> m_windows;

    IKWConfigManager *m_configManager = nullptr;
    IKWSetting *m_setting = nullptr;
    IKWThemeManager *m_themeManager = nullptr;
    IKWRecentFileManager *m_recentFileManager = nullptr;
    ILog *m_log = nullptr;
    IKWCurlManager *m_curlManager = nullptr;
    IKWOESManager *m_oesManager = nullptr;
    IKWFramesManager *m_framesManager = nullptr;
    IKWDocManager *m_docManager = nullptr;
};

#endif

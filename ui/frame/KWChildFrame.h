// The plain tab: base of the home page and the image window.
#ifndef UI_FRAME_KWCHILDFRAME_H
#define UI_FRAME_KWCHILDFRAME_H

#include "ui/frame/IKWChildFrame.h"

class IKWMainWindow;

// The signals that `named` declares go on to those of the same name, as from every tab to the main window.
KW_EXPORT void relaySignals(const QMetaObject &named, QObject *from, QObject *to);
// Asks the tab strip to close the tab; false without one or when refused.
KW_EXPORT bool removeTab(IKWChildFrame *frame, IKWMainWindow *window);

class KW_EXPORT KWChildFrame : public IKWChildFrame {
    Q_OBJECT
public:
    KWChildFrame(IKWMainWindow *window, bool creationFlag);

    QVariant invoke(const QString &name, const QVariantList &args) override; // "isOpen" only
    bool loadFile(const QString &path) override;
    QString infoText(int kind) override;
    bool closeTab() override;
    bool close() override;
    bool mayClose() override;
    bool save() override;
    bool saveFileAs(const QString &fileName) override;
    int tabMenuFlags() override;
    bool creationFlag() override { return m_creationFlag; }
    void addHomeEntry(const QString &text, const QString &icon, IKWAbstractFrame *frame) override;
    void loadFramePlugins() override;

protected:
    IKWMainWindow *mainWindow() const { return m_window; }

private:
    IKWMainWindow *m_window;
    bool m_creationFlag;
};

#endif

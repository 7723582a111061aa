// The page "常规设置": where seals and certificates come from, the seal server, and the local service.
#ifndef PROGRAMS_YPLATFORMTOOLS_YMARKMAINCFGCHILDFRAME_H
#define PROGRAMS_YPLATFORMTOOLS_YMARKMAINCFGCHILDFRAME_H

#include <future>

#include <QTimer>

#include "programs/yPlatformTools/ChildFrame.h"

class QComboBox;
class QHBoxLayout;
class QLabel;
class QLineEdit;

class yMarkMainCfgChildFrame : public ChildFrame {
    Q_OBJECT
public:
    yMarkMainCfgChildFrame(const QString &label, const QString &name, QWidget *parent);

private:
    QComboBox *newSource(const char *name, const char *key);
    QHBoxLayout *newServerRow();
    QHBoxLayout *newHint();
    QHBoxLayout *newServiceRow();
    void showServer(const QString &address);
    void testServer();
    void restartService();
    void CheckPluginsServer();
    void showState(const char *state);
    bool keep(const char *key, const QString &value); // tells the user when it can't
    void showProblem(const QString &text);
    void hintAtReader(const QString &hint);

    QComboBox *m_scheme;
    QLineEdit *m_server;
    QLabel *m_hint, *m_state;
    QString m_initialServer;
    QTimer m_poll;                // of the service
    std::future<void> m_question; // to it; the page ends after the answer
};

#endif

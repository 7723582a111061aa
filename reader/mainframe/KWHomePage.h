// The first page: what can be opened or made at the left, the recent documents at the right.
#ifndef READER_MAINFRAME_KWHOMEPAGE_H
#define READER_MAINFRAME_KWHOMEPAGE_H

#include "ui/frame/KWChildFrame.h"

class QLabel;
class QListWidget;
class QPushButton;
class QVBoxLayout;

// In an embedded window it is an empty area in the colour behind the pages.
class KWHomePage : public KWChildFrame {
    Q_OBJECT
public:
    explicit KWHomePage(IKWMainWindow *window);

    void addHomeEntry(const QString &text, const QString &icon, IKWAbstractFrame *frame) override;
    void loadFramePlugins() override;

private:
    QWidget *buildColumn();
    QWidget *buildRecentFiles();
    QPushButton *addEntry(const QString &text, const QString &icon);
    void refreshRecentFiles();

    QVBoxLayout *m_entries = nullptr; // null in an embedded window
    QListWidget *m_recent = nullptr;
    QLabel *m_noRecent = nullptr;
};

#endif

// Ask for a file whose pages come into the document, which of them, and where they go.
#ifndef UI_PAGES_KWSOURCEFILEDLG_H
#define UI_PAGES_KWSOURCEFILEDLG_H

#include "ui/widgets/KWDialog.h"

class IKWMainWindow;
class PageChoice;
class PagePlace;
class QLineEdit;
class QVBoxLayout;

// A file that pages can be taken from; empty: none.
QString askForPageSource(IKWMainWindow *window, QWidget *parent);

class KW_EXPORT KWSourceFileDlg : public KWDialog {
    Q_OBJECT
public:
    QString filePath() const;
    QString pageRange() const; // "all", or those that were named
    void accept() override;

protected:
    // place: null when there is nothing to choose; heading: what stands above it.
    KWSourceFileDlg(const QString &title, const QString &filePath, const QString &heading, PagePlace *place,
        IKWMainWindow *mainWindow);
    PagePlace *place() const { return m_place; }

private:
    void allowParts();

    QLineEdit *m_file;
    PageChoice *m_pages;
    PagePlace *m_place;
};

class KW_EXPORT KWInsertFileDlg : public KWSourceFileDlg {
    Q_OBJECT
public:
    KWInsertFileDlg(int position, const QString &filePath, IKWMainWindow *mainWindow);
    int insertPosition() const;
};

class KW_EXPORT KWReplacePageDlg : public KWSourceFileDlg {
    Q_OBJECT
public:
    KWReplacePageDlg(int page, const QString &filePath, IKWMainWindow *mainWindow);
    int replacedPage() const;
};

class KW_EXPORT KWAppendFileDlg : public KWSourceFileDlg {
    Q_OBJECT
public:
    KWAppendFileDlg(const QString &filePath, IKWMainWindow *mainWindow);
};

#endif

// Asks where a blank page goes and how large it is.
#ifndef UI_PAGES_KWINSERTEMPTYPAGEDLG_H
#define UI_PAGES_KWINSERTEMPTYPAGEDLG_H

#include <QSizeF>

#include "ui/widgets/KWDialog.h"

class IKWMainWindow;
class PagePlace;
class QComboBox;
class QLineEdit;

class KW_EXPORT KWInsertEmptyPageDlg : public KWDialog {
    Q_OBJECT
public:
    KWInsertEmptyPageDlg(int position, IKWMainWindow *mainWindow); // 0: at the end

    int insertPosition() const;
    QSizeF pageSize() const; // mm
    void accept() override;

private:
    void takeSize(int index);
    void showCustomSize();

    QComboBox *m_sizes;
    QLineEdit *m_width, *m_height;
    PagePlace *m_place;
    int m_listed = 0; // sizes; a size that was typed stands behind them
};

#endif

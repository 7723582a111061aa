// "All pages, or these": the part of a dialog that asks which pages it is about.
#ifndef UI_WIDGETS_PAGECHOICE_H
#define UI_WIDGETS_PAGECHOICE_H

#include <QWidget>

#include "base/KWExport.h"

class QLineEdit;
class QRadioButton;

class KW_EXPORT PageChoice : public QWidget {
    Q_OBJECT
public:
    // pageCount: told, unless it is 0. currentPage: offered as well, unless it is 0.
    explicit PageChoice(int pageCount = 0, int currentPage = 0);

    QString pages() const;               // as IKWDocument::parsePageDesc() reads them; empty: none was named
    void setPages(const QString &range); // empty: all
    void allowPart(bool allowed);

signals:
    void changed();

private:
    QRadioButton *m_all, *m_current = nullptr, *m_part;
    QLineEdit *m_range;
    int m_currentPage;
};

#endif

// "At the start, at the end, or beside this page": the part of a dialog that asks where pages go.
#ifndef UI_PAGES_PAGEPLACE_H
#define UI_PAGES_PAGEPLACE_H

#include <QWidget>

class QComboBox;
class QLineEdit;
class QRadioButton;

class PagePlace : public QWidget {
    Q_OBJECT
public:
    // page: offered first, 0 for the end; withSide: whether to ask for before or after it.
    PagePlace(int page, int pageCount, bool withSide);

    int page() const;     // 0: none was named
    int position() const; // that the first new page gets
    bool isComplete();    // else the user has been told

private:
    void chooseSide();

    int m_count;
    QRadioButton *m_head, *m_tail;
    QLineEdit *m_page;
    QComboBox *m_side = nullptr;
};

#endif

// A field for the pages to seal: "1,3,5-8".
#ifndef UI_SIGNING_PAGERANGEEDIT_H
#define UI_SIGNING_PAGERANGEEDIT_H

#include <QLineEdit>

#include "base/KWExport.h"

KW_EXPORT bool isPageRange(const QString &text, int pageCount); // all of them are in the document

class KW_EXPORT PageRangeEdit : public QLineEdit {
public:
    PageRangeEdit();

    void setPageCount(int count); // a range that was kept from another document becomes all pages
    bool isValid() const { return isPageRange(text(), m_pageCount); }

private:
    int m_pageCount = 0;
};

#endif

// The texts of a document's pages in a row, to tell which pages it has.
#ifndef TESTS_DOCUMENT_PAGE_TEXTS_H
#define TESTS_DOCUMENT_PAGE_TEXTS_H

#include "document/IKWDocTextManager.h"
#include "document/IKWDocument.h"

inline std::string pageTexts(IKWDocument *document)
{
    QStringList texts;
    for (int page = 1; document && page <= document->pageCount(); ++page) {
        QString text;
        for (const stTextChar &character : document->textManager()->getText(page))
            text += QChar(character.code);
        texts << text.simplified();
    }
    return texts.join(' ').toStdString();
}

#endif

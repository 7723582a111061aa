/*
 * Turns a typed page range into the engine's plain notation, by way of std::string.
 */
#ifndef DOCUMENT_PAGERANGE_H
#define DOCUMENT_PAGERANGE_H

#include <QString>

#include "engine/table/page_list.h"

// "1，3－5" as "1,3-5".
inline QString plainPageRange(const QString &typed)
{
    return QString::fromStdString(kwpw_plain_pages(typed.toStdString()));
}

#endif

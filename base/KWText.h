// Small functions on texts.
#ifndef BASE_KWTEXT_H
#define BASE_KWTEXT_H

#include <QString>

#include "base/KWExport.h"

class QDateTime;

KW_EXPORT bool isWebUrl(const QString &text); // begins with "http:" or "https:"
// An address as it may stand in a log: without user name, password and the request headers that documents
// take from its query. Other text comes back unchanged.
KW_EXPORT QString withoutLogin(const QString &address);
// A time as settings, seals and the platform's programs write it: "yyyy-MM-dd hh:mm:ss".
KW_EXPORT QString timeToText(const QDateTime &time);
KW_EXPORT QDateTime timeFromText(const QString &text);
// What a document or a server calls a file, as a name that leads nowhere else: no folders, no leading dot.
KW_EXPORT QString safeFileName(const QString &name);
// Older Chinese programs wrote GBK where UTF-8 is asked for.
KW_EXPORT QString textFromUtf8OrGbk(const QByteArray &bytes);
// The bytes and a zero byte, for free(); null for bad text.
KW_EXPORT unsigned char *Base64Decode(const char *text, int *length = nullptr);

#endif

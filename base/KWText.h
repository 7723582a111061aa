// Small functions on texts.
#ifndef BASE_KWTEXT_H
#define BASE_KWTEXT_H

#include <QList>
#include <QPair>
#include <QString>
#include <QStringList>

#include "base/KWExport.h"

class QDateTime;

KW_EXPORT bool isWebUrl(const QString &text); // begins with "http:" or "https:"
// An address as people see it: without user name, password and the request headers that documents
// take from its query. Other text comes back unchanged.
KW_EXPORT QString withoutLogin(const QString &address);
// Takes the request headers out of an address.
KW_EXPORT QList<QPair<QString, QString>> takeHeaders(QString *address);
// Without the items of these keys in its query; `value` gets the last one's.
KW_EXPORT QString withoutQueryItems(const QString &name, const QStringList &keys, QString *value = nullptr);
// A time as settings, seals and the platform's programs write it. Its digits are ASCII wherever the user
// lives: QDateTime::toString() takes those of his country.
KW_EXPORT QString timeToText(const QDateTime &time, const char *format = "yyyy-MM-dd hh:mm:ss");
KW_EXPORT QString zoneOf(const QDateTime &time); // "UTC+08:00"
KW_EXPORT QDateTime timeFromText(const QString &text);
// The names by which lists show files, each given with its path. Those that share a name also say what tells
// them apart: "合同.pdf（甲方）" lies in that folder.
KW_EXPORT QStringList namesApart(const QList<QPair<QString, QString>> &files);
// What a document or a server calls a file, as a name that leads nowhere else: no folders, no leading dot.
KW_EXPORT QString safeFileName(const QString &name);
// Older Chinese programs wrote GBK where UTF-8 is asked for.
KW_EXPORT QString textFromUtf8OrGbk(const QByteArray &bytes);
// The bytes and a zero byte, for free(); null for bad text.
KW_EXPORT unsigned char *Base64Decode(const char *text, int *length = nullptr);

#endif

// What callers set for the whole provider.
#ifndef PLATFORM_OES_SETTINGS_H
#define PLATFORM_OES_SETTINGS_H

#include <QByteArray>

bool forPdf();
QByteArray customField(const QByteArray &name);
void setCustomField(const QByteArray &name, const QByteArray &value);

#endif

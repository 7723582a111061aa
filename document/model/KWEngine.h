// The document engine as this library uses it.
#ifndef DOCUMENT_MODEL_KWENGINE_H
#define DOCUMENT_MODEL_KWENGINE_H

#include <QByteArray>
#include <QString>
#include <QVector>

#include "engine/table/kwpw_ops.h"

const kwpw_ops *kwEngine();                  // null before loadEngine and after unloadEngine
void loadEngine(const QString &crashFolder); // again: does nothing
void unloadEngine();

// Why it failed, for users; empty when it is no reason that they could know. The cause is the engine's: for a
// file that cannot be written, the system's word.
QString failureReason(kwpw_result result, const QString &cause);

// What the engine hands out as new is copied and freed; null gives an empty value.
QString takeText(char *text);
QByteArray takeBytes(void *data, int length);
QVector<int> takeNumbers(int *numbers, int count);

#endif

// Log lines from anywhere: KW_INFO(3, "signed"). Without a global manager or logger they do nothing.
// Never hand a password or PIN to them, nor what stands in a document or is written into it: whoever looks for a
// fault gets the log, and contracts say what people earn.
#ifndef BASE_KWLOG_H
#define BASE_KWLOG_H

#include <QString>

#include "base/KWExport.h"

enum KWLogCategory {
    KWLogCommon = 0,       // life cycle, set-up
    KWLogFileOperator = 1, // open, save, transfer, attachments, text
    KWLogEngine = 2,
    KWLogSign = 3,
    KWLogAnnot = 4,
    KWLogView = 5,
    KWLogAction = 6,  // actions, forms
    KWLogCommand = 7, // window commands, ribbon
    KWLogPrint = 9,
};

KW_EXPORT void kwLogInfo(const char *file, int line, int category, const QString &text);
KW_EXPORT void kwLogDebug(const char *file, int line, int category, const QString &text);

// What a log says of such a text: "(18 characters)".
KW_EXPORT QString kwLengthOf(const QString &text);

#define KW_INFO(category, text) kwLogInfo(__FILE__, __LINE__, category, text)
#define KW_DEBUG(category, text) kwLogDebug(__FILE__, __LINE__, category, text)

#endif

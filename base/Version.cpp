/*
 * Turns the build's KW_VERSION literal into the string callers get.
 */
#include "base/Version.h"

QString productVersion() { return QStringLiteral(KW_VERSION); }

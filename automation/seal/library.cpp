/*
 * Passes the seal control's class, title and ProgID to the library macro.
 */
#include "automation/component/KWComponentLibrary.h"
#include "automation/seal/CyMarkSealAPICtrl.h"

KW_COMPONENT_LIBRARY(CyMarkSealAPICtrl, "yMarkSealAPI Control", "YMARKSEALAPI.yMarkSealAPICtrl.1")

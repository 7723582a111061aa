#include "automation/component/KWComponentLibrary.h"
#include "automation/control/CQuorelReaderCtrl.h"

KW_COMPONENT_LIBRARY(
    CQuorelReaderCtrl, "QuorelReaderCtrl Class", "QuorelReaderCtrl64.API", "QuorelReaderCtrl64.API.1")

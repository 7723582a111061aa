// The exports of the main frame, for the launcher and for hosts that show the reader in their own window.
#ifndef READER_MAINFRAME_KWMAINFRAMEAPI_H
#define READER_MAINFRAME_KWMAINFRAMEAPI_H

#include "base/KWExport.h"

class IKWGlobalManager;
class IKWMainWindow;
class QWidget;

// Makes the global services once a process and loads the theme "default", whatever is passed. 0; 1 when the
// theme is missing.
extern "C" KW_EXPORT int KWMainFrame_Init(const char *theme);
// Always 0. With a null window nothing is made.
extern "C" KW_EXPORT int KWMainFrame_CreateMainWindow(
    QWidget *parent, bool embedded, IKWGlobalManager **manager, IKWMainWindow **window);

#endif

// The platform's core, for programs that use its plug-ins in their own process.
#ifndef PLATFORM_MAIN_PLATFORMCORE_H
#define PLATFORM_MAIN_PLATFORMCORE_H

#include "base/KWExport.h"

class PluginManager;

extern "C" {
KW_EXPORT int YM_InitPlugins(int flag); // loads what lies in plugins/platform/; 0 also when nothing does
KW_EXPORT int YM_UninitPlugins();
KW_EXPORT int YM_GetPluginManger(PluginManager **manager);
// Both bring the user's copies of the settings files up to date.
KW_EXPORT int YM_CopyConfigFile();
KW_EXPORT int YM_UpdateCfg(const char *text);
KW_EXPORT const char *YM_GetConfigPath();
KW_EXPORT const char *YM_GetInstallPath();
KW_EXPORT int YM_Log(const char *line, int level);
}

#endif

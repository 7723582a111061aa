// Writes a short text about a crash of the process: the signal and the calls that led to it.
#ifndef ENGINE_TABLE_CRASH_DUMP_H
#define ENGINE_TABLE_CRASH_DUMP_H

// The text goes into the folder ("" is the current one) as crash-<process>-<time>.txt.
void kwpw_install_crash_handler(const char *folder);
void kwpw_remove_crash_handler();

#endif

// Commands by name that turn pages, tell where the reader is and what the pages say.
#ifndef UI_WINDOW_KWREADINGCOMMANDS_H
#define UI_WINDOW_KWREADINGCOMMANDS_H

#include "ui/window/KWCommandTable.h"

const KWCommandTable &readingCommands();

#endif

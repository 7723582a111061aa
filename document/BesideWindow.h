// What the window's thread hands to others, so that it never waits for a document.
#ifndef DOCUMENT_BESIDEWINDOW_H
#define DOCUMENT_BESIDEWINDOW_H

#include <functional>

#include "base/KWExport.h"

// Runs `work` on a thread of its own and answers when it is done. When the window's thread waits here longer
// than anybody notices, the window goes on painting; what the user or another program wants of it comes
// later.
void workBesideWindow(const std::function<void()> &work);

// For what is no longer wanted. One after another on one thread: a document ends after all who were drawing
// it when they were told to stop.
KW_EXPORT void endBesideWindow(std::function<void()> end);
void waitForEnds(); // of all that was handed over so far

#endif

// Work that takes as long as a disk does, or somebody else.
#ifndef UI_WIDGETS_KWLONGWORK_H
#define UI_WIDGETS_KWLONGWORK_H

#include <functional>

#include "base/KWExport.h"

class QString;
class QWidget;
struct KWProgress;

// Does the work on a thread of its own and returns when it is done. The windows paint meanwhile. What the
// user does waits; once `text` stands over his window, clicks do nothing, and only what he types waits. With
// a progress he sees how far the work is, and may stop it or give up.
KW_EXPORT void doLongWork(
    QWidget *window, const QString &text, const std::function<void()> &work, KWProgress *progress = nullptr);

#endif

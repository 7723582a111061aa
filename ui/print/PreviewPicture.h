// A sheet as it will be printed, as a small picture.
#ifndef UI_PRINT_PREVIEWPICTURE_H
#define UI_PRINT_PREVIEWPICTURE_H

#include <functional>
#include <mutex>

#include <QImage>
#include <QThreadPool>

#include "base/KWProgress.h"
#include "ui/print/PrintLayout.h"

class IKWDocument;

struct PreviewPicture {
    IKWDocument *document = nullptr;
    PrintLayout layout;
    int position = 0; // in the layout's pages; one that fills several sheets is shown whole, with their edges
    quint32 flags = 0;
    QSize size;
    double pixelRatio = 1;

    QImage draw() const; // on any thread
};

// Draws on a thread, the last request first: a heavy page holds up nobody. Deleting it breaks off what it
// draws and waits for that.
class PreviewThread {
public:
    using Show = std::function<void(const QImage &)>; // on the thread, and never once leave() is back

    PreviewThread();
    ~PreviewThread();
    void draw(const PreviewPicture &picture, const Show &show);
    void leave(); // does not wait

private:
    QThreadPool m_pool;
    KWProgress m_progress;
    std::mutex m_showing;
};

#endif

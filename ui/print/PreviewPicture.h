// A sheet as it will be printed, as a small picture.
#ifndef UI_PRINT_PREVIEWPICTURE_H
#define UI_PRINT_PREVIEWPICTURE_H

#include <functional>
#include <memory>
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

// Draws on a thread. A heavy page holds up nobody: the next request breaks it off, and so does leaving.
class PreviewThread {
public:
    using Show = std::function<void(const QImage &)>; // on the thread, and never once leave() is back

    PreviewThread();
    ~PreviewThread(); // waits for it
    void draw(const PreviewPicture &picture, const Show &show);
    void leave(); // does not wait

private:
    QThreadPool m_pool;
    std::shared_ptr<KWProgress> m_latest;
    std::mutex m_showing;
};

#endif

// A sheet as it will be printed, as a small picture.
#ifndef UI_PRINT_PREVIEWPICTURE_H
#define UI_PRINT_PREVIEWPICTURE_H

#include <QImage>
#include <QRunnable>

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

class PreviewTask : public QRunnable {
public:
    PreviewTask(const PreviewPicture &picture, const std::function<void(const QImage &)> &show)
        : m_picture(picture)
        , m_show(show)
    {
    }
    void run() override { m_show(m_picture.draw()); }

private:
    const PreviewPicture m_picture;
    const std::function<void(const QImage &)> m_show;
};

#endif

// Reads page after page on a thread of its own while somebody waits for the answer. The window goes on; what
// takes longer is told over the view, where it can be stopped. Who has another document before him goes on
// with that one.
#ifndef UI_VIEW_PAGEBYPAGE_H
#define UI_VIEW_PAGEBYPAGE_H

#include <functional>
#include <memory>

#include "ui/view/ViewLayer.h"

class KW_EXPORT PageByPage : public ViewLayer {
    Q_OBJECT
public:
    enum Result {
        Done,
        Stopped, // by the user, or because somebody waits already: then nothing was read
        Gone,    // the view or its document, and with them whoever asked
    };

    static PageByPage *of(IKWDocViewScene *view);
    ~PageByPage() override;

    // `visit` runs on the thread and answers whether to go on. `doing` is what the user is told.
    Result read(const QVector<int> &pages, const QString &doing, const std::function<bool(int page)> &visit);
    bool isReading() const;
    bool missedRelease() const { return m_missedRelease; } // of the mouse, while the last reading took long

    void documentEnds() override;

private:
    struct Run;

    explicit PageByPage(IKWDocViewScene *view);
    // False: this object is gone.
    bool waitFor(const std::shared_ptr<Run> &run, const QString &doing, int pages);

    std::shared_ptr<Run> m_run;
    bool m_missedRelease = false;
};

#endif

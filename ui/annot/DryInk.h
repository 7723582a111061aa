// What is in the document already, but not yet in the picture of its page: seen until that comes, however
// much is drawn meanwhile.
#ifndef UI_ANNOT_DRYINK_H
#define UI_ANNOT_DRYINK_H

#include <functional>
#include <vector>

#include <QImage>

class IKWDocViewScene;
class QPainter;

class DryInk {
public:
    using Paint = std::function<void(QPainter *)>; // over the viewport

    void add(int page, const Paint &paint) { m_all.push_back({ page, paint }); }
    void paint(QPainter *painter, IKWDocViewScene *view);
    void pictureCame(IKWDocViewScene *view, int page);
    void viewChanged() { m_picture = QImage(); }
    void clear()
    {
        m_all.clear();
        m_picture = QImage();
    }

private:
    struct Drawn {
        int page;
        Paint paint;
    };

    std::vector<Drawn> m_all;
    QImage m_picture; // of the first ones; null: to be drawn anew
    size_t m_painted = 0;
};

#endif

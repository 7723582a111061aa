/*
 * Paints strokes that the document holds but the page pictures do not show yet, gathered in one
 * image of the viewport's size that only has to take in what was added since the last paint.
 */
#include "ui/annot/DryInk.h"

#include <algorithm>

#include <QPainter>

#include "ui/view/KWDocViewScene.h"

void DryInk::paint(QPainter *painter, IKWDocViewScene *view)
{
    if (m_all.empty())
        return;
    if (m_picture.isNull()) {
        const double density = view->devicePixelRatioF();
        m_picture = QImage(view->viewport()->size() * density, QImage::Format_ARGB32_Premultiplied);
        m_picture.setDevicePixelRatio(density);
        m_picture.fill(Qt::transparent);
        m_painted = 0;
    }
    // With two strokes painted and a third added, just the third runs here.
    for (; m_painted < m_all.size(); ++m_painted) {
        QPainter picture(&m_picture);
        m_all[m_painted].paint(&picture);
    }
    painter->drawImage(QPoint(), m_picture);
}

void DryInk::pictureCame(IKWDocViewScene *view, int page)
{
    const auto isSeen = [page](const Drawn &one) { return one.page == page; };
    const auto rest = std::remove_if(m_all.begin(), m_all.end(), isSeen);
    if (rest == m_all.end())
        return;
    m_all.erase(rest, m_all.end());
    // Single strokes cannot be taken out of the image, so the next paint redraws those left.
    m_picture = QImage();
    view->updateLayers();
}

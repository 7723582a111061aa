/*
 * Shows a provider's seals as cells of a list that scrolls sideways, three at a time, with an
 * arrow at each side. showSeals() fills the list anew and selects the first seal; the list itself
 * holds the selection, which current() and setCurrent() pass on. The arrows only move the scroll
 * bar, and the bar's signals lead back to updateArrows(), so the buttons follow other ways of
 * scrolling as well.
 */
#include "ui/signing/SealStrip.h"

#include <QHBoxLayout>
#include <QListWidget>
#include <QScrollBar>
#include <QToolButton>

#include "ui/signing/SealProviders.h"
#include "ui/widgets/KWTools.h"

static const int shown = 3, cellWidth = 144, cellHeight = 168, pictureSize = 112;
// 96 pixels to the inch, about 3.78 to the millimetre: a seal 25 mm wide takes 94.5 pixels, one of
// 40 mm about 151.
static const double pxPerMM = 96 / 25.4;

// In its true size where there is room for it.
static QPixmap sealPicture(const stSealData &seal, double density)
{
    QPixmap picture;
    picture.loadFromData(seal.sealImage);
    if (picture.isNull())
        return picture;
    const QSizeF room(dpiScaled(pictureSize), dpiScaled(pictureSize));
    const QSizeF size(double(seal.widthMM) * pxPerMM, double(seal.heightMM) * pxPerMM);
    // If dpiScaled() leaves 112 as it is, 94.5 pixels fit and 151 do not. A seal that is too
    // large, or has no size, is scaled to the room instead.
    const bool fits = !size.isEmpty() && size.width() <= room.width() && size.height() <= room.height();
    // Scaled in device pixels: at a density of 2, 94.5 becomes 189, and the ratio set below brings
    // it back to 94.5 on the screen.
    picture = picture.scaled(
        ((fits ? size : room) * density).toSize(), Qt::KeepAspectRatio, Qt::SmoothTransformation);
    picture.setDevicePixelRatio(density);
    return picture;
}

SealStrip::SealStrip(QWidget *parent)
    : QWidget(parent)
    , m_list(new QListWidget)
    , m_left(new QToolButton)
    , m_right(new QToolButton)
{
    m_list->setViewMode(QListView::IconMode);
    m_list->setFlow(QListView::LeftToRight);
    m_list->setWrapping(false);
    m_list->setMovement(QListView::Static);
    // scroll() counts in pixels, so the bar's value has to mean pixels and not cells.
    m_list->setHorizontalScrollMode(QAbstractItemView::ScrollPerPixel);
    m_list->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    m_list->setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    m_list->setIconSize(QSize(dpiScaled(pictureSize), dpiScaled(pictureSize)));
    m_list->setFixedSize(dpiScaled(shown * cellWidth) + 2, dpiScaled(cellHeight) + 2);
    m_list->setStyleSheet(QStringLiteral(
        "QListWidget{border:none;background:transparent;}"
        "QListWidget::item{border:1px solid #E6E8EC;border-radius:3px;margin:4px;padding:6px 0;"
        "color:#40454F;background:#FFFFFF;}"
        "QListWidget::item:hover{border-color:#9DBEF6;}"
        "QListWidget::item:selected{border:2px solid #3B86F5;color:#1F5FC4;background:#F6FAFF;}"));
    connect(m_list, &QListWidget::itemActivated, this, &SealStrip::confirmed);
    connect(m_list->horizontalScrollBar(), &QScrollBar::valueChanged, this, &SealStrip::updateArrows);
    // The range can change while the value stays, as when the list is laid out, and the right
    // arrow depends on the maximum.
    connect(m_list->horizontalScrollBar(), &QScrollBar::rangeChanged, this, &SealStrip::updateArrows);

    auto *row = new QHBoxLayout(this);
    row->setContentsMargins(0, 0, 0, 0);
    row->addStretch(1);
    row->addWidget(m_left);
    row->addWidget(m_list);
    row->addWidget(m_right);
    row->addStretch(1);
    const auto arrow = [this](QToolButton *button, const char *picture, const char *tip, int seals) {
        button->setIcon(QIcon(themeFile(QString::fromLatin1(picture))));
        button->setToolTip(QString::fromUtf8(tip));
        button->setAutoRaise(true);
        button->setFocusPolicy(Qt::NoFocus);
        connect(button, &QToolButton::clicked, this, [this, seals] { scroll(seals); });
    };
    arrow(m_left, "SignDialog/downarrow1.svg", "前面的印章", -1);
    arrow(m_right, "SignDialog/downarrow3.svg", "后面的印章", 1);
}

void SealStrip::showSeals(stOESInfo *provider)
{
    m_list->clear();
    for (int i = 0; provider && i < provider->seals.size(); ++i) {
        stSealData seal;
        takeSeal(i, &seal, provider);
        const QString name = QString::fromUtf8(provider->seals[i].second);
        auto *item = new QListWidgetItem(
            fontMetrics().elidedText(name, Qt::ElideRight, dpiScaled(cellWidth - 24)), m_list);
        item->setToolTip(name);
        item->setTextAlignment(Qt::AlignHCenter | Qt::AlignBottom);
        item->setSizeHint(QSize(dpiScaled(cellWidth), dpiScaled(cellHeight)));
        const QPixmap picture = sealPicture(seal, devicePixelRatioF());
        QIcon icon(picture);
        icon.addPixmap(picture, QIcon::Selected); // not tinted
        item->setIcon(icon);
    }
    setCurrent(0);
    // Going from none to two seals need not move the scroll bar, so its signals alone would not
    // do.
    updateArrows();
}

int SealStrip::count() const { return m_list->count(); }
int SealStrip::current() const { return m_list->currentRow(); }

void SealStrip::setCurrent(int index)
{
    // An index outside the list selects the first seal: with two seals, both -1 and 5 become 0.
    m_list->setCurrentRow(index >= 0 && index < count() ? index : 0);
    m_list->scrollToItem(m_list->currentItem());
}

void SealStrip::scroll(int seals)
{
    QScrollBar *bar = m_list->horizontalScrollBar();
    // The bar keeps its value within the range, so a step past either end stops there.
    bar->setValue(bar->value() + seals * dpiScaled(cellWidth));
}

void SealStrip::updateArrows()
{
    const QScrollBar *bar = m_list->horizontalScrollBar();
    // Three seals fit without arrows; from the fourth on both are there, and the one that leads no
    // further is disabled.
    m_left->setVisible(count() > shown);
    m_right->setVisible(count() > shown);
    m_left->setEnabled(bar->value() > 0);
    m_right->setEnabled(bar->value() < bar->maximum());
}

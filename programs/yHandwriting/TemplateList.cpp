/*
 * Shows the kept templates in a popup, or a line of text if there are none. openOver() reads them
 * anew through fill(), so nothing has to be kept in step between two openings. The name in an
 * item's data stands for the template: a choice sends it out by chosen(), and a deletion hands it
 * to the store and builds the rows again.
 */
#include "programs/yHandwriting/TemplateList.h"

#include <QLabel>
#include <QListWidget>
#include <QToolButton>
#include <QVBoxLayout>

#include "programs/yHandwriting/DrawingSettings.h"
#include "ui/widgets/KWTools.h"
#include "ui/widgets/TextColours.h"

TemplateList::TemplateList(QWidget *parent)
    : QFrame(parent, Qt::Popup)
    , m_rows(new QListWidget)
    , m_none(new QLabel(QStringLiteral("还没有签名模板")))
{
    setFrameShape(QFrame::StyledPanel);
    auto *column = new QVBoxLayout(this);
    column->setContentsMargins(1, 1, 1, 1);
    column->addWidget(m_rows);
    column->addWidget(m_none);
    m_none->setAlignment(Qt::AlignCenter);
    setTextColour(m_none, quietText);
    m_rows->setFrameShape(QFrame::NoFrame);
    m_rows->setVerticalScrollMode(QAbstractItemView::ScrollPerPixel);
    m_rows->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    connect(m_rows, &QListWidget::itemActivated, this, [this](const QListWidgetItem *item) {
        // Closed first, since a receiver may open a message box, which the popup would be in the
        // way of.
        close();
        emit chosen(item->data(Qt::UserRole).toString());
    });
    connect(m_rows, &QListWidget::itemClicked, m_rows, &QListWidget::itemActivated);
}

void TemplateList::addRow(const QString &name, const QImage &thumbnail)
{
    const QSize size(dpiScaled(168), dpiScaled(76));
    auto *row = new QWidget;
    auto *picture = new QLabel, *title = new QLabel(name);
    auto *remove = new QToolButton;
    const double density = devicePixelRatioF();
    // Scaled to real pixels and then marked with the density: at 1.5 a space of 168 by 76 gets up
    // to 252 by 114 pixels and stays sharp.
    QPixmap pixmap = QPixmap::fromImage(
        thumbnail.scaled(size * density, Qt::KeepAspectRatio, Qt::SmoothTransformation));
    pixmap.setDevicePixelRatio(density);
    picture->setPixmap(pixmap);
    picture->setAlignment(Qt::AlignCenter);
    picture->setFixedSize(size);
    title->setTextFormat(Qt::PlainText);
    title->setAlignment(Qt::AlignCenter);
    remove->setIcon(
        QIcon(svgPixmap(themeFile(QStringLiteral("tab_close.svg")), dpiScaled(12), dpiScaled(12))));
    remove->setToolTip(QStringLiteral("删除"));
    remove->setAutoRaise(true);
    auto *grid = new QGridLayout(row);
    grid->setContentsMargins(dpiScaled(6), dpiScaled(4), dpiScaled(6), dpiScaled(4));
    grid->addWidget(picture, 0, 0);
    grid->addWidget(remove, 0, 1, Qt::AlignTop);
    grid->addWidget(title, 1, 0);
    connect(
        remove, &QToolButton::clicked, this,
        [this, name] {
            removeTemplate(name);
            fill();
        },
        Qt::QueuedConnection); // the button goes with its row

    auto *item = new QListWidgetItem(m_rows);
    item->setData(Qt::UserRole, name);
    // An item does not ask its widget for a size; without the hint the row would get the height of
    // a bare line.
    item->setSizeHint(row->sizeHint());
    m_rows->setItemWidget(item, row);
}

void TemplateList::fill()
{
    m_rows->clear();
    for (const DrawingTemplate &each : keptTemplates())
        addRow(each.name, each.thumbnail);
    m_rows->setVisible(m_rows->count() > 0);
    m_none->setVisible(m_rows->count() == 0);
}

void TemplateList::openOver(const QWidget *button)
{
    fill();
    setFixedSize(dpiScaled(230), dpiScaled(m_rows->count() == 0 ? 60 : 240));
    // The size has to be fixed before, as height() lifts the popup above the button: unscaled, 240
    // + 4 puts its top 244 above the button's.
    move(button->mapToGlobal(QPoint(0, -height() - dpiScaled(4))));
    show();
    m_rows->setFocus();
}

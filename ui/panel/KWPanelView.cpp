#include "ui/panel/KWPanelView.h"

#include <QFrame>
#include <QHBoxLayout>
#include <QLabel>

#include "ui/view/IKWDocViewScene.h"
#include "ui/widgets/KWPushButton.h"
#include "ui/widgets/KWTools.h"

KWPanelView::KWPanelView(const QString &title, IKWDocViewScene *scene, QWidget *parent)
    : QWidget(parent)
    , m_scene(scene)
    , m_column(new QVBoxLayout(this))
{
    const int margin = dpiScaled(12);
    m_column->setContentsMargins(margin, 0, margin, 0);
    m_column->setSpacing(0);

    auto *header = new QHBoxLayout;
    auto *caption = new QLabel(title, this);
    caption->setFont(themeFont(12));
    caption->setStyleSheet(QStringLiteral("color:#666666;"));
    caption->setFixedHeight(dpiScaled(40));
    header->addWidget(caption);
    header->addStretch();
    auto *close = new KWPushButton(this);
    close->setThemeSize(20, 20);
    close->setThemeBackground(Qt::white);
    close->setThemeHoverBackground(QColor(0xF2, 0xF2, 0xF4));
    close->setThemeBorderRadius(3);
    close->setIcon(
        QIcon(svgPixmap(themeFile(QStringLiteral("tab_close.svg")), dpiScaled(12), dpiScaled(12))));
    close->setIconSize(QSize(dpiScaled(12), dpiScaled(12)));
    close->setToolTip(QStringLiteral("关闭"));
    close->setCursor(Qt::PointingHandCursor);
    close->setFocusPolicy(Qt::NoFocus);
    connect(close, &QPushButton::clicked, this, &KWPanelView::closeBtnClicked);
    header->addWidget(close);
    m_column->addLayout(header);

    auto *line = new QFrame(this);
    line->setFixedHeight(1);
    line->setStyleSheet(QStringLiteral("background:#F0F0F0;"));
    m_column->addWidget(line);
    m_column->addSpacing(dpiScaled(9));
}

IKWDocument *KWPanelView::document() const { return m_scene ? m_scene->document() : nullptr; }

void KWPanelView::setContent(QWidget *content) { m_column->addWidget(content, 1); }

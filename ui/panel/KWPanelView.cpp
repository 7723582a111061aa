/*
 * Supplies what the panel's views share: the heading, a row of buttons, the place for the content,
 * and the questions that come before a change. From the top the column holds the heading, the
 * buttons once addButton has been called, a line, a gap and the content. The document is asked of
 * the scene at each call, so it can turn null between two calls. mayChange and agreed may wait for
 * the user, and after false the caller must stop.
 */
#include "ui/panel/KWPanelView.h"

#include <QAbstractItemView>
#include <QFrame>
#include <QHBoxLayout>
#include <QLabel>
#include <QPointer>

#include "document/IKWDocument.h"
#include "ui/frame/EditGate.h"
#include "ui/view/IKWDocViewScene.h"
#include "ui/widgets/Fingers.h"
#include "ui/widgets/KWMessageBox.h"
#include "ui/widgets/KWPushButton.h"
#include "ui/widgets/KWTools.h"
#include "ui/widgets/TextColours.h"

static KWPushButton *newIconButton(const QString &picture, int size, QWidget *parent)
{
    auto *button = new KWPushButton(parent);
    button->setThemeSize(24, 24);
    button->setThemeBackground(Qt::white);
    button->setThemeHoverBackground(QColor(0xF2, 0xF2, 0xF4));
    button->setThemeBorderRadius(3);
    button->setIcon(QIcon(svgPixmap(themeFile(picture), dpiScaled(size), dpiScaled(size))));
    button->setIconSize(QSize(dpiScaled(size), dpiScaled(size)));
    return button;
}

KWPanelView::KWPanelView(const QString &title, IKWDocViewScene *scene, QWidget *parent)
    : QWidget(parent)
    , m_scene(scene)
    , m_column(new QVBoxLayout(this))
{
    setAccessibleName(title);
    const int margin = dpiScaled(12);
    m_column->setContentsMargins(margin, 0, margin, 0);
    m_column->setSpacing(0);

    auto *header = new QHBoxLayout;
    auto *caption = new QLabel(title, this);
    caption->setFont(themeFont(12));
    setTextColour(caption, quietText);
    caption->setFixedHeight(dpiScaled(40));
    header->addWidget(caption);
    header->addStretch();
    KWPushButton *close = newIconButton(QStringLiteral("tab_close.svg"), 12, this);
    close->setToolTip(QStringLiteral("关闭"));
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

KWPanelView::Place KWPanelView::readingPlace() const
{
    const int page = m_scene->firstVisiblePage();
    // The corner of the viewport can lie above or left of the page and then has negative
    // coordinates: (-12, 40) becomes (0, 40). Unlike document(), this needs a scene.
    const QPointF point = m_scene->viewportToPagePoint(page, QPointF());
    return { page, QPointF(qMax(0., point.x()), qMax(0., point.y())) };
}

bool KWPanelView::isEditable() const { return document() && document()->grants(KWRight::Edits); }

// True only for a document that bears a signature and cannot be reorganised in that state.
bool KWPanelView::isHeldBySeals() const
{
    return document() && !document()->can(KWDocAbility::ReorganiseWhenSealed)
        && document()->signatureCount() > 0;
}

QString KWPanelView::emptyText(const char *what, const char *how, bool mayAdd)
{
    const QString text = QString::fromUtf8(what);
    return mayAdd ? text + QLatin1Char('\n') + QString::fromUtf8(how) : text;
}

bool KWPanelView::mayChange()
{
    const QPointer<KWPanelView> alive(this);
    const QPointer<IKWDocument> asked(document());
    // While the user is asked, this view can be deleted or the scene can turn to another document.
    // alive is tested before document(), which reads a member of the view.
    return asked && mayEdit(m_scene->mainWindow(), asked) && alive && asked && asked == document();
}

void KWPanelView::tell(const QString &text) { KWMessageBox::tell(this, text); }

bool KWPanelView::agreed(const QString &question)
{
    const QPointer<KWPanelView> alive(this);
    // The same order as in mayChange: first that the view still exists, then its document.
    return KWMessageBox::ask(this, question) && alive && document();
}

bool KWPanelView::agreedToRemoveNode(const QString &name, bool hasChildren)
{
    const QString question = QStringLiteral("是否要删除节点 - %1?").arg(name);
    return agreed(hasChildren ? question + QStringLiteral("\n其下级节点会一起删除。") : question);
}

KWPushButton *KWPanelView::addButton(const char *icon, const QString &tip)
{
    // The row comes with the first button, so views without buttons leave no gap. Position 1 lies
    // between the heading and the line.
    if (!m_buttons) {
        m_buttons = new QHBoxLayout;
        m_buttons->setContentsMargins(0, 0, 0, dpiScaled(6));
        m_buttons->setSpacing(dpiScaled(4));
        m_buttons->addStretch();
        m_column->insertLayout(1, m_buttons);
    }
    KWPushButton *button = newIconButton(QLatin1String(icon), 16, this);
    button->setToolTip(tip);
    button->setAccessibleName(tip);
    // The stretch must stay last to keep the buttons at the left. With two buttons the count is 3,
    // and the third goes in at 2.
    m_buttons->insertWidget(m_buttons->count() - 1, button);
    return button;
}

void KWPanelView::setContent(QWidget *content)
{
    // The content alone has a stretch factor, so it takes the height that the rest leaves.
    m_column->addWidget(content, 1);
    if (auto *list = qobject_cast<QAbstractItemView *>(content)) {
        list->setVerticalScrollMode(QAbstractItemView::ScrollPerPixel);
        new Fingers(list);
    }
}

/*
 * Wraps a widget so that its properties can be set by name and its place in the ribbon goes when
 * it is hidden. A value goes straight to the widget or is first combined from the named reasons in
 * m_reasons. An event filter on the widget carries its shown state over to the wrapper, whoever
 * changed it.
 */
#include "ui/ribbon/KWRibbonControl.h"

#include <QEvent>
#include <QHBoxLayout>
#include <QPainter>
#include <QToolButton>

KWRibbonControl::KWRibbonControl(QWidget *inner, QWidget *parent)
    : QWidget(parent)
    , m_widget(inner)
{
    auto *box = new QHBoxLayout(this);
    box->setContentsMargins(0, 0, 0, 0);
    box->addWidget(inner);
    inner->installEventFilter(this);
}

void KWRibbonControl::setControlProperty(const QString &key, const QVariant &value, const QString &property)
{
    if (!m_widget || key.isEmpty())
        return;
    const QString name = property.isEmpty() ? key : property;
    QVariant result = value;
    // If reason A says false and reason B says true, the property becomes false; once A says true
    // as well, it becomes true. A reason that was never set does not count.
    if (!property.isEmpty()) {
        QMap<QString, bool> &reasons = m_reasons[property];
        reasons[key] = value.toBool();
        result = !reasons.values().contains(false);
    }
    auto *button = qobject_cast<QAbstractButton *>(m_widget);
    if (button && name == QLatin1String("checked") && result.toBool())
        button->setCheckable(true); // else Qt would drop the state
    m_widget->setProperty(name.toLatin1().constData(), result);
}

QVariant KWRibbonControl::controlProperty(const QString &property) const
{
    return m_widget ? m_widget->property(property.toLatin1().constData()) : QVariant();
}

void KWRibbonControl::tintPicture(const QColor &color)
{
    auto *button = qobject_cast<QToolButton *>(m_widget);
    if (!button)
        return;
    // The first picture is kept on the button, so that a later tint starts from the original shape
    // and not from one with a rim.
    static const char shapeName[] = "untinted";
    if (!button->property(shapeName).isValid())
        button->setProperty(shapeName, button->icon().pixmap(button->iconSize()));
    const auto tinted = [shape = button->property(shapeName).value<QPixmap>()](const QColor &tint) {
        QPixmap picture = shape;
        QPainter painter(&picture);
        painter.setCompositionMode(QPainter::CompositionMode_SourceIn);
        painter.fillRect(picture.rect(), tint);
        return picture;
    };
    QPixmap picture = tinted(color);
    // qGray weighs red, green and blue by 11, 16 and 5 parts in 32: pure yellow gives 215 and gets
    // a rim, pure green gives 127 and gets none.
    if (qGray(color.rgb()) > 200) { // it would not be seen on the ribbon: a dark rim shows it
        const QPixmap rim = tinted(Qt::darkGray);
        QPainter painter(&picture);
        painter.setCompositionMode(QPainter::CompositionMode_DestinationOver);
        for (QPoint by : { QPoint(1, 0), QPoint(-1, 0), QPoint(0, 1), QPoint(0, -1) })
            painter.drawPixmap(by, rim);
    }
    button->setIcon(picture);
}

// A hidden widget leaves no hole: its place goes with it.
bool KWRibbonControl::eventFilter(QObject *watched, QEvent *event)
{
    // Both events tell of the widget's own show or hide and come even while the wrapper is hidden,
    // so it can return. Hiding the whole page sends neither to this widget.
    if (event->type() == QEvent::ShowToParent || event->type() == QEvent::HideToParent) {
        setVisible(!m_widget->isHidden());
        emit shownChanged();
    }
    return QWidget::eventFilter(watched, event);
}

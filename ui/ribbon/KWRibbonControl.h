// One control of the ribbon. Its object name is the control's id.
#ifndef UI_RIBBON_KWRIBBONCONTROL_H
#define UI_RIBBON_KWRIBBONCONTROL_H

#include <QMap>
#include <QVariant>
#include <QWidget>

#include "base/KWExport.h"

// Without `property`, setControlProperty sets the property `key` of the widget inside. With it, `key` names a
// reason: the property is then true only when no reason speaks against it.
class KW_EXPORT KWRibbonControl : public QWidget {
    Q_OBJECT
public:
    KWRibbonControl(QWidget *inner, QWidget *parent = nullptr);

    QWidget *widget() const { return m_widget; } // a QToolButton, QComboBox, QLineEdit or QLabel
    void setControlProperty(const QString &key, const QVariant &value, const QString &property = QString());
    QVariant controlProperty(const QString &property) const; // invalid without a widget
    void tintPicture(const QColor &color);                   // of a tool button: its shape in that colour

signals:
    void shownChanged(); // the widget inside was shown or hidden on purpose

protected:
    bool eventFilter(QObject *watched, QEvent *event) override;

private:
    QWidget *m_widget;
    QMap<QString, QMap<QString, bool>> m_reasons; // by property, then by reason
};

#endif

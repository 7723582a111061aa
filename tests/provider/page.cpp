// A page that the platform's tool finds in a library.
#include <QVariant>
#include <QWidget>

// A widget that is driven by name through Qt's meta-object system. LoadChildFrame makes it a child
// of the given parent, whose size OnResize takes over, so that method needs a parent.
class Page : public QWidget {
    Q_OBJECT
public:
    using QWidget::QWidget;

    Q_INVOKABLE bool Active(bool on)
    {
        setVisible(on);
        return on;
    }
    Q_INVOKABLE bool IsActive() { return isVisible(); }
    Q_INVOKABLE QString GetLabel() { return QStringLiteral("扩展"); }
    Q_INVOKABLE QString GetName() { return QStringLiteral("extension"); }
    Q_INVOKABLE void OnResize() { resize(parentWidget()->size()); }
};

extern "C" Q_DECL_EXPORT QObject *LoadChildFrame(QWidget *parent) { return new Page(parent); }

#include "page.moc"

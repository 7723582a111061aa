// Builds a ribbon from its XML definition and reports what its controls do.
#ifndef UI_RIBBON_KWRIBBONGENERATORUI_H
#define UI_RIBBON_KWRIBBONGENERATORUI_H

#include <QDomElement>
#include <QList>
#include <QObject>
#include <QPointer>

#include "base/KWExport.h"

class KWRibbonBar;
class QAbstractButton;
class QIcon;

class KW_EXPORT KWRibbonGeneratorUI : public QObject {
    Q_OBJECT
public:
    explicit KWRibbonGeneratorUI(QWidget *owner);

    // A definition in `xml` wins over the file. The bar is built anew; after a failure there is none.
    bool loadRibbon(const QString &path, const QByteArray &xml = QByteArray());

    // Adds a file whose root is a tab. Nothing new when the bar has that tab already.
    bool appendTab(const QString &path);

    // One element with its children below `parent`, the object built for the element around it. Null when
    // skipped: a subclass drops an element with all it holds by answering null.
    virtual QObject *createElement(const QDomElement &element, QObject *parent);

    KWRibbonBar *ribbonBar() const;

signals:
    // The arguments live only while the signal is handled.
    void controlSignal(QObject *control, QString signal, QList<void *> arguments);
    void createControl(
        QString name, QString kind); // after a control was built, or for one that a plug-in supplies

private:
    using Builder = QObject *(KWRibbonGeneratorUI::*)(const QDomElement &, QObject *parent);
    static const QHash<QString, Builder> &builders(); // by element name

    QObject *buildBar(const QDomElement &element, QObject *parent);
    QObject *buildTabBar(const QDomElement &element, QObject *parent);
    QObject *buildMenu(const QDomElement &element, QObject *parent);
    QObject *buildMenuItem(const QDomElement &element, QObject *parent);
    QObject *buildMenuPopup(const QDomElement &element, QObject *parent);
    QObject *buildRecentFiles(const QDomElement &element, QObject *parent);
    QObject *buildQuickAccess(const QDomElement &element, QObject *parent);
    QObject *buildQuickItem(const QDomElement &element, QObject *parent);
    QObject *buildTab(const QDomElement &element, QObject *parent);
    QObject *buildGroup(const QDomElement &element, QObject *parent);
    QObject *buildBox(const QDomElement &element, QObject *parent);
    QObject *buildButton(const QDomElement &element, QObject *parent);
    QObject *buildComboBox(const QDomElement &element, QObject *parent);
    QObject *buildLineEdit(const QDomElement &element, QObject *parent);
    QObject *buildLabel(const QDomElement &element, QObject *parent);
    QObject *buildForeign(const QDomElement &element, QObject *parent);

    QObject *place(const QDomElement &element, QObject *parent, QWidget *inner, bool big = false);
    void reportClicks(QObject *control, QAbstractButton *button);
    QIcon picture(const QDomElement &element, const QSize &size) const;

    QWidget *m_owner;
    QPointer<KWRibbonBar> m_bar;
    QString m_imagePath; // folder of the definition's pictures
};

#endif

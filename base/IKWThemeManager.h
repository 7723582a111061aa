// The theme: a folder of pictures and style sheets with its theme.xml.
#ifndef BASE_IKWTHEMEMANAGER_H
#define BASE_IKWTHEMEMANAGER_H

#include <QObject>
#include <QString>

#include "base/KWExport.h"

class KW_EXPORT IKWTheme : public QObject {
    Q_OBJECT
public:
    explicit IKWTheme(QObject *parent = nullptr)
        : QObject(parent)
    {
    }

    virtual QString resourceFile(const QString &name) = 0; // in the theme's folder, untested
    virtual QString fontFamily() = 0;
    virtual int intValue(const QString &key, int fallback = 0) = 0; // "KWRibbonBar.Height"
};

class KW_EXPORT IKWThemeManager : public QObject {
    Q_OBJECT
public:
    explicit IKWThemeManager(QObject *parent = nullptr)
        : QObject(parent)
    {
    }

    virtual int loadTheme(const QString &name) = 0; // 0, or 1 and the old theme stays
    virtual IKWTheme *currentTheme() = 0;           // never null after start-up
};

#endif

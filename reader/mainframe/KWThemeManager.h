// The theme that lies beside the program, else the one built in.
#ifndef READER_MAINFRAME_KWTHEMEMANAGER_H
#define READER_MAINFRAME_KWTHEMEMANAGER_H

#include <QHash>

#include "base/IKWThemeManager.h"

class KWTheme : public IKWTheme {
    Q_OBJECT
public:
    using IKWTheme::IKWTheme;

    bool load(const QString &folder); // reads its theme.xml

    QString resourceFile(const QString &name) override;
    QString fontFamily() override;
    int intValue(const QString &key, int fallback = 0) override;

private:
    QString m_folder = QStringLiteral(":/resources/theme/default"); // until another one is loaded
    QHash<QString, QString> m_values; // "Element.Attribute"
};

class KWThemeManager : public IKWThemeManager {
    Q_OBJECT
public:
    KWThemeManager(const QString &resourcePath, QObject *parent);

    int loadTheme(const QString &name) override;
    IKWTheme *currentTheme() override { return m_theme; }

private:
    QString m_resourcePath;
    KWTheme *m_theme;
};

#endif

/*
 * Finds a theme folder and reads its theme.xml into a flat table of texts, from which font and
 * numbers are answered. A folder under the resource path goes before the one in the Qt resources.
 * The manager keeps a single KWTheme and loads into it again, so the pointer from currentTheme()
 * stays the same across themes.
 */
#include "reader/mainframe/KWThemeManager.h"

#include <QDomDocument>
#include <QFile>

#include "base/KWPaths.h"

bool KWTheme::load(const QString &folder)
{
    QFile file(folder + QStringLiteral("/theme.xml"));
    QDomDocument document;
    // Reading and parsing come before any member changes, so a failed load leaves the earlier
    // theme in place.
    if (!file.open(QIODevice::ReadOnly) || !document.setContent(file.readAll()))
        return false;
    m_folder = folder;
    m_values.clear();
    const QDomElement root = document.documentElement();
    for (QDomElement element = root.firstChildElement(); !element.isNull();
         element = element.nextSiblingElement()) {
        const QDomNamedNodeMap attributes = element.attributes();
        for (int i = 0; i < attributes.count(); ++i) {
            const QDomAttr attribute = attributes.item(i).toAttr();
            // A child <Font family="X"/> of the root is stored as "Font.family" with "X". Deeper
            // elements are not read, and a repeated key keeps its last value.
            m_values.insert(element.tagName() + QLatin1Char('.') + attribute.name(), attribute.value());
        }
    }
    return true;
}

QString KWTheme::resourceFile(const QString &name) { return pathBelow(m_folder, name); }

QString KWTheme::fontFamily()
{
    return m_values.value(QStringLiteral("Font.family"), QStringLiteral("微软雅黑"));
}

int KWTheme::intValue(const QString &key, int fallback)
{
    bool number = false;
    // A missing key and a text such as "12px" both fail to convert and give the fallback.
    const int value = m_values.value(key).toInt(&number);
    return number ? value : fallback;
}

KWThemeManager::KWThemeManager(const QString &resourcePath, QObject *parent)
    : IKWThemeManager(parent)
    , m_resourcePath(resourcePath)
    , m_theme(new KWTheme(this))
{
}

int KWThemeManager::loadTheme(const QString &name)
{
    if (name.isEmpty() || name.contains(QLatin1Char('/')))
        return 1;
    const QString folder = QStringLiteral("/theme/") + name;
    const QString beside = m_resourcePath + folder;
    // The existence of theme.xml alone decides. If that file then fails to load, the result is 1
    // and the built-in theme is not tried.
    const bool replaced = QFile::exists(beside + QStringLiteral("/theme.xml"));
    return m_theme->load(replaced ? beside : QStringLiteral(":/resources") + folder) ? 0 : 1;
}

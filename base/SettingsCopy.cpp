#include "base/SettingsCopy.h"

#include <QDomDocument>
#include <QTextStream>

#include "base/KWXmlConfig.h"

static QString written(const QDomElement &element)
{
    QString text;
    QTextStream stream(&text);
    element.save(stream, -1);
    return text;
}

static bool isUnset(const QDomElement &value)
{
    return value.text().isEmpty() && value.attributes().isEmpty() && value.firstChildElement().isNull();
}

static void followSection(QDomElement copy, const QDomElement &before, const QDomElement &now)
{
    for (QDomElement value = now.firstChildElement(); !value.isNull(); value = value.nextSiblingElement()) {
        const QString name = value.tagName();
        const QDomElement own = copy.firstChildElement(name), old = before.firstChildElement(name);
        const QDomNode next = copy.ownerDocument().importNode(value, true);
        const bool isVersion = name == QLatin1String("Version"); // tells what is installed: nobody's choice
        if (own.isNull())
            copy.appendChild(next);
        else if (isVersion || (old.isNull() ? isUnset(own) : written(own) == written(old)))
            copy.replaceChild(next, own);
    }
}

QByteArray followedSettings(const QByteArray &copy, const QByteArray &before, const QByteArray &now)
{
    if (copy.isEmpty() || copy == before)
        return now;
    QDomDocument own, old, next;
    readSettings(before, &old);
    if (!readSettings(copy, &own) || !readSettings(now, &next)
        || own.documentElement().tagName() != next.documentElement().tagName())
        return copy;
    QDomElement root = own.documentElement();
    for (QDomElement section = next.documentElement().firstChildElement(); !section.isNull();
         section = section.nextSiblingElement()) {
        const QDomElement mine = root.firstChildElement(section.tagName());
        if (mine.isNull())
            root.appendChild(own.importNode(section, true));
        else
            followSection(mine, old.documentElement().firstChildElement(section.tagName()), section);
    }
    return settingsFile(own);
}

/*
 * Keeps the drawing style and the named templates in one configuration file of the user. The style
 * is a set of single values that keptStyle() reads and keepStyle() writes. A template is two
 * entries under the same name, its shapes in "Templates" and its picture in "Thumbs", both in
 * Base64. Functions that write or remove a template must treat both alike, as keptTemplates()
 * lists the names of the first and looks up the second.
 */
#include "programs/yHandwriting/DrawingSettings.h"

#include <QDomDocument>
#include <QFile>

#include "base/KWPaths.h"
#include "base/KWXmlConfig.h"
#include "base/PictureFile.h"
#include "document/KWPng.h"

static const char global[] = "Global";

static QString fileName() { return userCfgFile(QStringLiteral("yHandWriteCfg.dll")); }

DrawingStyle keptStyle()
{
    KWXmlConfig file(fileName());
    const auto text = [&](const char *key) { return QString::fromStdString(file.value(global, key)); };
    const auto isSet = [&](const char *key) { return text(key).toInt() != 0; };
    // Text that is no number gives 0, and a font of unknown size, kept as -1, gives a negative
    // one; both fall back to 10 points below.
    const int size = text("fontSize").toInt();
    DrawingStyle style;
    // Hexadecimal, as keepStyle() writes it: "ff3b86f5" gives red 3b, green 86 and blue f5, and
    // the leading ff is not used.
    style.color = QColor(text("color").toUInt(nullptr, 16)); // always opaque
    style.penWidth = text("penWidth").toInt();
    style.font = QFont(text("fontFamily"), size > 0 ? size : 10);
    style.font.setBold(isSet("fontBold"));
    style.font.setItalic(isSet("fontItalic"));
    style.font.setUnderline(isSet("fontUnderline"));
    style.font.setStrikeOut(isSet("fontStrikeOut"));
    return style;
}

void keepStyle(const DrawingStyle &style)
{
    KWXmlConfig file(fileName());
    const auto keep = [&](const char *key, const QString &text) {
        // Values that are already in the file are not written again.
        if (file.value(global, key) != text.toStdString())
            file.setValue(global, key, text.toStdString());
    };
    keep("color", QString::number(style.color.rgba(), 16));
    keep("penWidth", QString::number(style.penWidth));
    keep("fontFamily", style.font.family());
    keep("fontSize", QString::number(style.font.pointSize()));
    // Becomes "1" or "0", which isSet() in keptStyle() reads back.
    keep("fontBold", QString::number(style.font.bold()));
    keep("fontItalic", QString::number(style.font.italic()));
    keep("fontUnderline", QString::number(style.font.underline()));
    keep("fontStrikeOut", QString::number(style.font.strikeOut()));
}

// Gives the value of the section's entry whose "name" attribute is the given name, still in
// Base64. Each call opens the configuration anew.
static QString stored(const char *section, const char *key, const QString &name)
{
    return QString::fromStdString(
        KWXmlConfig(fileName()).valueByAttribute(section, key, "name", name.toStdString()));
}

QVector<DrawingTemplate> keptTemplates()
{
    QVector<DrawingTemplate> all;
    QFile file(fileName());
    QDomDocument document;
    // A file that cannot be opened or parsed counts as having no templates.
    if (!file.open(QIODevice::ReadOnly) || !document.setContent(&file))
        return all;
    // Without this section the element is null and the loop does not run.
    const QDomElement section = document.documentElement().firstChildElement(QStringLiteral("Templates"));
    for (QDomElement each = section.firstChildElement(); !each.isNull(); each = each.nextSiblingElement()) {
        const QString name = each.attribute(QStringLiteral("name"));
        all.append({ name, pictureOf(QByteArray::fromBase64(stored("Thumbs", "Thumb", name).toLatin1())) });
    }
    return all;
}

QString templateShapes(const QString &name)
{
    // Undoes the encoding of keepTemplate(): Base64 first, then UTF-8.
    return QString::fromUtf8(QByteArray::fromBase64(stored("Templates", "Template", name).toLatin1()));
}

bool keepTemplate(const DrawingTemplate &drawing, const QString &shapes)
{
    const std::string name = drawing.name.toStdString();
    KWXmlConfig file(fileName());
    // The picture is written only after the shapes were stored, so true means that both succeeded.
    return file.setValueByAttribute(
               "Templates", "Template", "name", name, shapes.toUtf8().toBase64().toStdString())
        == KWXmlConfig::NoError
        && file.setValueByAttribute(
               "Thumbs", "Thumb", "name", name, kwPng(drawing.thumbnail).toBase64().toStdString())
        == KWXmlConfig::NoError;
}

void removeTemplate(const QString &name)
{
    KWXmlConfig file(fileName());
    file.removeByAttribute("Templates", "Template", "name", name.toStdString());
    file.removeByAttribute("Thumbs", "Thumb", "name", name.toStdString());
}

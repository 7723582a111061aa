#include "base/KWXmlConfig.h"

#include <cstring>

#include <QFile>
#include <QFileInfo>

#include "base/KWFile.h"
#include "base/KWPaths.h"
#include "base/KWText.h"

static QString text(const std::string &utf8) { return QString::fromStdString(utf8); }

static QDomElement childByAttribute(
    const QDomElement &section, const QString &attribute, const QString &value)
{
    QDomElement child = section.firstChildElement();
    while (!child.isNull() && !(child.hasAttribute(attribute) && child.attribute(attribute) == value))
        child = child.nextSiblingElement();
    return child;
}

static void setText(QDomElement element, const std::string &value)
{
    while (element.hasChildNodes())
        element.removeChild(element.firstChild());
    element.appendChild(element.ownerDocument().createTextNode(text(value)));
}

bool readSettings(const QByteArray &file, QDomDocument *document)
{
    return document->setContent(textFromUtf8OrGbk(file)) || document->setContent(file);
}

QByteArray settingsFile(QDomDocument document)
{
    if (document.firstChild().nodeType() == QDomNode::ProcessingInstructionNode)
        document.removeChild(document.firstChild());
    document.insertBefore(document.createProcessingInstruction(QStringLiteral("xml"),
                              QStringLiteral("version=\"1.0\" encoding=\"UTF-8\" standalone=\"yes\"")),
        document.firstChild());
    return document.toByteArray(4);
}

KWXmlConfig::KWXmlConfig(const QString &path, const QString &root)
    : m_path(path)
    , m_root(root)
{
}

int KWXmlConfig::fail(int error)
{
    m_error = error;
    return error;
}

bool KWXmlConfig::read(QDomDocument *document)
{
    QFile file(m_path);
    if (!file.open(QIODevice::ReadOnly))
        return fail(CannotOpen), false;
    if (!readSettings(file.readAll(), document))
        return fail(NoXml), false;
    m_error = NoError;
    return true;
}

QDomElement KWXmlConfig::section(const std::string &name)
{
    QDomDocument document;
    if (!read(&document))
        return {};
    const QDomElement found = document.documentElement().firstChildElement(text(name));
    if (found.isNull())
        fail(Missing);
    return found;
}

std::string KWXmlConfig::value(const std::string &section, const std::string &key)
{
    const QDomElement parent = this->section(section);
    const QDomElement element = parent.firstChildElement(text(key));
    if (!parent.isNull() && element.isNull())
        fail(Missing);
    return element.text().toStdString();
}

std::string KWXmlConfig::attributeValue(
    const std::string &section, const std::string &key, const std::string &attribute)
{
    const QDomElement parent = this->section(section);
    const QDomElement element = parent.firstChildElement(text(key));
    if (!parent.isNull() && !element.hasAttribute(text(attribute)))
        fail(Missing);
    return element.attribute(text(attribute)).toStdString();
}

std::string KWXmlConfig::valueByAttribute(const std::string &section, const std::string & /*key*/,
    const std::string &attribute, const std::string &attributeValue)
{
    const QDomElement parent = this->section(section);
    const QDomElement element = childByAttribute(parent, text(attribute), text(attributeValue));
    if (!parent.isNull() && element.isNull())
        fail(Missing);
    return element.text().toStdString();
}

int KWXmlConfig::change(const std::string &section, const std::function<bool(QDomElement)> &edit)
{
    const KWFolderLock lock(QFileInfo(m_path).path()); // a change by another program stays
    QDomDocument document;
    if (!read(&document)) {
        if (m_error == CannotOpen && QFileInfo::exists(m_path))
            return m_error; // it is there, but not ours to read: leave it alone
        if (m_error == NoXml && QFileInfo(m_path).size() > 0 && !setAside(m_path))
            return fail(CannotWrite);
        document = QDomDocument();
        document.appendChild(document.createElement(m_root));
    }
    QDomElement parent = document.documentElement().firstChildElement(text(section));
    if (parent.isNull())
        parent = document.documentElement().appendChild(document.createElement(text(section))).toElement();
    if (!edit(parent))
        return fail(Missing);

    const QByteArray bytes = settingsFile(document);
    // A name or character that XML does not know would make the whole file unreadable.
    if (!QDomDocument().setContent(bytes))
        return fail(CannotWrite);
    return fail(replaceFile(m_path, bytes) ? NoError : CannotWrite);
}

int KWXmlConfig::setValue(const std::string &section, const std::string &key, const std::string &value)
{
    return change(section, [&](QDomElement parent) {
        QDomElement element = parent.firstChildElement(text(key));
        if (element.isNull())
            element = parent.appendChild(parent.ownerDocument().createElement(text(key))).toElement();
        setText(element, value);
        return true;
    });
}

int KWXmlConfig::setValueByAttribute(const std::string &section, const std::string &key,
    const std::string &attribute, const std::string &attributeValue, const std::string &value)
{
    return change(section, [&](QDomElement parent) {
        QDomElement element = childByAttribute(parent, text(attribute), text(attributeValue));
        if (element.isNull()) {
            element = parent.appendChild(parent.ownerDocument().createElement(text(key))).toElement();
            element.setAttribute(text(attribute), text(attributeValue));
        }
        setText(element, value);
        return true;
    });
}

int KWXmlConfig::removeByAttribute(const std::string &section, const std::string & /*key*/,
    const std::string &attribute, const std::string &attributeValue)
{
    if (this->section(section).isNull())
        return m_error;
    return change(section, [&](QDomElement parent) {
        const QDomElement element = childByAttribute(parent, text(attribute), text(attributeValue));
        return !element.isNull() && !parent.removeChild(element).isNull();
    });
}

static const QString platformFile = QStringLiteral("yMarkMainCfg.dll");

KWXmlConfig platformSettings() { return KWXmlConfig(userCfgFile(platformFile)); }

KWXmlConfig installedSettings()
{
    return KWXmlConfig(getInstallPath() + QStringLiteral("/cfgs/") + platformFile);
}

KWPlatformSource platformSource(const char *key)
{
    bool isNumber = false;
    const int source = text(platformSettings().value("Global", key)).trimmed().toInt(&isNumber);
    if (isNumber && source >= FromAnywhere && source <= FromServer)
        return KWPlatformSource(source);
    return strcmp(key, "SourceSeal") == 0 ? FromServer : FromKeys;
}

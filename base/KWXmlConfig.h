// One XML settings file: a root, sections below it, keys below these, the value as text.
#ifndef BASE_KWXMLCONFIG_H
#define BASE_KWXMLCONFIG_H

#include <functional>
#include <string>

#include <QDomDocument>
#include <QString>

#include "base/KWExport.h"

// Every operation reads the file again. Texts are UTF-8; a failed read answers "", a write its error code.
class KW_EXPORT KWXmlConfig {
public:
    enum Error { NoError = 0, CannotOpen = 48, NoXml = 49, Missing = 50, CannotWrite = 51 };

    explicit KWXmlConfig(const QString &path, const QString &root = QStringLiteral("yMark"));

    std::string value(const std::string &section, const std::string &key);
    std::string attributeValue(
        const std::string &section, const std::string &key, const std::string &attribute);
    // Makes file, section and key as needed. A file that is no XML is set aside as <name>.broken.
    int setValue(const std::string &section, const std::string &key, const std::string &value);

    // Children of a section that are told apart by an attribute; the element's name does not matter.
    std::string valueByAttribute(const std::string &section, const std::string &key,
        const std::string &attribute, const std::string &attributeValue);
    int setValueByAttribute(const std::string &section, const std::string &key, const std::string &attribute,
        const std::string &attributeValue, const std::string &value);
    int removeByAttribute(const std::string &section, const std::string &key, const std::string &attribute,
        const std::string &attributeValue);

    int errorCode() const { return m_error; } // of the last operation

private:
    bool read(QDomDocument *document);
    QDomElement section(const std::string &name); // null, with the error code, when it cannot be read
    int change(const std::string &section, const std::function<bool(QDomElement)> &edit);
    int fail(int error);

    QString m_path, m_root;
    int m_error = NoError;
};

// Whatever encoding such a file says that it has: editors save it in another one.
KW_EXPORT bool readSettings(const QByteArray &file, QDomDocument *document);
KW_EXPORT QByteArray settingsFile(QDomDocument document);

// What all programs of the seal platform share: this user's settings, and those of the installation.
KW_EXPORT KWXmlConfig platformSettings();
KW_EXPORT KWXmlConfig installedSettings();

// Where this user wants seals ("SourceSeal") taken from, or certificates ("SourceCert") first.
enum KWPlatformSource { FromAnywhere, FromKeys, FromServer };
KW_EXPORT KWPlatformSource platformSource(const char *key);

#endif

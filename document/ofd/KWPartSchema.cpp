/*
 * Reads a part of a package with libxml2 and reports its faults through a callback. checkPart
 * steps the reader through the text, which for a known part is validated against the schema on the
 * way. Errors reach onError with a Report, which leads to the caller's callback and remembers that
 * there was a fault.
 */
#include "document/ofd/KWPartSchema.h"

#include <QFile>

#include <memory>

#include <libxml/xmlreader.h>
#include <libxml/xmlschemas.h>

namespace {

struct Report {
    xmlTextReaderPtr reader;
    const std::function<void(const KWPartFault &)> &tell;
    int lastLine;
    bool failed = false;
};

void onError(void *user, xmlErrorPtr error)
{
    auto *report = static_cast<Report *>(user);
    report->failed = true;
    KWPartFault fault;
    // The name of the node that the reader is at; null, and so empty, before the first.
    fault.element = QString::fromUtf8(reinterpret_cast<const char *>(xmlTextReaderConstName(report->reader)));
    fault.text = QString::fromUtf8(error->message)
                     .trimmed()
                     .remove(QStringLiteral("{http://www.ofdspec.org/2016}"));
    fault.line = error->line > 0 ? error->line : report->lastLine; // the end came too early
    report->tell(fault);
}

xmlSchemaPtr schema() // read once; it stays the same for all threads
{
    // A static is initialised once even when threads meet here. If the schema cannot be parsed it
    // stays null, and checkPart answers false for known parts.
    static const std::unique_ptr<xmlSchema, void (*)(xmlSchemaPtr)> read(
        [] {
            QFile file(QStringLiteral(":/document/ofd.xsd"));
            file.open(QIODevice::ReadOnly);
            const QByteArray text = file.readAll();
            xmlSchemaParserCtxtPtr parser = xmlSchemaNewMemParserCtxt(text.constData(), text.size());
            xmlSchemaPtr parsed = xmlSchemaParse(parser);
            xmlSchemaFreeParserCtxt(parser);
            return parsed;
        }(),
        xmlSchemaFree);
    return read.get();
}

} // namespace

bool checkPart(const QByteArray &xml, bool known, const std::function<void(const KWPartFault &)> &report)
{
    const std::unique_ptr<xmlTextReader, void (*)(xmlTextReaderPtr)> reader(
        xmlReaderForMemory(xml.constData(), xml.size(), nullptr, nullptr, XML_PARSE_NONET),
        xmlFreeTextReader);
    if (!reader)
        return false;
    Report errors{ reader.get(), report, xml.count('\n') + 1 };
    xmlTextReaderSetStructuredErrorHandler(reader.get(), onError, &errors);
    // libxml2 takes a schema only before the first read. A failure here is answered without a
    // report.
    if (known && (!schema() || xmlTextReaderSetSchema(reader.get(), schema()) != 0))
        return false;
    int state = 1;
    // 1 means that a node was read, 0 the end and -1 an error.
    while (state == 1)
        state = xmlTextReaderRead(reader.get());
    if (state < 0 && !errors.failed) // the library says nothing of a part that is cut off
        report({ QString(), QStringLiteral("XML 不完整"), errors.lastLine });
    // Schema faults do not stop the reader, which can still reach the end with 0, so failed counts
    // too.
    return state == 0 && !errors.failed;
}

#include "ui/panel/DocFontsPage.h"

#include <QHBoxLayout>
#include <QXmlStreamWriter>

#include "ui/widgets/KWListView.h"
#include "ui/widgets/KWTools.h"

DocFontsPage::DocFontsPage(IKWFixedChildFrame *frame)
    : DocPropPage(frame)
    , m_list(new KWListView)
{
    m_list->setIconBgcVisible(false);
    m_list->setInfoVisible(false);
    m_list->setLineVisible(false);
    auto *content = new QWidget;
    auto *column = new QHBoxLayout(content);
    column->setContentsMargins(dpiScaled(25), 0, 0, 0);
    column->addWidget(m_list);
    setWidget(content);
}

static QString stateOf(const stFontInfo &font)
{
    if (!font.missing)
        return QStringLiteral("已加载");
    return font.name.isEmpty() ? QStringLiteral("未找到")
                               : QStringLiteral("未找到（已用 %1 替代）").arg(font.name);
}

void DocFontsPage::load()
{
    QString text;
    QXmlStreamWriter xml(&text);
    xml.writeStartElement(QStringLiteral("root"));
    xml.writeStartElement(QStringLiteral("layout"));
    const auto begin = [&xml](const QString &label) {
        xml.writeStartElement(QStringLiteral("Node"));
        xml.writeAttribute(QStringLiteral("label"), label);
    };
    for (const stFontInfo &font : document()->getFontInfo()) {
        begin(font.family.isEmpty() ? font.name : font.family); // as the document calls it
        xml.writeAttribute(QStringLiteral("collapse"), QStringLiteral("0"));
        for (const QString &detail : { QStringLiteral("编码：") + font.encoding,
                 QStringLiteral("类型：") + font.type, QStringLiteral("状态：") + stateOf(font) }) {
            begin(detail);
            xml.writeEndElement();
        }
        xml.writeEndElement();
    }
    xml.writeEndDocument();
    m_list->readDataString(text);
}

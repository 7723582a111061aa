#include "seal/format/yAsn.h"

#include <QTextCodec>

#include "seal/format/ASN_BLOCK.h"

yAsnBlock::yAsnBlock() = default;
yAsnBlock::~yAsnBlock() = default;

void yAsnBlock::view(ASN_BLOCK *node)
{
    m_node = node;
    m_children.clear();
    for (const auto &child : node->children) {
        m_children.emplace_back(new yAsnBlock);
        m_children.back()->view(child.get());
    }
}

int yAsnBlock::type() const { return m_node ? m_node->tag : 0; }

int yAsnBlock::getChildCount() const { return int(m_children.size()); }

yAsnBlock *yAsnBlock::getChild(int index, int tag) const
{
    if (index < 0 || index >= getChildCount())
        return nullptr;
    yAsnBlock *child = m_children[size_t(index)].get();
    return tag == 0 || child->type() == tag ? child : nullptr;
}

int yAsnBlock::toInt() const
{
    if (type() != AsnInteger || m_node->value.size() > 4)
        return 0;
    unsigned value = 0; // some makers write 200 as the one octet C8
    for (const unsigned char octet : m_node->value)
        value = value << 8 | octet;
    return int(value);
}

QByteArray yAsnBlock::toByteArray() const
{
    if (!m_node)
        return {};
    const QByteArray bytes(reinterpret_cast<const char *>(m_node->value.data()), int(m_node->value.size()));
    return type() == AsnBitString ? bytes.mid(1) : bytes;
}

QByteArray yAsnBlock::toOctets() const
{
    return type() == AsnBitString && !m_node->value.empty() && m_node->value[0] == 0 ? toByteArray()
                                                                                     : QByteArray();
}

std::string yAsnBlock::toString() const
{
    const QByteArray bytes = toByteArray();
    if (type() == AsnBmpString) {
        QTextCodec::ConverterState state(QTextCodec::IgnoreHeader);
        return QTextCodec::codecForName("UTF-16BE")
            ->toUnicode(bytes.constData(), bytes.size(), &state)
            .toStdString();
    }
    if (type() == AsnOid) {
        char text[256];
        unsigned length = sizeof text;
        return ASNOidToText(m_node->value.data(), unsigned(m_node->value.size()), text, &length)
            ? std::string(text, length)
            : std::string();
    }
    return bytes.toStdString();
}

QDateTime asnTime(const std::string &text, int pivot)
{
    const QString digits = QString::fromLatin1(text.c_str());
    const bool shortYear = digits.size() < 14;
    int fields[6] = {};
    for (int i = 0, place = 0; i < 6; ++i) {
        const int width = i == 0 && !shortYear ? 4 : 2;
        fields[i] = digits.midRef(place, width).toInt();
        place += width;
    }
    if (shortYear)
        fields[0] += fields[0] < pivot ? 2000 : 1900;
    const QDateTime utc(
        QDate(fields[0], fields[1], fields[2]), QTime(fields[3], fields[4], fields[5]), Qt::UTC);
    return utc.isValid() ? utc.toLocalTime() : QDateTime();
}

QDateTime yAsnBlock::toDateTime() const
{
    const int pivot = 60; // of the seals, unlike the certificates' 50
    const std::string text = toString();
    const bool closed = !text.empty() && text.back() == 'Z';
    const bool bits = type() == AsnBitString;
    if (type() == AsnUtcTime || type() == AsnGeneralizedTime || text.size() == 14
        || (bits && closed && (text.size() == 13 || text.size() == 15)))
        return asnTime(text, pivot);
    return {};
}

QByteArray yAsnBlock::build() const
{
    QByteArray der(int(ASNGetSize(m_node)), '\0');
    ASNBuildData(m_node, reinterpret_cast<unsigned char *>(der.data()), unsigned(der.size()));
    return der;
}

yAsn::yAsn() = default;

yAsn::~yAsn() { ASNFree(m_node); }

bool yAsn::open(const QByteArray &der)
{
    ASN_BLOCK *root = ASNParseData(
        nullptr, reinterpret_cast<const unsigned char *>(der.constData()), unsigned(der.size()));
    if (!root)
        return false;
    ASNUpdate(root);
    ASNFree(m_node);
    view(root);
    return true;
}

bool yAsn::isWhole(const QByteArray &der) const { return unsigned(der.size()) == ASNGetSize(m_node); }

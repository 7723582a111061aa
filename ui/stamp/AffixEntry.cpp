#include "ui/stamp/AffixEntry.h"

#include <QDateTime>
#include <QFontMetrics>
#include <QPainter>
#include <QRegularExpression>

static const QStringList dateFormats = { "MM月dd日", "yyyy年MM月dd日", "MM/dd", "yyyy/MM/dd", "MM.dd",
    "yyyy.MM.dd", "MM-dd", "yyyy-MM-dd" };
static const QStringList timeFormats = { "hh:mm:ss", "hh:mm", "hh:mm:ss.ap", "hh:mm.ap" };

// ---- samples ----

QStringList dateTimeSamples(bool forTime)
{
    const QDateTime now = QDateTime::currentDateTime();
    QStringList samples(QStringLiteral("无"));
    for (const QString &format : forTime ? timeFormats : dateFormats)
        samples += now.toString(format);
    return samples;
}

// Samples are told apart by where their digits stand: parsing would fail on the 29th of February, and on the
// words for morning and afternoon of another language.
static QString formatOf(const QString &sample, const QStringList &formats)
{
    const auto shape = [](QString text) {
        static const QRegularExpression word(QStringLiteral("(:..)\\.\\D+$")), digit("[0-9yMdhms]");
        return text.replace(word, QStringLiteral("\\1.")).replace(digit, QStringLiteral("0"));
    };
    for (const QString &format : formats) {
        if (shape(format) == shape(sample))
            return format;
    }
    return QString();
}

QString dateFormatOfSample(const QString &sample) { return formatOf(sample, dateFormats); }
QString timeFormatOfSample(const QString &sample) { return formatOf(sample, timeFormats); }

// ---- the record ----

AffixEntry affixOf(const StampRecord &record)
{
    const auto number = [&](const char *name) { return record.value(name).toInt(); };
    AffixEntry entry;
    entry.name = record["name"];
    entry.department = record["department"];
    entry.fontfamily = record["fontfamily"];
    entry.fontsize = number("fontsize");
    entry.fontcolor = QColor(record["fontcolor"]);
    entry.fontbold = number("fontbold");
    entry.fontitalic = number("fontitalic");
    entry.postype = number("postype");
    entry.linespace = number("linespace");
    entry.fieldspace = number("fieldspace");
    entry.date = record["date"];
    entry.time = record["time"];
    entry.boneline = number("boneline");
    entry.affixtype = number("affixtype");
    entry.imagename = record["imagename"];
    return entry;
}

StampRecord recordOf(const AffixEntry &entry)
{
    const auto text = [](int number) { return QString::number(number); };
    return { { "name", entry.name }, { "department", entry.department }, { "fontfamily", entry.fontfamily },
        { "fontsize", text(entry.fontsize) }, { "fontcolor", entry.fontcolor.name() },
        { "fontbold", text(entry.fontbold) }, { "fontitalic", text(entry.fontitalic) },
        { "postype", text(entry.postype) }, { "linespace", text(entry.linespace) },
        { "fieldspace", text(entry.fieldspace) }, { "date", entry.date }, { "time", entry.time },
        { "boneline", text(entry.boneline) }, { "affixtype", text(entry.affixtype) },
        { "imagename", entry.imagename } };
}

// ---- the picture ----

QPixmap newStampPicture(QSize size)
{
    const int sharpest = 4, largest = 4000;
    const int density = qBound(1, largest / qMax(1, qMax(size.width(), size.height())), sharpest);
    QPixmap picture(size * density);
    picture.setDevicePixelRatio(density);
    picture.fill(Qt::transparent);
    return picture;
}

namespace {

class Composer {
public:
    explicit Composer(const AffixEntry &entry);
    QPixmap text() const;
    QPixmap picture() const;

private:
    int widthOf(const QString &text) const { return QFontMetrics(m_font).horizontalAdvance(text); }
    void begin(QPainter *painter) const;

    const AffixEntry &m_entry;
    QFont m_font;
    int m_height;
    QString m_moment; // date and time
};

Composer::Composer(const AffixEntry &entry)
    : m_entry(entry)
    , m_font(entry.fontfamily)
{
    m_font.setPixelSize(qMax(1, entry.fontsize));
    m_font.setWeight(entry.fontbold ? QFont::Bold : QFont::Normal);
    m_font.setItalic(entry.fontitalic);
    m_height = QFontMetrics(m_font).height();
    const QDateTime now = QDateTime::currentDateTime();
    const auto written = [&](const QString &format) {
        return format.isEmpty() ? QString() : now.toString(format);
    };
    m_moment = written(dateFormatOfSample(entry.date)) + QLatin1Char(' ')
        + written(timeFormatOfSample(entry.time));
}

void Composer::begin(QPainter *painter) const
{
    painter->setRenderHints(QPainter::TextAntialiasing | QPainter::SmoothPixmapTransform);
    painter->setFont(m_font);
    painter->setPen(m_entry.fontcolor.isValid() ? m_entry.fontcolor : QColor(Qt::black));
}

QPixmap Composer::text() const
{
    const double gap = (m_entry.boneline ? m_entry.linespace : m_entry.fieldspace) * 96 / 72.0;
    const int name = widthOf(m_entry.name), department = widthOf(m_entry.department);
    const QSizeF size = m_entry.boneline
        ? QSizeF(qMax(qMax(name, department), widthOf(m_moment)) + 10, 3 * m_height + 2 * gap + 10)
        : QSizeF(name + department + widthOf(m_moment) + 2 * gap + 10, m_height + 10);
    QPixmap stamp = newStampPicture(QSize(int(size.width()), int(size.height())));
    QPainter painter(&stamp);
    begin(&painter);
    const QPointF step = m_entry.boneline ? QPointF(0, m_height + gap) : QPointF();
    const QPointF first(0, m_height);
    painter.drawText(first, m_entry.name);
    painter.drawText(m_entry.boneline ? first + step : first + QPointF(name + gap, 0), m_entry.department);
    painter.drawText(
        m_entry.boneline ? first + 2 * step : first + QPointF(name + department + 2 * gap, 0), m_moment);
    return stamp;
}

QPixmap Composer::picture() const
{
    const QString line = m_entry.name + m_entry.department + m_moment;
    const QSize image = m_entry.picture.size();
    const int text = widthOf(line);
    QPixmap stamp = newStampPicture(QSize(qMax(image.width(), text + 2), image.height() + m_height + 6));
    const QSize size = stamp.size() / stamp.devicePixelRatio();
    QPainter painter(&stamp);
    begin(&painter);
    const auto start = [&](int width) {
        return m_entry.postype == 1 ? (size.width() - width) / 2
            : m_entry.postype == 2  ? size.width() - width
                                    : 0;
    };
    if (!m_entry.picture.isNull())
        painter.drawPixmap(start(image.width()), 0, m_entry.picture);
    painter.drawText(start(text), size.height() - 3, line);
    return stamp;
}

} // namespace

QPixmap composeAffixPicture(const AffixEntry &entry)
{
    const Composer composer(entry);
    return entry.affixtype == AffixText ? composer.text() : composer.picture();
}

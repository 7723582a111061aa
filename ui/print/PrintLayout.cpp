/*
 * Turns a page range into page numbers, and a layout into the parts of pages that stand on a
 * sheet. partsOf() is the way in: it finds which pages fall on the sheet, lets the method's own
 * function place each one, and then cuts the result down to the chosen areas if the page has some.
 * Clips are in pixels of the unturned page and places in points of the sheet, so each step that
 * handles a turned part has to swap the axes.
 */
#include "ui/print/PrintLayout.h"

#include <QStringList>

#include "document/PageRange.h"

QVector<int> pagesOfRange(const QString &range, int parity, int pageCount)
{
    QVector<int> pages;
    const auto add = [&](int page) {
        // Parity 2 stands for even pages because 2 % 2 is 0. Text that is no number becomes 0 and
        // is dropped by the lower bound.
        if (page >= 1 && page <= pageCount && (parity == 0 || page % 2 == parity % 2)
            && !pages.contains(page))
            pages.append(page);
    };
    for (const QString &part : plainPageRange(range).replace(QLatin1Char(';'), QLatin1Char(',')).split(',')) {
        const QStringList ends = part.split(QLatin1Char('-'));
        if (ends.size() == 1) {
            // With 10 pages, "8,20,3" gives page 8 alone. A span is cut to the document instead:
            // "8-20" gives 8, 9 and 10.
            if (part.toInt() > pageCount)
                break; // a range that was meant for another document
            add(part.toInt());
        } else if (ends.size() == 2) {
            for (int page = qMax(1, ends[0].toInt()); page <= qMin(ends[1].toInt(), pageCount); ++page)
                add(page);
        }
    }
    return pages;
}

static QSizeF fitted(const QSizeF &size, const QSizeF &room)
{
    return size.scaled(room, Qt::KeepAspectRatio);
}

static QRectF centredIn(const QRectF &room, const QSizeF &size)
{
    QRectF place(QPointF(), size);
    place.moveCenter(room.center());
    return place;
}

int PrintLayout::sheetCount() const
{
    const int filled = filledSheets();
    // Five filled sheets count as six, so that the last paper has a back too and fronts stay at
    // even numbers.
    return lastPaperFirst ? filled + filled % 2 : filled;
}

int PrintLayout::filledSheets() const
{
    if (method == PageOnSheets)
        return pages.size() * sheetsAcross * sheetsAcross;
    const int each = method == PagesOnSheet ? rows * columns : 1;
    // Rounds up: seven pages at four to a sheet make (7 + 3) / 4 = 2 sheets.
    return (pages.size() + each - 1) / each;
}

bool PrintLayout::isTurned(const QSizeF &page) const
{
    // A page of 842 x 595 is turned on a sheet of 595 x 842. A square page stays as it is.
    return method == PageOnSheet && turns && page.width() != page.height()
        && (page.width() > page.height()) != (sheet.width() > sheet.height());
}

bool PrintLayout::readsAcross(const PageSize &pageSize) const
{
    // Turning a page on a sheet that lies on its side cancels out, hence the comparison. The first
    // page speaks for the others.
    return (sheet.width() > sheet.height()) != (!pages.isEmpty() && isTurned(pageSize(pages.first())));
}

// In its true size a page lies on the sheet as on its own paper, which may have been printed before: there the
// printer's margins move nothing, they only cut. Of one that is larger than the paper the areas that are to be
// printed come to the middle, the first one where there is no room for all.
PrintedPart PrintLayout::onePage(int page, const QSizeF &size) const
{
    PrintedPart part;
    part.page = page;
    part.turned = isTurned(size);
    const QSizeF upright = part.turned ? size.transposed() : size; // as it lies on the sheet
    const double inch = pixelsPerInch ? pixelsPerInch(page) : 96;
    const double zoom = scale > 0
        ? scale * 72 / inch
        : qMin(printable.width() / upright.width(), printable.height() / upright.height());
    const QRectF room = scale == 1 ? QRectF(QPointF(), sheet) : printable;
    QRectF whole(room.topLeft(), upright * zoom);
    if (centred)
        whole.moveCenter(room.center());
    // The allowance of one point keeps a page that is larger through rounding alone from being
    // moved.
    if (areas.contains(page) && (whole.width() > sheet.width() + 1 || whole.height() > sheet.height() + 1)) {
        QRectF all, first;
        for (const QRectF &area : areas[page]) {
            const QRectF lying = part.turned
                ? QRectF(area.top(), size.width() - area.right(), area.height(), area.width())
                : area;
            const QRectF there(whole.topLeft() + lying.topLeft() * zoom, lying.size() * zoom);
            first = first.isNull() ? there : first;
            all |= there;
        }
        const bool fits = all.width() <= printable.width() && all.height() <= printable.height();
        whole.translate(printable.center() - (fits ? all : first).center());
    }
    if (!whole.intersects(printable)) // a label
        whole.moveTopLeft(printable.topLeft());
    // From here on the place is cut to what the printer reaches, and the clip is worked out
    // backwards from it, so that both show the same part at the same zoom.
    part.place = whole & printable;
    const QPointF corner = (part.place.topLeft() - whole.topLeft()) / zoom;
    const QSizeF shown = part.place.size() / zoom;
    part.clip = part.turned
        ? QRectF(size.width() - corner.y() - shown.height(), corner.x(), shown.height(), shown.width())
        : QRectF(corner, shown);
    return part;
}

PrintedPart PrintLayout::pieceOfPage(int page, const QSizeF &size, int piece) const
{
    const QSizeF each = size / sheetsAcross;
    // Pieces go row by row: with two across, piece 2 is the left one of the lower row.
    const int column = piece % sheetsAcross, row = piece / sheetsAcross;
    PrintedPart part;
    part.page = page;
    part.clip = QRectF(QPointF(column * each.width(), row * each.height()), each);
    part.place = centredIn(printable, fitted(each, printable.size()));
    return part;
}

PrintedPart PrintLayout::amongPages(int page, const QSizeF &size, int cell) const
{
    const double width = printable.width() / columns, height = printable.height() / rows;
    const QRectF room(
        printable.x() + cell % columns * width, printable.y() + cell / columns * height, width, height);
    // At most 40 percent of the shorter side on either side, so a wide margin still leaves a fifth
    // of the cell for the page.
    const double edge = qMin(margin, qMin(width, height) * 0.4);
    PrintedPart part;
    part.page = page;
    part.clip = QRectF(QPointF(), size);
    part.place = centredIn(room, fitted(size, room.size() - QSizeF(2 * edge, 2 * edge)));
    return part;
}

// The areas of the part instead of the whole.
static QVector<PrintedPart> onlyAreas(const PrintedPart &whole, const QList<QRectF> &areas)
{
    QVector<PrintedPart> parts;
    const QRectF &clip = whole.clip, &place = whole.place;
    // The areas keep the zoom and the position they have within the whole part, so the gaps
    // between them stay blank.
    const double zoom = place.width() / (whole.turned ? clip.height() : clip.width());
    for (const QRectF &area : areas) {
        PrintedPart part = whole;
        part.clip = area & clip;
        if (part.clip.isEmpty())
            continue;
        const QPointF corner = whole.turned
            ? QPointF(part.clip.top() - clip.top(), clip.right() - part.clip.right())
            : part.clip.topLeft() - clip.topLeft();
        const QSizeF size = whole.turned ? part.clip.size().transposed() : part.clip.size();
        part.place = QRectF(place.topLeft() + corner * zoom, size * zoom);
        parts.append(part);
    }
    return parts;
}

QVector<PrintedPart> PrintLayout::partsOf(int index, const PageSize &pageSize) const
{
    QVector<PrintedPart> parts;
    const auto add = [&](int position, const auto &place) {
        const int page = pages[position];
        const QSizeF size = pageSize(page);
        if (size.isEmpty())
            return;
        const PrintedPart part = place(page, size);
        if (areas.contains(page))
            parts += onlyAreas(part, areas[page]);
        else
            parts.append(part);
    };
    if (lastPaperFirst)
        index = sheetCount() - 2 - index / 2 * 2 + index % 2;
    if (index < 0 || index >= filledSheets())
        return parts;
    if (method == PageOnSheets) {
        const int pieces = sheetsAcross * sheetsAcross;
        add(index / pieces,
            [&](int page, const QSizeF &size) { return pieceOfPage(page, size, index % pieces); });
    } else if (method == PagesOnSheet) {
        const int first = index * rows * columns;
        // The last sheet may have fewer pages than cells; the rest stays empty.
        for (int cell = 0; cell < rows * columns && first + cell < pages.size(); ++cell)
            add(first + cell, [&](int page, const QSizeF &size) { return amongPages(page, size, cell); });
    } else {
        add(index, [&](int page, const QSizeF &size) { return onePage(page, size); });
    }
    return parts;
}

/*
 * Draws a board with rulers and turns mouse and keys into changes of the shapes in m_model. m_mode
 * says what a press begins, m_drag what the held button is doing, and m_ink and m_text point at
 * the shapes being worked on, which the model owns. endStep() lets go of them and has to run
 * before the mode changes or shapes are removed. A text is typed in a QTextEdit laid over its
 * hidden shape; a stroke is painted onto a kept picture until the button is released.
 */
#include "programs/yHandwriting/yHandWritingView.h"

#include <QMouseEvent>
#include <QTextEdit>

#include "programs/yHandwriting/CODHandWriting.h"
#include "programs/yHandwriting/CODSeal.h"
#include "programs/yHandwriting/CODText.h"
#include "ui/widgets/KWTools.h"

static int rulerWidth() { return dpiScaled(20); }

yHandWritingView::yHandWritingView(QWidget *parent)
    : QWidget(parent)
    , m_field(new QTextEdit(this))
{
    setFixedSize(dpiScaled(788), dpiScaled(464));
    // Brings moves without a pressed button, by which showCursor() follows what lies under the
    // mouse.
    setMouseTracking(true);
    followPen(this);
    setFocusPolicy(Qt::StrongFocus);
    m_field->hide();
    m_field->setAcceptRichText(false);
    m_field->setWordWrapMode(QTextOption::WrapAnywhere);
    m_field->setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    // Without a margin the typed text begins at the shape's corner, as editText() allows only for
    // the frame.
    m_field->document()->setDocumentMargin(0);
    m_field->viewport()->setAutoFillBackground(false);
    m_field->installEventFilter(this);
    // Typing goes into the shape at once, and the shape's height sets that of the field. While
    // editText() fills the field m_text is still null, so that text is not written back.
    connect(m_field, &QTextEdit::textChanged, this, [this] {
        if (!m_text)
            return;
        m_text->setText(m_field->toPlainText());
        m_field->resize(m_field->width(), qRound(m_text->GetRect().height()) + 2 * m_field->frameWidth());
    });
}

// Without the rulers and a border of one pixel: unscaled, 788 by 464 leaves 766 by 442, beginning
// at 21, 21.
QRect yHandWritingView::area() const { return rect().adjusted(rulerWidth() + 1, rulerWidth() + 1, -1, -1); }

// A key may come while the mouse is still down: what it dragged can be gone afterwards.
void yHandWritingView::endStep()
{
    endText();
    // No release has told where the stroke ends, so the last point seen serves. This has to come
    // before m_ink is cleared.
    if (m_drag == Writing)
        m_ink->EndCapture(m_last.toPoint());
    m_ink = nullptr;
    m_drag = NoDrag;
}

void yHandWritingView::SetDrawMode(DrawMode mode)
{
    endStep();
    // Only DM_SELECT keeps a selection; in another mode a change of colour or font would alter
    // shapes that are not marked on the screen.
    if (mode != DM_SELECT)
        m_model.ClearSelection();
    m_mode = mode;
    showCursor(mapFromGlobal(QCursor::pos()));
    update();
    emit OnDrawModeChange(mode);
}

void yHandWritingView::SetPenColor(const QColor &color)
{
    m_color = color;
    for (CODShape *shape : m_model.GetSelection())
        shape->SetColor(color);
    if (m_ink) // strokes are being added to it
        m_ink->SetColor(color);
    // colorField() reads the colour from the shape. The loop above has set it, since editText()
    // selects the text that it opens.
    if (m_text)
        colorField();
    update();
}

void yHandWritingView::SetTextFont(const QFont &font)
{
    m_font = font;
    for (CODShape *shape : m_model.GetSelection())
        shape->SetFont(font);
    if (m_text) {
        m_field->setFont(font);
        // The font was chosen in another field; typing goes on here.
        m_field->setFocus();
    }
    update();
}

void yHandWritingView::SetSeal(const QImage &picture, QSizeF millimetres)
{
    m_seal = picture;
    // From millimetres to screen pixels: 40 mm at 96 dpi are 40 * 96 / 25.4, about 151.
    m_sealSize = QSizeF(millimetres.width() * logicalDpiX(), millimetres.height() * logicalDpiY()) / 25.4;
}

void yHandWritingView::DeleteSelected()
{
    // The selected shapes may include the one that m_text or m_ink points at, so both are let go
    // before it is removed.
    endStep();
    m_model.RemoveSelected();
    update();
}

void yHandWritingView::ClearAll()
{
    endStep();
    m_model.RemoveAll();
    update();
}

// ---- painting ----

void yHandWritingView::drawRulers(QPainter *painter) const
{
    const int ruler = rulerWidth();
    painter->fillRect(0, 0, width(), ruler, QColor(238, 245, 255));
    painter->fillRect(0, 0, ruler, height(), QColor(238, 245, 255));
    painter->setPen(QColor(126, 136, 149));
    painter->setFont(themeFont(9));
    const auto lineLength = [ruler](int mm) {
        return mm % 10 == 0 ? ruler * 0.6 : mm % 5 == 0 ? ruler * 0.5 : ruler * 0.3;
    };
    // Zero lies at the ruler's inner edge. At 96 dpi a millimetre is about 3.78 pixels, so with a
    // ruler of 20 the mark for 1 cm stands near 57.8.
    const double perMM[] = { logicalDpiX() / 25.4, logicalDpiY() / 25.4 };
    for (int mm = 0; ruler + mm * perMM[0] < width(); ++mm) {
        const double x = ruler + mm * perMM[0];
        painter->drawLine(QPointF(x, ruler - lineLength(mm)), QPointF(x, ruler));
        if (mm % 10 == 0)
            painter->drawText(QPointF(x + 2, ruler * 0.5), QString::number(mm / 10));
    }
    for (int mm = 0; ruler + mm * perMM[1] < height(); ++mm) {
        const double y = ruler + mm * perMM[1];
        painter->drawLine(QPointF(ruler - lineLength(mm), y), QPointF(ruler, y));
        if (mm % 10 == 0)
            painter->drawText(QPointF(1, y + ruler * 0.5), QString::number(mm / 10));
    }
}

void yHandWritingView::paintEvent(QPaintEvent *)
{
    QPainter painter(this);
    if (m_drag != Writing)
        return paintAll(&painter);
    // The picture already holds the finished part of the stroke; only its tip is drawn anew with
    // each paint.
    painter.drawPixmap(0, 0, m_written);
    painter.setClipRect(area());
    m_ink->DrawTip(&painter);
}

void yHandWritingView::paintAll(QPainter *painter) const
{
    painter->fillRect(rect(), Qt::white);
    painter->setClipRect(area());
    m_model.Draw(painter);
    // The rulers lie outside the clip, and the selection marks may reach over the area's edge. A
    // text being typed is selected as well, but gets no marks, as the mode is not DM_SELECT.
    painter->setClipping(false);
    drawRulers(painter);
    if (m_mode == DM_SELECT) {
        for (const CODShape *shape : m_model.GetSelection())
            shape->DrawSelection(painter);
    }
    if (m_drag == Selecting) {
        painter->setPen(QPen(QColor(0x3B, 0x86, 0xF5), 1, Qt::DashLine));
        painter->drawRect(QRectF(m_pressed, m_last).normalized());
    }
}

void yHandWritingView::showCursor(QPointF point)
{
    // Indexed by CODShape::Handle, so the order has to follow that enum. NoHandle is looked up
    // too, when the mouse is over a shape but on no handle.
    static const Qt::CursorShape sizes[] = { Qt::SizeAllCursor, Qt::SizeFDiagCursor, Qt::SizeVerCursor,
        Qt::SizeBDiagCursor, Qt::SizeHorCursor, Qt::SizeFDiagCursor, Qt::SizeVerCursor, Qt::SizeBDiagCursor,
        Qt::SizeHorCursor, Qt::PointingHandCursor };
    const auto &selected = m_model.GetSelection();
    const CODShape *shape = selected.size() == 1 ? selected.first() : nullptr;
    const CODShape::Handle handle = shape ? shape->HitTest(point) : CODShape::NoHandle;
    if (m_mode == DM_HANDWRITE)
        setCursor(Qt::CrossCursor);
    else if (m_mode == DM_TEXT)
        setCursor(Qt::IBeamCursor);
    else if (m_mode == DM_SEAL)
        setCursor(QPixmap::fromImage(
            m_seal.scaled(m_sealSize.toSize(), Qt::IgnoreAspectRatio, Qt::SmoothTransformation)));
    else
        setCursor(handle != CODShape::NoHandle || m_model.ShapeAt(point) ? sizes[handle] : Qt::ArrowCursor);
}

// ---- the mouse ----

void yHandWritingView::pressToSelect(QPointF point)
{
    const auto &selected = m_model.GetSelection();
    // Handles count only with a single selected shape, and come before the shapes, as another
    // shape may lie under them.
    if (selected.size() == 1) {
        m_handle = selected.first()->HitTest(point);
        if (m_handle == CODShape::Delete)
            return DeleteSelected();
        if (m_handle != CODShape::NoHandle) {
            m_drag = Resizing;
            return;
        }
    }
    CODShape *hit = m_model.ShapeAt(point);
    m_drag = hit ? Moving : Selecting;
    // A press on a shape that is already selected keeps the whole selection, so that several can
    // be moved together.
    if (!hit)
        m_model.ClearSelection();
    else if (!selected.contains(hit))
        m_model.SelectShape(hit);
}

void yHandWritingView::mousePressEvent(QMouseEvent *event)
{
    const QPointF point = event->localPos();
    if (event->button() != Qt::LeftButton)
        return;
    setFocus();
    endText(); // the field may not have had the focus
    m_pressed = m_last = point;
    switch (m_mode) {
    case DM_SELECT:
        pressToSelect(point);
        break;
    case DM_HANDWRITE:
        // The ink stays after a release, so the strokes of one signature join in one shape until
        // endStep() lets go of it.
        if (!m_ink)
            m_ink = m_model.AddShape(std::make_unique<CODHandWriting>());
        m_ink->SetColor(m_color);
        startWriting(event->pos());
        break;
    case DM_TEXT: {
        CODShape *hit = m_model.ShapeAt(point);
        if (hit && hit->GetType() == DM_TEXT) {
            editText(static_cast<CODText *>(hit));
            break;
        }
        const QPointF corner(qMax(point.x(), double(area().left())), qMax(point.y(), double(area().top())));
        // The room up to the right edge, but from 60 to 300: unscaled, the edge is at 786, so a
        // corner at x = 600 gives 186, one at 100 gives 300 and one at 750 gives 60.
        const double width = qBound(60., area().right() - corner.x(), double(dpiScaled(300)));
        auto text = std::make_unique<CODText>(QRectF(corner, QSizeF(width, 1)));
        text->SetColor(m_color);
        text->SetFont(m_font);
        editText(m_model.AddShape(std::move(text)));
        break;
    }
    case DM_SEAL:
        placeSeal(point);
        break;
    }
    update();
}

// A long stroke takes long to fill: the window keeps a picture of what is there.
void yHandWritingView::startWriting(QPoint at)
{
    const double density = devicePixelRatioF();
    m_written = QPixmap(size() * density);
    m_written.setDevicePixelRatio(density);
    QPainter painter(&m_written);
    // Painted before BeginCapture(), so the picture holds what was there before this stroke.
    paintAll(&painter);
    m_ink->BeginCapture(at, m_penWidth);
    m_drag = Writing;
}

// What reaches over the edge is cut off: no seal may be.
bool yHandWritingView::fits(const QRectF &seal) const { return QRectF(area()).contains(seal); }

// Whole in the area, as far as it fits.
void yHandWritingView::placeSeal(QPointF centre)
{
    QRectF place(QPointF(), m_sealSize);
    place.moveCenter(centre);
    const QRect room = area();
    // With the area from 21 to 786, a seal 151 wide and clicked at 770 would begin at 694.5 and is
    // moved to 635. For one wider than the area the left edge wins, as qMax() is applied last; the
    // same holds for the top.
    place.moveLeft(qMax(double(room.left()), qMin(place.left(), room.right() - place.width())));
    place.moveTop(qMax(double(room.top()), qMin(place.top(), room.bottom() - place.height())));
    CODSeal *seal = m_model.AddShape(std::make_unique<CODSeal>(place, m_seal));
    // One choice of the tool sets down one seal, which is then selected and ready to be moved.
    SetDrawMode(DM_SELECT);
    m_model.SelectShape(seal);
}

void yHandWritingView::mouseMoveEvent(QMouseEvent *event)
{
    const QPointF point = event->localPos();
    if (m_drag == Writing) {
        // The new piece is painted into the kept picture, and only the rectangle it touched is
        // repainted, widened by a pixel on each side.
        QPainter written(&m_written);
        written.setClipRect(area());
        m_last = point;
        return update(m_ink->CapturePoint(event->pos(), &written).toAlignedRect().adjusted(-1, -1, 1, 1));
    }
    // This drag begins only with one selected shape, so first() is the one whose handle was
    // pressed.
    if (m_drag == Resizing)
        m_model.GetSelection().first()->MoveHandleTo(m_handle, point);
    else if (m_drag == Moving) {
        // m_last moves on by the whole pixels only, so the rest is not lost: after two moves of
        // 0.4 the shapes go 0 and then 1.
        const QPointF whole = (point - m_last).toPoint(); // ink lies on whole pixels
        for (CODShape *shape : m_model.GetSelection()) {
            // A seal that would cross the edge stays where it is, while the other selected shapes
            // move on.
            if (shape->GetType() != DM_SEAL || fits(shape->GetRect().translated(whole)))
                shape->MoveBy(whole);
        }
        m_last += whole;
        return update();
    } else if (m_drag == NoDrag)
        return showCursor(point);
    m_last = point;
    update();
}

void yHandWritingView::mouseReleaseEvent(QMouseEvent *event)
{
    // The right button leaves a tool, but not in the middle of a drag.
    if (event->button() == Qt::RightButton && m_drag == NoDrag)
        return SetDrawMode(DM_SELECT);
    if (event->button() != Qt::LeftButton)
        return;
    if (m_drag == Writing)
        m_ink->EndCapture(event->pos());
    else if (m_drag == Selecting)
        m_model.SelectInRect(QRectF(m_pressed, event->localPos()).normalized());
    m_drag = NoDrag;
    update();
}

// Goes on with what lies there; of a seal the next click sets down another.
void yHandWritingView::mouseDoubleClickEvent(QMouseEvent *event)
{
    CODShape *hit = m_model.ShapeAt(event->localPos());
    // Qt sends the second of two quick presses as a double click. In the other modes it has to
    // count as a press, or a stroke set down quickly would be missing.
    if (m_mode != DM_SELECT || !hit)
        return mousePressEvent(event);
    // Has to come first: it runs endStep(), which would clear the m_text or m_ink set below.
    SetDrawMode(hit->GetType());
    if (hit->GetType() == DM_TEXT)
        editText(static_cast<CODText *>(hit));
    else if (hit->GetType() == DM_HANDWRITE)
        m_ink = static_cast<CODHandWriting *>(hit);
}

void yHandWritingView::keyPressEvent(QKeyEvent *event)
{
    // While a text is open its field has the focus and uses these keys itself; here they mean the
    // selected shapes.
    if (event->key() == Qt::Key_Delete || event->key() == Qt::Key_Backspace)
        return DeleteSelected();
    if (!event->matches(QKeySequence::SelectAll))
        return QWidget::keyPressEvent(event);
    SetDrawMode(DM_SELECT);
    m_model.SelectAll();
    update();
}

// ---- texts ----

void yHandWritingView::editText(CODText *text)
{
    m_model.SelectShape(text);
    m_field->setFont(text->font());
    m_field->setPlainText(text->text());
    // Set only after the field is filled, for the sake of the textChanged handler, and before
    // colorField(), which needs it.
    m_text = text;
    // The field shows the text now; drawn by the shape as well, it would appear twice.
    text->hide(true);
    const int frame = m_field->frameWidth();
    m_field->setGeometry(text->GetRect().toAlignedRect().adjusted(-frame, -frame, frame, frame));
    m_field->show();
    m_field->setFocus();
    m_field->moveCursor(QTextCursor::End);
    colorField();
}

// What stands there, too: the field would only colour what is typed from now on.
void yHandWritingView::colorField()
{
    QTextCursor all(m_field->document());
    all.select(QTextCursor::Document);
    QTextCharFormat format;
    format.setForeground(m_text->color());
    all.mergeCharFormat(format);
    all.mergeBlockCharFormat(format); // an empty line has no other
    m_field->setTextColor(m_text->color());
}

void yHandWritingView::endText()
{
    // Cleared first: hiding the field takes its focus away, and the event filter may then call
    // this again, which finds nothing left to do.
    CODText *text = std::exchange(m_text, nullptr);
    if (!text)
        return;
    m_field->hide();
    text->hide(false);
    // A text left with nothing but blanks would be an invisible shape that still counts as
    // something drawn.
    if (text->text().trimmed().isEmpty())
        m_model.RemoveShape(text);
    update();
}

// Elsewhere the text is done; the window's other fields change its looks.
bool yHandWritingView::eventFilter(QObject *watched, QEvent *event)
{
    // Taken here, so that this Escape ends the text and does not reach the window.
    if (event->type() == QEvent::KeyPress && static_cast<QKeyEvent *>(event)->key() == Qt::Key_Escape) {
        endText();
        return true;
    }
    if (event->type() == QEvent::FocusOut && hasFocus())
        endText();
    return QWidget::eventFilter(watched, event);
}

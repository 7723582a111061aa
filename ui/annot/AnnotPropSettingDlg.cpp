/*
 * Fills a form with an annotation's properties and remembers the editable values as first shown.
 * Accepting compares the fields with those values and writes only the ones that differ, once
 * mayAnnotate() has agreed. The manager is looked up again through annots() at each use, since the
 * document can go while the dialog is open.
 */
#include "ui/annot/AnnotPropSettingDlg.h"

#include <QColorDialog>
#include <QDateTime>
#include <QFormLayout>
#include <QLabel>
#include <QSpinBox>
#include <QTextEdit>
#include <QToolButton>

#include "base/KWText.h"
#include "document/IKWDocAnnotManager.h"
#include "ui/annot/AnnotGate.h"
#include "ui/widgets/DialogButtons.h"
#include "ui/widgets/KWTools.h"
#include "ui/widgets/NumberField.h"

using namespace AnnotProperty;

AnnotPropSettingDlg::AnnotPropSettingDlg(const stAnnotProp &annot, IKWDocViewScene *view)
    : KWDialog(view)
    , m_view(view)
    , m_annot(annot)
    , m_transparency(new QSpinBox)
    , m_width(new NumberBox)
    , m_remark(new QTextEdit)
{
    setWindowTitle(QStringLiteral("属性设置"));
    // Without a manager this gives an empty QVariant, so the fields fall back to zero, empty text
    // or an invalid colour.
    const auto property = [&](int number) {
        return annots() ? annots()->getAnnotProperty(annot.handle, number) : QVariant();
    };
    auto *content = new QWidget;
    auto *form = new QFormLayout(content);
    form->setContentsMargins(dpiScaled(40), 0, dpiScaled(40), dpiScaled(20));
    form->setVerticalSpacing(dpiScaled(10));
    form->setHorizontalSpacing(dpiScaled(16));
    const auto addColor = [&](const QString &label, ColorButton *of, int number) {
        of->button = new QToolButton;
        of->button->setFixedSize(dpiScaled(60), dpiScaled(26));
        // The handler keeps this pointer, so it must be to a member such as m_stroke, which lives
        // as long as the dialog.
        connect(of->button, &QToolButton::clicked, this, [this, of] { choose(of); });
        of->color = of->before = property(number).value<QColor>();
        showColor(*of);
        form->addRow(label, of->button);
    };
    addColor(QStringLiteral("边框颜色"), &m_stroke, StrokeColor);
    addColor(QStringLiteral("填充颜色"), &m_fill, FillColor);
    m_transparency->setRange(0, 100);
    m_transparency->setSuffix(QStringLiteral("%"));
    // Whole-number division loses steps: an opacity of 200 shows as 100 - 78 = 22%, which would be
    // written back as 255 - 56 = 199. Comparing percentages in accept() keeps an untouched value
    // from drifting.
    m_transparencyBefore = 100 - property(Opacity).toInt() * 100 / 255;
    m_transparency->setValue(m_transparencyBefore);
    form->addRow(QStringLiteral("透明度"), m_transparency);
    m_width->setRange(0, 11);
    m_width->setValue(property(LineWidth).toDouble());
    // Read back after the box has clamped it: a width of 15 shows and is remembered as 11, so it
    // does not count as a change.
    m_widthBefore = m_width->value();
    form->addRow(QStringLiteral("线宽"), m_width);
    // Of a note from elsewhere nothing is known but its picture.
    const bool isDrawn = m_stroke.color.isValid() || m_fill.color.isValid();
    for (QWidget *looks : { static_cast<QWidget *>(m_stroke.button), static_cast<QWidget *>(m_fill.button),
             static_cast<QWidget *>(m_transparency), static_cast<QWidget *>(m_width) })
        looks->setEnabled(isDrawn);
    auto *author = new QLabel(property(Creator).toString());
    author->setTextFormat(Qt::PlainText);
    form->addRow(QStringLiteral("作者"), author);
    form->addRow(QStringLiteral("修改时间"), new QLabel(timeToText(property(Changed).toDateTime())));
    m_remark->setAcceptRichText(false);
    m_remark->setPlainText(property(Remark).toString());
    m_remarkBefore = m_remark->toPlainText(); // other programs end its lines in other ways
    setProperty("copiesFreely", m_remarkBefore.isEmpty());
    m_remark->setFixedHeight(dpiScaled(90));
    m_remark->setTabChangesFocus(true);
    form->addRow(QStringLiteral("备注"), m_remark);
    form->addRow(newDialogButtons(this, true));
    setContentWidget(content);
    setFixedWidth(dpiScaled(420));
    // The handler compares the page alone, so deleting another annotation on the same page closes
    // the dialog too.
    if (annots()) // the annotation may go while the user thinks
        connect(annots(), &IKWDocAnnotManager::deleteAnnotSuccess, this, [this](int page) {
            if (page == m_annot.page)
                reject();
        });
}

// Null if the annotation has no handle or the view no document; test it before use.
IKWDocAnnotManager *AnnotPropSettingDlg::annots() const
{
    return m_annot.handle && m_view->document() ? m_view->document()->annotManager() : nullptr;
}

void AnnotPropSettingDlg::showColor(const ColorButton &of)
{
    // A partly transparent colour shows as solid, because name() leaves out alpha.
    const bool none = !of.color.isValid() || of.color.alpha() == 0;
    of.button->setText(none ? QStringLiteral("无") : QString());
    of.button->setStyleSheet(
        QStringLiteral("QToolButton{background:%1;border:1px solid #C1C1C1;border-radius:3px;}")
            .arg(none ? QStringLiteral("white") : of.color.name()));
}

void AnnotPropSettingDlg::choose(ColorButton *of)
{
    // The colour chooser runs its own event loop, in which this dialog can be destroyed, and the
    // argument points into it. An invalid colour means that the user cancelled.
    const QPointer<AnnotPropSettingDlg> alive(this);
    const QColor chosen = QColorDialog::getColor(of->color, this);
    if (!alive || !chosen.isValid())
        return;
    of->color = chosen;
    showColor(*of);
}

void AnnotPropSettingDlg::accept()
{
    const QPointer<AnnotPropSettingDlg> alive(this);
    if (!annots())
        return reject();
    QList<QPair<int, QVariant>> changes;
    if (m_width->value() != m_widthBefore)
        changes.append({ LineWidth, m_width->value() });
    if (m_stroke.color != m_stroke.before)
        changes.append({ StrokeColor, m_stroke.color });
    if (m_fill.color != m_fill.before)
        changes.append({ FillColor, m_fill.color });
    if (m_transparency->value() != m_transparencyBefore)
        changes.append({ Opacity, 255 - m_transparency->value() * 255 / 100 });
    if (m_remark->toPlainText() != m_remarkBefore)
        changes.append({ Remark, m_remark->toPlainText() });
    // Unchanged fields close the dialog without asking for permission. After a refusal it stays
    // open with the input kept, if it still exists.
    if (!changes.isEmpty()) {
        if (!mayAnnotate(m_view) || !alive)
            return;
        bool written = true;
        // The call stands before "&& written" so that one failed write does not skip the rest.
        for (const auto &change : qAsConst(changes))
            written = annots()->setAnnotProperty(m_annot.handle, change.first, change.second) && written;
        m_view->reloadPages(m_annot.page);
        if (!written)
            showStatusTip(QStringLiteral("部分属性无法修改"), m_view);
    }
    KWDialog::accept();
}

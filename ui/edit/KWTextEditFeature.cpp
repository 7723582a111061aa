/*
 * Ties the text tab of the ribbon to the editor for text on a page. The controls call setters of
 * m_editor; the other way round, its looksChanged signal and the start of an edit lead to
 * showLooks(), which sets the boxes and buttons to what stands at the cursor. Signals of the boxes
 * are blocked meanwhile, so that showing a look does not count as choosing it. The controls work
 * on m_editor, so partsMade() must have run before they are used.
 */
#include "ui/edit/KWTextEditFeature.h"

#include <cmath>

#include <QColorDialog>
#include <QComboBox>
#include <QPointer>

#include "ui/annot/KWTextEditCtrl.h"
#include "ui/edit/KWFixedDocEditScene.h"
#include "ui/edit/KWObjectEditFeature.h"
#include "ui/edit/KWTextEdit.h"
#include "ui/edit/KWTextObjectEditor.h"
#include "ui/frame/IKWFixedChildFrame.h"
#include "ui/ribbon/KWRibbonBar.h"
#include "ui/ribbon/KWRibbonControl.h"
#include "ui/widgets/NumberField.h"

static const char fontBox[] = "ribb_txtedit_font", sizeBox[] = "ribb_txtedit_fontsize",
                  colorButton[] = "ribb_txtedit_fontcolor", boldButton[] = "ribb_txtedit_bold",
                  italicButton[] = "ribb_txtedit_italic";

static const struct {
    const char *id;
    Qt::AlignmentFlag alignment;
} alignments[] = { { "ribb_txtedit_alignleft", Qt::AlignLeft },
    { "ribb_txtedit_aligncenter", Qt::AlignHCenter }, { "ribb_txtedit_alignright", Qt::AlignRight } };

KWControlTable KWTextEditFeature::controls()
{
    // The leading :: is needed: the member control() of this class, which looks up a control of
    // the ribbon, would hide the free function that makes one.
    KWControlTable table = {
        { fontBox, ::control([this](const QString &family) { m_editor->setFamily(family); }).on(choiceMade) },
        { sizeBox, ::control([this](const QString &size) {
             m_editor->setPointSize(size.toDouble());
         }).on(choiceMade) },
        { boldButton, ::control([this] { m_editor->setBold(!m_editor->looks().font.bold()); }) },
        { italicButton, ::control([this] { m_editor->setItalic(!m_editor->looks().font.italic()); }) },
        { colorButton, ::control(this, &KWTextEditFeature::chooseColor) },
        { "ribb_txtedit_exit", ::control(this, &KWTextEditFeature::leave) },
    };
    for (const auto &row : alignments) {
        const Qt::Alignment wanted = row.alignment;
        table.insert(row.id, ::control([this, wanted] { m_editor->setAlignment(wanted); }));
    }
    return table;
}

void KWTextEditFeature::partsMade()
{
    KWFixedDocEditScene *scene = frame()->feature<KWObjectEditFeature>()->scene();
    m_editor = new KWTextObjectEditor(scene);
    connect(m_editor, &KWTextObjectEditor::looksChanged, this, &KWTextEditFeature::showLooks);
    connect(scene, &KWFixedDocEditScene::editBegun, this, [this](ObjectEditor *editor) {
        // The scene tells of edits by other editors too, and those do not concern this tab.
        if (editor != m_editor)
            return;
        // The lists come first, since filling them clears the boxes and would wipe out what
        // showLooks() has set.
        fillLists();
        showLooks();
    });
}

KWRibbonControl *KWTextEditFeature::control(const char *id) const
{
    // The bar is asked anew at each call and no pointer is kept, so the callers have to expect
    // null.
    return frame()->ribbonBar() ? frame()->ribbonBar()->findChild<KWRibbonControl *>(QLatin1String(id))
                                : nullptr;
}

QComboBox *KWTextEditFeature::box(const char *id) const
{
    return control(id) ? qobject_cast<QComboBox *>(control(id)->widget()) : nullptr;
}

void KWTextEditFeature::fillLists()
{
    auto *families = box(fontBox);
    auto *sizes = box(sizeBox);
    if (!families || !sizes)
        return;
    const QSignalBlocker quietFamilies(families), quietSizes(sizes);
    families->clear();
    families->addItems(KWTextEditCtrl::families(QFontDatabase::Any));
    sizes->clear();
    for (int size : QFontDatabase::standardSizes())
        sizes->addItem(QString::number(size));
    sizes->setValidator(new NumberValidator(1, 1000, 2, sizes));
}

// What the letters at the cursor look like; this changes nothing there.
void KWTextEditFeature::showLooks()
{
    auto *families = box(fontBox);
    auto *sizes = box(sizeBox);
    if (!families || !sizes || !m_editor->edit())
        return;
    const stTextObjectInfo looks = m_editor->looks();
    const QSignalBlocker quietFamilies(families), quietSizes(sizes);
    // A font that is not in the list would have no entry to select. It is put on top and stays
    // until fillLists() runs at the next edit.
    if (families->findText(looks.font.family()) < 0)
        families->insertItem(0, looks.font.family()); // the document's own
    families->setCurrentIndex(families->findText(looks.font.family()));
    sizes->setCurrentIndex(-1); // so that choosing the same entry again is a change
    // This has to follow the line above, because an index of -1 empties the field. At most two
    // decimals are shown: 10.504 becomes 10.5.
    sizes->setEditText(QString::number(std::round(looks.font.pointSizeF() * 100) / 100));
    const auto check = [this](const char *id, bool on) {
        frame()->updateControlProp(QLatin1String(id), QStringLiteral("checked"), on);
    };
    check(boldButton, looks.font.bold());
    check(italicButton, looks.font.italic());
    const Qt::Alignment now = m_editor->alignment();
    // Text without any alignment set counts as left, so that one button is checked then as well.
    for (const auto &row : alignments)
        check(row.id, now & row.alignment || (!now && row.alignment == Qt::AlignLeft));
    control(colorButton)->tintPicture(looks.color);
}

void KWTextEditFeature::chooseColor()
{
    // The color dialog runs an event loop in which this feature may go, and m_editor with it out
    // of reach. A cancelled dialog returns an invalid color, which changes nothing.
    const QPointer<KWTextEditFeature> alive(this);
    const QColor color = QColorDialog::getColor(m_editor->looks().color, frame());
    if (alive && color.isValid())
        m_editor->setColor(color);
}

void KWTextEditFeature::leave()
{
    // The typing is ended before the tool changes.
    frame()->feature<KWObjectEditFeature>()->scene()->endEdit();
    frame()->onMoveaction();
}

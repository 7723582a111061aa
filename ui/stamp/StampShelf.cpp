/*
 * Shows the stamps of a dialog beside a preview, and lets the user give the chosen one a size in
 * millimetres. The shelf holds names only: it emits chosen() with an index, and whoever listens
 * answers with showPicture(). The size row gets its picture separately through setPicture(), turns
 * its pixels into millimetres with the document's help, and derives the height from the typed
 * width. The free functions are helpers for measuring, scaling and choosing pictures.
 */
#include "ui/stamp/StampShelf.h"

#include <QCheckBox>
#include <QIntValidator>
#include <QLabel>
#include <QLineEdit>
#include <QVBoxLayout>

#include "base/IKWGlobalManager.h"
#include "base/PictureFile.h"
#include "document/IKWDocument.h"
#include "ui/frame/IKWFixedChildFrame.h"
#include "ui/frame/IKWMainWindow.h"
#include "ui/widgets/KWMessageBox.h"
#include "ui/widgets/KWPushButton.h"
#include "ui/widgets/KWTools.h"
#include "ui/widgets/KWTreeWidget.h"

// ---- what the dialogs share ----

QSizeF stampSize(const QPixmap &picture)
{
    // A picture 400 pixels wide with a device pixel ratio of 2 counts as 200 wide.
    return picture.isNull() ? QSizeF() : QSizeF(picture.size()) / picture.devicePixelRatioF();
}

QPixmap fittedStamp(const QPixmap &picture, QSize room, double density)
{
    if (picture.isNull())
        return picture;
    QSizeF size = stampSize(picture);
    if (size.width() > room.width() || size.height() > room.height())
        size.scale(room, Qt::KeepAspectRatio);
    // Density only adds pixels, not visible size: 400x200 in a room of 190x190 shrinks to 190x95,
    // and at density 2 becomes 380x190 pixels that still show as 190x95. The lower bound of 1x1
    // keeps a very thin picture from rounding away to nothing.
    QPixmap fitted = picture.scaled(
        (size * density).toSize().expandedTo(QSize(1, 1)), Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
    fitted.setDevicePixelRatio(density);
    return fitted;
}

IKWDocument *documentOf(IKWMainWindow *window)
{
    auto *frame = window ? qobject_cast<IKWFixedChildFrame *>(window->currentChildFrame()) : nullptr;
    return frame ? frame->getDoc() : nullptr;
}

QVBoxLayout *newStampColumn(QWidget *content)
{
    auto *column = new QVBoxLayout(content);
    column->setContentsMargins(dpiScaled(30), dpiScaled(4), dpiScaled(30), dpiScaled(20));
    column->setSpacing(dpiScaled(12));
    return column;
}

QPixmap choosePicture(QWidget *dialog, QString *path)
{
    const QString file = getOpenFileName(dialog, QStringLiteral("选择图片"), kwGlobal()->lastOpenFilePath(),
        QStringLiteral("图片(*.jpg *.jpeg *.png)"));
    const QPixmap picture = QPixmap::fromImage(pictureInFile(file));
    // A cancelled dialog gives an empty file name and no message, and *path becomes empty too.
    // After an unreadable file *path keeps its old value.
    if (picture.isNull() && !file.isEmpty())
        KWMessageBox::tell(dialog, pictureFileProblem(file));
    else if (path)
        *path = file;
    return picture;
}

// ---- the list ----

StampShelf::StampShelf(const StampShelfTexts &texts, int previewSize)
    : m_head(texts.head)
    , m_addTip(texts.addTip)
    , m_tree(new KWTreeWidget)
    , m_preview(new QLabel)
{
    auto *top = new QHBoxLayout;
    top->setSpacing(dpiScaled(4));
    top->addWidget(new QLabel(texts.title));
    top->addSpacing(dpiScaled(8));
    const auto addButton = [&](const char *picture, const QString &tip, void (StampShelf::*wanted)()) {
        if (tip.isEmpty())
            return;
        auto *button = new KWPushButton;
        button->setThemeSize(12, 12);
        button->setThemePadding(4, 4, 4, 4);
        button->setThemeBorderWidth(0);
        button->setThemeBackground(QColor(245, 245, 245));
        button->setThemeHoverBackground(QColor(200, 200, 200));
        button->setIcon(svgPixmap(themeFile(QString::fromLatin1(picture)), dpiScaled(12), dpiScaled(12)));
        button->setIconSize(QSize(dpiScaled(12), dpiScaled(12)));
        button->setToolTip(tip);
        // Otherwise Enter in a dialog could press this button.
        button->setAutoDefault(false);
        connect(button, &QPushButton::clicked, this, wanted);
        top->addWidget(button);
    };
    addButton("panel/nav_add.svg", texts.addTip, &StampShelf::addWanted);
    addButton("panel/nav_delete.svg", texts.removeTip, &StampShelf::removeWanted);
    top->addStretch(1);

    m_tree->setHeaderHidden(true);
    m_tree->setColumnCount(1);
    m_preview->setAlignment(Qt::AlignCenter);
    m_preview->setWordWrap(true);
    m_preview->setFixedSize(dpiScaled(previewSize), dpiScaled(previewSize));
    m_preview->setStyleSheet(QStringLiteral("QLabel { background: #f5f5f5; border-radius: 3px; }"));
    auto *row = new QHBoxLayout;
    row->setSpacing(dpiScaled(20));
    row->addWidget(m_tree, 1);
    row->addWidget(m_preview, 0, Qt::AlignVCenter);

    auto *column = new QVBoxLayout(this);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(dpiScaled(8));
    column->addLayout(top);
    column->addLayout(row, 1);
    connect(m_tree, &QTreeWidget::currentItemChanged, this, [this] {
        // Cleared before the signal, because a listener may call showPicture() while it is being
        // emitted.
        m_preview->clear();
        emit chosen(current());
    });
}

void StampShelf::setNames(const QStringList &names, int current)
{
    // Clearing and filling the tree would report passing selections. With the tree silent,
    // chosen() is emitted once by hand below, even if the same row is selected again.
    const QSignalBlocker quiet(m_tree);
    m_tree->clear();
    m_preview->clear();
    auto *head = new QTreeWidgetItem(m_tree, QStringList(m_head));
    // The head answers current() with -1, just as no selection does.
    head->setData(0, Qt::UserRole, -1);
    for (int i = 0; i < names.size(); ++i) {
        auto *item = new QTreeWidgetItem(head, QStringList(names[i]));
        item->setData(0, Qt::UserRole, i);
    }
    m_tree->expandAll();
    // An index out of range goes to the nearest row: with three names, 5 selects the last and -1
    // the first.
    m_tree->setCurrentItem(names.isEmpty() ? nullptr : head->child(qBound(0, current, names.size() - 1)));
    emit chosen(this->current());
    // Comes after chosen(), since a listener that shows a null picture would wipe the hint.
    if (names.isEmpty() && !m_addTip.isEmpty())
        m_preview->setText(QStringLiteral("列表为空，\n点击“＋”%1").arg(m_addTip));
}

int StampShelf::current() const
{
    const QTreeWidgetItem *item = m_tree->currentItem();
    return item ? item->data(0, Qt::UserRole).toInt() : -1;
}

void StampShelf::showPicture(const QPixmap &picture)
{
    m_preview->setPixmap(fittedStamp(picture, m_preview->size() - QSize(10, 10), devicePixelRatioF()));
}

// A label holds either text or a picture, so this is false while the hint stands there.
bool StampShelf::showsPicture() const { return m_preview->pixmap(Qt::ReturnByValue).width() > 0; }

// ---- the size ----

static const int largestStamp = 209; // mm

StampSize::StampSize(IKWDocument *document)
    : m_document(document)
    , m_custom(new QCheckBox(QStringLiteral("等比例")))
    , m_width(new QLineEdit)
    , m_height(new QLineEdit)
{
    auto *row = new QHBoxLayout(this);
    row->setContentsMargins(0, 0, 0, 0);
    row->addWidget(m_custom);
    row->addStretch(1);
    const auto add = [&](const QString &name, QLineEdit *edit) {
        // The validator lets an empty field or a 0 stand as unfinished input, so objection() has
        // to test for them.
        edit->setValidator(new QIntValidator(1, largestStamp, edit));
        edit->setMaxLength(3);
        edit->setFixedWidth(dpiScaled(60));
        edit->setEnabled(false);
        row->addWidget(new QLabel(name));
        row->addWidget(edit);
        row->addWidget(new QLabel(QStringLiteral("mm")));
    };
    add(QStringLiteral("宽："), m_width);
    row->addSpacing(dpiScaled(10));
    add(QStringLiteral("高："), m_height);
    connect(m_custom, &QCheckBox::toggled, this, &StampSize::fill);
    // textEdited comes from typing only, so the setText() in followWidth() does not call it again.
    // The height has no such connection and may be typed freely.
    connect(m_width, &QLineEdit::textEdited, this, &StampSize::followWidth);
}

void StampSize::setPicture(const QPixmap &picture)
{
    const QSizeF size = stampSize(picture);
    // Once the document is closed, the last known size stays.
    if (m_document)
        m_own = QSizeF(m_document->pxConvertToMM(size.width()), m_document->pxConvertToMM(size.height()));
    fill();
}

// Drops what was typed, on a new picture as on a click of the box. The picture's own size then
// shows as a placeholder, and a custom size starts from its width.
void StampSize::fill()
{
    m_width->setEnabled(isCustom());
    m_height->setEnabled(isCustom());
    for (auto [edit, length] : { std::pair(m_width, m_own.width()), std::pair(m_height, m_own.height()) }) {
        edit->clear();
        edit->setPlaceholderText(length > 0 ? QString::number(qRound(length)) : QString()); // as it is
    }
    if (isCustom() && !m_own.isEmpty())
        followWidth(QString::number(qMax(1, qRound(m_own.width()))));
}

// A photograph would be metres large.
void StampSize::followWidth(const QString &width)
{
    // heightOf() divides by the picture's width, so nothing may be computed without a picture.
    if (width.toInt() == 0 || m_own.isEmpty())
        return;
    // Neither side may exceed 209. For a picture of 50x100 mm heightOf(1) is 2, so the width ends
    // at 104.5: a typed 150 becomes 104, and the height 208.
    const double most = qMin(double(largestStamp), largestStamp / heightOf(1)), wanted = width.toInt();
    const QString fitting = QString::number(qMax(1, int(qMin(wanted, most))));
    // Setting the text moves the cursor to the end, which would disturb typing in the middle.
    if (fitting != m_width->text())
        m_width->setText(fitting);
    m_height->setText(QString::number(qMax(1, qRound(heightOf(fitting.toInt())))));
}

bool StampSize::isCustom() const { return m_custom->isChecked(); }

// The fields show whole millimetres, but a height that matches the picture's shape is returned
// unrounded. For a picture of 100x33 mm and a width of 50 the field shows 17 and the result is
// 50x16.5; a typed height of 20 gives 50x20.
QSizeF StampSize::millimetres() const
{
    const QSizeF typed(m_width->text().toInt(), m_height->text().toInt());
    const double height = m_own.isEmpty() ? 0 : heightOf(typed.width());
    return !typed.isEmpty() && qMax(1, qRound(height)) == qRound(typed.height())
        ? QSizeF(typed.width(), height)
        : typed;
}

QString StampSize::objection() const
{
    return isCustom() && millimetres().isEmpty() ? QStringLiteral("等比缩放的高度和宽度不能为0！")
                                                 : QString();
}

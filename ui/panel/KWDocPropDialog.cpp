/*
 * Gathers the property pages of a frame's document in tabs and saves the document through the
 * frame. The two metadata pages appear only for a document that can describe itself. Whether the
 * dialog closes after saving depends on the document's modified flag, not on a result of save().
 */
#include "ui/panel/KWDocPropDialog.h"

#include <QHBoxLayout>

#include "document/IKWDocument.h"
#include "ui/panel/DocFontsPage.h"
#include "ui/panel/DocMetaDataPage.h"
#include "ui/panel/DocSecurityPage.h"
#include "ui/panel/DocSummaryPage.h"
#include "ui/widgets/KWPushButton.h"
#include "ui/widgets/KWTinyTabWidget.h"
#include "ui/widgets/KWTools.h"

KWDocPropDialog::KWDocPropDialog(IKWFixedChildFrame *frame)
    : KWDialog(frame)
    , m_frame(frame)
{
    setWindowTitle(QStringLiteral("文档属性"));
    setProperty("copiesFreely", false);
    auto *tabs = new KWTinyTabWidget(nullptr, 2);
    tabs->setTabSpacing(18);
    // Returns the index of the new tab, which the metadata page needs below to be recognised when
    // it becomes current.
    const auto add = [tabs](QWidget *page, const char *icon, const char *title) {
        const int side = dpiScaled(16);
        const QString picture = themeFile(QStringLiteral("dialog/docprop/") + QLatin1String(icon));
        return tabs->addTab(page, svgPixmap(picture, side, side), QString::fromUtf8(title));
    };
    add(new DocSummaryPage(frame), "docprop.svg", "文档信息");
    add(new DocSecurityPage(frame), "safe.svg", "安全");
    add(new DocFontsPage(frame), "font.svg", "字体");

    auto *save = new QPushButton(QStringLiteral("保存"));
    save->setObjectName(QStringLiteral("dlgOK"));
    connect(save, &QPushButton::clicked, this, &KWDocPropDialog::slotOkClicked);
    if (frame->getDoc() && frame->getDoc()->can(KWDocAbility::DescribeItself)) {
        auto *metaData = new DocMetaDataPage(frame);
        const int page = add(metaData, "metadata.svg", "元数据");
        add(new DocOfficialPage(frame), "official_metadata.svg", "公文元数据");
        // Enter presses the default button: on the metadata page that is its own add button, on
        // the other pages it is the save button. The cast gives both branches one type.
        connect(tabs, &KWTinyTabWidget::currentChanged, this, [=](int current) {
            (current == page ? static_cast<QPushButton *>(metaData->addButton()) : save)->setDefault(true);
        });
    }

    auto *content = new QWidget;
    auto *column = new QVBoxLayout(content);
    column->setContentsMargins(dpiScaled(30), 0, dpiScaled(30), dpiScaled(20));
    column->setSpacing(dpiScaled(10));
    column->addWidget(tabs, 1);
    auto *buttons = new QHBoxLayout;
    buttons->addStretch();
    buttons->addWidget(save);
    column->addLayout(buttons);
    setContentWidget(content);
    setFixedSize(dpiScaled(830), dpiScaled(620));
    save->setDefault(true); // holds once it belongs to the dialog
    save->setFocus();
}

void KWDocPropDialog::slotOkClicked()
{
    const QPointer<KWDocPropDialog> alive(this);
    // False as well when the frame or its document is gone, so the dialog then closes instead of
    // waiting for a save that cannot come.
    const auto isModified = [this] {
        return m_frame && m_frame->getDoc() && m_frame->getDoc()->isModified();
    };
    if (isModified())
        m_frame->save(); // says itself why it cannot
    // An unmodified document closes the dialog without being saved. One still modified after
    // save() was not saved, so the dialog stays. The dialog is tested first because isModified()
    // reads its members.
    if (alive && !isModified())
        accept();
}

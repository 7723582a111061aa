/*
 * Shows the document's properties as a two-column form built from one table, with line edits for
 * what the user may change and labels for the rest. Both kinds of widget are kept in maps under
 * the property key, and textOf() turns a key into the text to show, whether it comes from the
 * window, the document or a translation. load() refreshes all of them through that function, while
 * an edit writes its property straight into the document.
 */
#include "ui/panel/DocSummaryPage.h"

#include <QFileInfo>
#include <QFormLayout>
#include <QLabel>
#include <QLineEdit>

#include "ui/frame/IKWFixedChildFrame.h"
#include "ui/widgets/KWInfoLabel.h"
#include "ui/widgets/KWTools.h"

// The first two are no properties: the window knows them.
static const char fileName[] = "", filePath[] = "path";

// Drives the whole form: the order here is the order on the page, and a new property needs only a
// new row. The key is both the document's property name and the key in m_edits or m_labels, so it
// must be unique.
static const struct {
    const char *caption, *key;
    bool editable;
    bool isSpecial; // not every kind of document has it
} rows[] = {
    { "文件名称", fileName, false, false },
    { "文档路径", filePath, false, false },
    { "文档编号", "DocID", false, true },
    { "文档标题", "Title", true, false },
    { "文档主题", "Subject", true, false },
    { "文档作者", "Author", true, false },
    { "文档类型", "DocUsage", false, false },
    { "摘要", "Abstract", true, true },
    { "关键词", "Keywords", true, false },
    { "生成器", "Creator", false, false },
    { "版本", "CreateVersion", false, false },
    { "创建时间", "CreationDate", false, false },
    { "修改时间", "ModDate", false, false },
};

DocSummaryPage::DocSummaryPage(IKWFixedChildFrame *frame)
    : DocPropPage(frame)
{
    auto *content = new QWidget;
    auto *form = new QFormLayout(content);
    form->setContentsMargins(dpiScaled(25), dpiScaled(12), dpiScaled(25), dpiScaled(12));
    form->setHorizontalSpacing(dpiScaled(20));
    form->setVerticalSpacing(dpiScaled(8));
    form->setLabelAlignment(Qt::AlignLeft | Qt::AlignVCenter);
    // Rows marked special are left out entirely unless the document can describe itself. load()
    // walks the maps and not the table, so it never meets a key without a widget.
    const bool describes = document() && document()->can(KWDocAbility::DescribeItself);
    for (const auto &row : rows) {
        if (row.isSpecial && !describes)
            continue;
        const QString key = QLatin1String(row.key);
        QWidget *value;
        if (row.editable) {
            // The key is captured by value, because the callbacks run long after this loop has
            // ended.
            m_edits[key] = newEdit([this, key] { return textOf(key); },
                [this, key](const QString &text) { document()->setDocProperty(key, text); });
            m_edits[key]->setPlaceholderText(QStringLiteral("请输入"));
            value = m_edits[key];
        } else {
            m_labels[key] = new QLabel;
            // The text comes from the document, and a label would otherwise render anything that
            // looks like markup.
            m_labels[key]->setTextFormat(Qt::PlainText);
            m_labels[key]->setTextInteractionFlags(Qt::TextSelectableByMouse);
            m_labels[key]->setProperty("copiesFreely", true); // its path, its number
            m_labels[key]->setMinimumHeight(dpiScaled(24));
            value = m_labels[key];
        }
        form->addRow(new KWInfoLabel(QString::fromUtf8(row.caption)), value);
    }
    setWidget(content);
}

QString DocSummaryPage::textOf(const QString &key) const
{
    if (key == QLatin1String(filePath))
        return frame()->GetFilePath();
    if (key == QLatin1String(fileName))
        return document()->isCloudFile() ? document()->cloudFileName()
                                         : QFileInfo(frame()->GetFilePath()).fileName();
    const QString text = document()->getDocProperty(key).toString();
    if (key != QLatin1String("DocUsage"))
        return text;
    static const QMap<QString, QString> usages = { { "EBook", "电子书" }, { "ENewsPaper", "电子报刊" },
        { "EMagzine", "电子期刊杂志" } };
    // Any usage outside the map, an empty one included, is shown as an ordinary document.
    return usages.value(text, QStringLiteral("普通文档"));
}

void DocSummaryPage::load()
{
    for (const QString &key : m_edits.keys()) {
        put(m_edits[key], textOf(key));
        // Asked anew at each load, since the right to edit can change while the dialog exists, for
        // instance once the password has been entered.
        m_edits[key]->setEnabled(document()->grants(KWRight::Edits));
    }
    for (const QString &key : m_labels.keys()) {
        QLabel *label = m_labels[key];
        const QString text = textOf(key);
        // Long values lose their middle, so that both the start of a path and its file name stay
        // readable. The tooltip carries the full text only if something was cut.
        label->setText(label->fontMetrics().elidedText(text, Qt::ElideMiddle, dpiScaled(480)));
        label->setToolTip(label->text() == text ? QString() : text);
    }
}

/*
 * Asks for all pages, the current one or a typed range, and gives the answer as one text. The
 * radio buttons hold the choice and the field holds the range; pages() reads both, and setPages()
 * writes them. changed() follows the button for a range and the text of the field.
 */
#include "ui/widgets/PageChoice.h"

#include <QHBoxLayout>
#include <QLabel>
#include <QLineEdit>
#include <QRadioButton>

#include "ui/widgets/KWTools.h"

PageChoice::PageChoice(int pageCount, int currentPage)
    : m_all(new QRadioButton(QStringLiteral("全部页面")))
    , m_part(new QRadioButton(QStringLiteral("指定页面：")))
    , m_range(new QLineEdit)
    , m_currentPage(currentPage)
{
    m_all->setObjectName(QStringLiteral("allPage"));
    m_all->setChecked(true);
    m_part->setObjectName(QStringLiteral("partPage"));
    m_range->setObjectName(QStringLiteral("pageDesc"));
    m_range->setPlaceholderText(QStringLiteral("请输入页面范围如：1,3,5-8"));
    m_range->setMinimumWidth(dpiScaled(176)); // for the hint

    auto *column = new QVBoxLayout(this);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(dpiScaled(8));
    auto *all = new QHBoxLayout;
    all->addWidget(m_all);
    if (pageCount > 0)
        all->addWidget(new QLabel(QStringLiteral("（共%1页）").arg(pageCount)));
    all->addStretch();
    // Adding a row makes this widget the parent of what is in it. The radio buttons exclude each
    // other across the rows only because they share that parent.
    column->addLayout(all);
    if (currentPage > 0) {
        m_current = new QRadioButton(QStringLiteral("当前页面"));
        m_current->setObjectName(QStringLiteral("curPage"));
        column->addWidget(m_current);
    }
    auto *part = new QHBoxLayout;
    part->setSpacing(dpiScaled(8));
    part->addWidget(m_part);
    part->addWidget(m_range, 1);
    column->addLayout(part);

    setFocusProxy(m_all);
    openFieldBy(m_part, m_range);
    connect(m_part, &QRadioButton::toggled, this, &PageChoice::changed);
    connect(m_range, &QLineEdit::textChanged, this, &PageChoice::changed);
}

QString PageChoice::pages() const
{
    // A blank range stays empty and doesn't turn into "all", so the caller can tell the two apart.
    if (m_part->isChecked())
        return m_range->text().trimmed();
    return m_current && m_current->isChecked() ? QString::number(m_currentPage) : QStringLiteral("all");
}

void PageChoice::setPages(const QString &range)
{
    (range.isEmpty() ? m_all : m_part)->setChecked(true);
    m_range->setText(range);
}

void PageChoice::allowPart(bool allowed)
{
    m_part->setEnabled(allowed);
    // A disabled radio button stays checked, so the choice has to move, or pages() would go on
    // giving the range.
    if (!allowed)
        m_all->setChecked(true);
}

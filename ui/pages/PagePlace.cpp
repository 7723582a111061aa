#include "ui/pages/PagePlace.h"

#include <QComboBox>
#include <QHBoxLayout>
#include <QIntValidator>
#include <QLabel>
#include <QLineEdit>
#include <QRadioButton>

#include "ui/widgets/KWMessageBox.h"
#include "ui/widgets/KWTools.h"

PagePlace::PagePlace(int page, int pageCount, bool withSide)
    : m_count(pageCount)
    , m_head(new QRadioButton(QStringLiteral("文档开头")))
    , m_tail(new QRadioButton(QStringLiteral("文档末尾")))
    , m_page(new QLineEdit)
{
    auto *assign = new QRadioButton(QStringLiteral("指定页面："));
    m_head->setObjectName(QStringLiteral("insertHead"));
    m_tail->setObjectName(QStringLiteral("insertTail"));
    assign->setObjectName(QStringLiteral("insertAssign"));
    m_page->setObjectName(QStringLiteral("assignPage"));
    m_page->setValidator(new QIntValidator(1, pageCount, m_page));
    m_page->setFixedWidth(dpiScaled(70));

    auto *column = new QVBoxLayout(this);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(dpiScaled(8));
    column->addWidget(m_head);
    column->addWidget(m_tail);
    auto *row = new QHBoxLayout;
    row->addWidget(assign);
    row->addWidget(m_page);
    row->addWidget(new QLabel(QStringLiteral("（共%1页）").arg(pageCount)));
    row->addStretch();
    column->addLayout(row);
    if (withSide) {
        m_side = new QComboBox;
        m_side->setObjectName(QStringLiteral("location"));
        m_side->addItems({ QStringLiteral("之前"), QStringLiteral("之后") });
        auto *side = new QHBoxLayout;
        side->addWidget(new QLabel(QStringLiteral("插入位置：")));
        side->addWidget(m_side, 1);
        column->addLayout(side);
        for (QRadioButton *end : { m_head, m_tail })
            connect(end, &QRadioButton::toggled, this, &PagePlace::chooseSide);
    }

    (page > 0 ? assign : m_tail)->setChecked(true);
    openFieldBy(assign, m_page);
    if (page > 0)
        m_page->setText(QString::number(page));
}

// "At the end" means behind the last page, unless the user says otherwise.
void PagePlace::chooseSide() { m_side->setCurrentIndex(m_tail->isChecked() ? 1 : 0); }

int PagePlace::page() const
{
    if (m_head->isChecked())
        return 1;
    if (m_tail->isChecked())
        return m_count;
    return m_page->hasAcceptableInput() ? m_page->text().toInt() : 0;
}

int PagePlace::position() const { return page() + (m_side ? m_side->currentIndex() : 0); }

bool PagePlace::isComplete()
{
    if (page() > 0)
        return true;
    KWMessageBox::showMessage(this, QStringLiteral("错误"), QStringLiteral("请指定插入位置！"),
        KWMessageBox::Ok, KWMessageBox::Information);
    return false;
}

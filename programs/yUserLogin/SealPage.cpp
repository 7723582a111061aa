/*
 * Shows a user's seals as pictures and reports by signal which one is chosen, or that the user
 * cancels or wants to change. showSeals() replaces everything on the page; choose() then takes the
 * strip's current position as an index into m_seals, so both have to be filled in the same order.
 * A seal that may not be used is refused with its problem, and the page stays.
 */
#include "programs/yUserLogin/SealPage.h"

#include <QLabel>
#include <QPushButton>
#include <QToolButton>
#include <QVBoxLayout>

#include "base/PictureFile.h"
#include "ui/widgets/DialogButtons.h"
#include "ui/widgets/KWPictureStrip.h"
#include "ui/widgets/KWTools.h"

static const int sizeLimit = 1000; // millimetres

// Nothing for a size that no seal has.
static QSizeF sizeOf(const SealEntry &seal)
{
    // Text that is no whole number becomes 0 and fails the test. Both sides have to fit: 40 by
    // 1000 is a size, 40 by 1001 gives the empty one.
    const int width = seal.width.toInt(), height = seal.height.toInt();
    const bool isSize = width > 0 && height > 0 && width <= sizeLimit && height <= sizeLimit;
    return isSize ? QSizeF(width, height) : QSizeF();
}

SealPage::SealPage()
    : m_user(new QLabel)
    , m_error(newErrorLine())
    , m_strip(new KWPictureStrip(QSize(178, 193), 3))
{
    // Names and errors come from the platform; as plain text, a "<" in them is not taken for
    // markup.
    m_user->setTextFormat(Qt::PlainText);
    m_error->setTextFormat(Qt::PlainText);
    m_error->setAlignment(Qt::AlignCenter);
    auto *other = new QToolButton;
    other->setObjectName(QStringLiteral("LBRUser"));
    other->setText(QStringLiteral("切换用户"));
    other->setIcon(QIcon(themeFile(QStringLiteral("SignDialog/refresh2.svg"))));
    other->setToolButtonStyle(Qt::ToolButtonTextBesideIcon);
    other->setAutoRaise(true);
    other->setFocusPolicy(Qt::NoFocus);
    auto *ok = new QPushButton(QStringLiteral("确定"));
    auto *cancel = new QPushButton(QStringLiteral("取消"));
    ok->setObjectName(QStringLiteral("dlgOK"));
    ok->setAutoDefault(true);
    cancel->setObjectName(QStringLiteral("PBM1Cancel"));
    // Push buttons in a dialog are autoDefault unless told otherwise; without this, Enter could
    // press Cancel when it has the focus.
    cancel->setAutoDefault(false);
    connect(other, &QToolButton::clicked, this, &SealPage::otherUserWanted);
    connect(ok, &QPushButton::clicked, this, &SealPage::choose);
    // A message belongs to the seal it was shown for and goes when another is picked.
    connect(m_strip, &KWPictureStrip::currentChanged, m_error, &QLabel::clear);
    connect(m_strip, &KWPictureStrip::confirmed, this, &SealPage::choose);
    connect(cancel, &QPushButton::clicked, this, &SealPage::cancelled);

    auto *user = new QHBoxLayout;
    user->addWidget(new QLabel(QStringLiteral("用户名称:")));
    user->addWidget(m_user, 1);
    user->addWidget(other);
    auto *buttons = new QHBoxLayout;
    buttons->setSpacing(dpiScaled(10));
    buttons->addStretch(1);
    buttons->addWidget(ok);
    buttons->addWidget(cancel);
    auto *rows = new QVBoxLayout(this);
    rows->setContentsMargins(dpiScaled(14), dpiScaled(10), dpiScaled(14), dpiScaled(14));
    rows->setSpacing(dpiScaled(16));
    rows->addLayout(user);
    rows->addStretch(1);
    rows->addWidget(m_strip);
    rows->addWidget(m_error);
    rows->addStretch(1);
    rows->addLayout(buttons);
}

void SealPage::showSeals(const QString &userName, const QVector<SealEntry> &seals)
{
    m_seals = seals;
    m_user->setText(userName);
    m_error->clear();
    m_strip->clear();
    // Each seal gets a place, even with an empty size, because leaving one out would shift the
    // strip against m_seals.
    for (const SealEntry &seal : seals)
        m_strip->add(pictureOf(QByteArray::fromBase64(seal.imageData)), sizeOf(seal), seal.name);
    m_strip->setCurrent(0);
}

void SealPage::choose()
{
    // A position outside the list, such as -1, gives an empty entry, so an empty id means that
    // nothing is picked.
    const SealEntry seal = m_seals.value(m_strip->current());
    if (seal.id.isEmpty())
        m_error->setText(QStringLiteral("请选择印章"));
    else if (!seal.problem.isEmpty())
        m_error->setText(seal.problem);
    else
        emit chosen(seal);
}

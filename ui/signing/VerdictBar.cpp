/*
 * Shows the course and the outcome of a check in a strip whose buttons and progress bar come and
 * go with what it says. showNotice() is the base: showLasting() and showVerdict() call it first
 * and then change the buttons it has set, and showDamage() goes through showLasting(). m_checking
 * tells the phases apart: showProgress() sets it, showNotice() clears it, and by it the action
 * button emits stopped() or detailsWanted().
 */
#include "ui/signing/VerdictBar.h"

#include <algorithm>

#include <QAccessible>
#include <QHBoxLayout>
#include <QLabel>
#include <QProgressBar>
#include <QPushButton>

#include "ui/signing/SignatureState.h"
#include "ui/widgets/KWTools.h"

VerdictBar::VerdictBar(QWidget *parent)
    : QWidget(parent)
    , m_icon(new QLabel)
    , m_text(new QLabel)
    , m_progress(new QProgressBar)
    , m_action(new QPushButton)
    , m_close(new QPushButton)
{
    setObjectName(QStringLiteral("verdictBar"));
    setProperty("speaksUp", true);
    // A subclass of QWidget without its own painting draws no style sheet background unless this
    // is set, and paint() colours the bar that way.
    setAttribute(Qt::WA_StyledBackground);
    setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Fixed);
    m_text->setTextFormat(Qt::PlainText);
    m_text->setWordWrap(true);
    // A long text wraps in the width that is left and does not force the window wider.
    m_text->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred);
    m_progress->setTextVisible(false);
    m_progress->setFixedSize(dpiScaled(160), dpiScaled(6));
    m_close->setIcon(
        QIcon(svgPixmap(themeFile(QStringLiteral("tab_close.svg")), dpiScaled(12), dpiScaled(12))));
    m_close->setToolTip(QStringLiteral("关闭"));
    for (QPushButton *button : { m_action, m_close }) {
        button->setFlat(true);
        button->setFocusPolicy(Qt::TabFocus);
        button->setCursor(Qt::PointingHandCursor);
    }
    auto *row = new QHBoxLayout(this);
    row->setContentsMargins(dpiScaled(12), dpiScaled(6), dpiScaled(8), dpiScaled(6));
    row->setSpacing(dpiScaled(8));
    row->addWidget(m_icon);
    row->addWidget(m_text, 1);
    row->addWidget(m_progress);
    row->addWidget(m_action);
    row->addWidget(m_close);
    connect(m_close, &QPushButton::clicked, this, &QWidget::hide);
    connect(m_action, &QPushButton::clicked, this,
        [this] { m_checking ? emit stopped() : emit detailsWanted(); });
    // Hidden explicitly, or the bar would appear along with its parent.
    hide();
}

void VerdictBar::paint(int status)
{
    const SignatureState &state = signatureState(status);
    m_icon->setPixmap(state.pixmap(dpiScaled(18), true));
    setStyleSheet(QStringLiteral("VerdictBar{background:%1;border-bottom:1px solid #E1E4EA;}"
                                 "QLabel{color:%2;} QPushButton{border:1px solid transparent;"
                                 "border-radius:3px;color:#1F5FC4;padding:0 6px;}"
                                 "QPushButton:focus{border-color:#1F5FC4;}"
                                 "QProgressBar{border:none;background:#E1E4EA;}"
                                 "QProgressBar::chunk{background:#3B86F5;}")
                      .arg(QColor(state.ground).name(), QColor(state.colour).name()));
}

void VerdictBar::showProgress(int done, int total)
{
    // Only the first step sets the style sheet and the accessible name, so the flag must not be
    // set before this test.
    if (!m_checking) {
        paint(-1);
        setAccessibleName(QStringLiteral("正在验证签章"));
    }
    m_checking = true;
    m_text->setText(QStringLiteral("正在验证签章...%1/%2").arg(done).arg(total));
    m_progress->setRange(0, total);
    m_progress->setValue(done);
    m_progress->show();
    m_action->setText(QStringLiteral("停止"));
    m_action->show();
    m_close->hide();
    show();
}

void VerdictBar::showNotice(int status, const QString &text)
{
    m_checking = false;
    paint(status);
    const int most = 300; // in a few lines; names of strangers may be long
    // 300 characters stay as they are; 301 are cut to 300 and the ellipsis. Tool tip and
    // accessible name keep the whole text.
    m_text->setText(text.size() > most ? text.left(most) + QStringLiteral("…") : text);
    m_text->setToolTip(text);
    m_progress->hide();
    m_close->show(); // first: it takes the keys over
    m_action->hide();
    setAccessibleName(text);
    // show() does nothing for a bar that is already up, so a changed text is announced by hand,
    // once the accessible name is set.
    if (isVisible()) { // screen readers say what appears
        QAccessibleEvent appears(this, QAccessible::ObjectShow);
        QAccessible::updateAccessibility(&appears);
    }
    show();
}

void VerdictBar::showLasting(int status, const QString &text, const QString &action)
{
    // The button emits detailsWanted() here, too, so the listener has to know which text stands.
    // It is shown before the close button goes, so that the focus can pass to it.
    showNotice(status, text);
    m_action->setText(action);
    m_action->setVisible(!action.isEmpty());
    m_close->hide();
}

void VerdictBar::showDamage(const QString &damage, const QString &action)
{
    if (damage.isEmpty())
        hide();
    else
        showLasting(SignatureDoubtful, QStringLiteral("文件已损坏：%1。").arg(damage), action);
}

void VerdictBar::hideEvent(QHideEvent *event)
{
    // The window's own focus widget is asked, which it remembers even while another window is
    // active.
    const QWidget *keys = window()->focusWidget();
    if (keys && isAncestorOf(keys))
        emit leftWithKeys();
    QWidget::hideEvent(event);
}

// The worst of them speaks.
void VerdictBar::showVerdict(
    const QVector<stSignVerifyInfo> &reports, int total, const QString &warning, const QString &remark)
{
    // From 0 for valid to 3 for wrong. A status not listed here, such as an unchecked one, counts
    // as 1 and so outweighs valid.
    const auto gravity = [](const stSignVerifyInfo &report) {
        return isWrong(report.status)            ? 3
            : report.status == SignatureDoubtful ? 2
            : report.status == SignatureValid    ? 0
                                                 : 1;
    };
    // Of equally grave reports the first is taken.
    const auto worst = std::max_element(reports.begin(), reports.end(),
        [&](const auto &one, const auto &other) { return gravity(one) < gravity(other); });
    if (worst == reports.end())
        return showNotice(NotVerified, QStringLiteral("验证已停止，签章尚未验证。") + warning);
    const auto counted = [&](int least) {
        return std::count_if(reports.begin(), reports.end(),
            [=](const stSignVerifyInfo &report) { return gravity(report) >= least; });
    };
    const auto doubted = counted(1);
    // Stopping early is mentioned only if nothing bad was found: two valid ones out of five say
    // that the check was stopped, but one invalid among those two is reported as such.
    const bool good = gravity(*worst) == 0, unfinished = reports.size() < total && good;
    const bool plain = warning.isEmpty() && remark.isEmpty(); // else its own words would say it once more
    // With one invalid and two doubtful reports of five, doubted is 3 but only 1 is as grave as
    // the worst, so the wording names the most serious. With three doubtful ones both counts are 3
    // and the shorter wording serves. This text is put in last, so a %1 within it is not replaced.
    QString said = verdictText(*worst);
    if (unfinished)
        said = QStringLiteral("已停止：%1 个签章中只验证了 %2 个，其余尚未验证。")
                   .arg(total)
                   .arg(reports.size());
    else if (good && reports.size() > 1)
        said = QStringLiteral("%1 个签章全部有效，受保护的内容未被修改。").arg(reports.size());
    else if (good && !plain)
        said = QStringLiteral("签章有效，受保护的内容未被修改。");
    else if (reports.size() > 1)
        said = (doubted == counted(gravity(*worst)) ? QStringLiteral("%1 个签章中有 %2 个需要注意：%3")
                                                    : QStringLiteral("%1 个签章中有 %2 个需要注意，最严重的是：%3"))
                   .arg(reports.size())
                   .arg(doubted)
                   .arg(said);
    // The page may show the picture of anybody's seal.
    QStringList signers;
    for (const stSignVerifyInfo &report : reports) {
        // What counts as a timestamp adds an empty name, as does a report whose certificate cannot
        // be opened; these are removed below.
        const bool isTimestamp = report.signKind == QLatin1String("Sign") && !report.sealName.isEmpty();
        signers.append(isTimestamp ? QString() : signerOf(report));
    }
    signers.removeAll(QString());
    signers.removeDuplicates();
    QString text = said + warning + remark;
    if (good && !unfinished && !signers.isEmpty()) {
        if (!text.endsWith(QStringLiteral("。")))
            text += QStringLiteral("。");
        text += QStringLiteral("签章者：%1。").arg(signers.join(QStringLiteral("、")));
    }
    // A warning turns a good result doubtful but leaves a bad one as it is; a remark changes only
    // the text.
    showNotice(unfinished                ? int(NotVerified)
            : good && !warning.isEmpty() ? int(SignatureDoubtful)
                                         : worst->status,
        text);
    // This has to follow showNotice(), which hides the button.
    m_action->setText(QStringLiteral("查看详情"));
    m_action->show();
}

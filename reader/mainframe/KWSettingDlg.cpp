/*
 * Builds a form from the current settings and hands the edits back as a map. The settings object
 * is read while the dialog is constructed and not written here, so the caller has to apply
 * values() and provider() itself. Rows made by addChoice and addCheck are registered under their
 * setting's name, and values() walks these registers. The background colour has no such row and is
 * kept in m_colourName.
 */
#include "reader/mainframe/KWSettingDlg.h"

#include <QCheckBox>
#include <QColorDialog>
#include <QComboBox>
#include <QFormLayout>
#include <QHBoxLayout>
#include <QLabel>
#include <QPushButton>

#include "base/IKWSetting.h"
#include "ui/widgets/DialogButtons.h"
#include "ui/widgets/KWTools.h"

static const QString pageBackground = QStringLiteral("PageBG");

static void addHeading(QFormLayout *form, const QString &text)
{
    auto *heading = new QLabel(text);
    heading->setFont(themeFont(14, QFont::DemiBold));
    // The first heading needs no gap above it, as the form is still empty then.
    if (form->rowCount() > 0)
        heading->setContentsMargins(0, dpiScaled(10), 0, 0);
    form->addRow(heading);
}

KWSettingDlg::KWSettingDlg(
    QWidget *parent, IKWSetting *setting, const QStringList &providers, const QString &provider)
    : KWDialog(parent)
    , m_setting(setting)
    , m_provider(new QComboBox)
    , m_colour(new QPushButton)
    , m_colourName(setting->value(pageBackground).toString())
{
    setWindowTitle(QStringLiteral("设置"));
    auto *content = new QWidget;
    auto *form = new QFormLayout(content);
    form->setContentsMargins(dpiScaled(24), dpiScaled(4), dpiScaled(24), dpiScaled(12));
    form->setHorizontalSpacing(dpiScaled(16));
    form->setVerticalSpacing(dpiScaled(12));
    form->setLabelAlignment(Qt::AlignLeft | Qt::AlignVCenter);

    addHeading(form, QStringLiteral("签章"));
    m_provider->addItems(providers);
    // A provider that is not in the list leaves the first entry selected, and provider() then
    // returns that one.
    m_provider->setCurrentText(provider);
    m_provider->setEnabled(!providers.isEmpty());
    form->addRow(QStringLiteral("默认签章组件"), m_provider);
    addCheck(form, QStringLiteral("CheckSignOnOpen"), QStringLiteral("打开文档后验证签章"));
    addCheck(form, QStringLiteral("CeckSignOnPrint"), QStringLiteral("打印前验证签章"));

    addHeading(form, QStringLiteral("文档"));
    addCheck(form, QStringLiteral("SaveDocBeforeClose"), QStringLiteral("关闭文档时自动保存，不再询问"));
    // The order of the texts is part of the stored value, because the index is what values()
    // returns: 双页连续 stands third and gives 2. A text put in between would shift the meaning of
    // those after it.
    addChoice(form, QStringLiteral("PageLayout"), QStringLiteral("页面布局"),
        { QStringLiteral("单页连续"), QStringLiteral("单页"), QStringLiteral("双页连续"),
            QStringLiteral("双页"), QStringLiteral("双页连续（右起）"), QStringLiteral("双页（右起）") });
    addChoice(form, QStringLiteral("ZoomMode"), QStringLiteral("缩放方式"),
        { QStringLiteral("实际大小"), QStringLiteral("适应页宽"), QStringLiteral("适应页高"),
            QStringLiteral("适应页面"), QStringLiteral("自由缩放") });
    connect(m_colour, &QPushButton::clicked, this, &KWSettingDlg::chooseColour);
    // Push buttons in a dialog are auto-default, so Enter could otherwise open the colour picker.
    m_colour->setAutoDefault(false);
    m_colour->setFixedWidth(dpiScaled(100));
    showColour();
    form->addRow(QStringLiteral("页面背景色"), m_colour);

    QHBoxLayout *buttons = newDialogButtons(this, true);
    buttons->setContentsMargins(0, dpiScaled(12), 0, 0);
    form->addRow(buttons);
    setContentWidget(content);
    // The height comes from the size hint, so this has to follow setContentWidget.
    resize(dpiScaled(460), sizeHint().height());
}

void KWSettingDlg::addChoice(
    QFormLayout *form, const QString &name, const QString &label, const QStringList &texts)
{
    auto *choice = new QComboBox;
    choice->addItems(texts);
    choice->setCurrentIndex(m_setting->value(name).toInt());
    m_choices.insert(name, choice);
    form->addRow(label, choice);
}

void KWSettingDlg::addCheck(QFormLayout *form, const QString &name, const QString &text)
{
    auto *check = new QCheckBox(text);
    check->setChecked(m_setting->value(name).toBool());
    m_checks.insert(name, check);
    form->addRow(check);
}

void KWSettingDlg::chooseColour()
{
    // A cancelled picker returns an invalid colour, and the earlier name stays.
    const QColor colour = QColorDialog::getColor(QColor(m_colourName), this, QStringLiteral("页面背景色"));
    if (colour.isValid())
        m_colourName = colour.name();
    showColour();
}

void KWSettingDlg::showColour()
{
    const int width = dpiScaled(60), height = dpiScaled(14);
    QPixmap sample(width, height);
    sample.fill(QColor(m_colourName));
    m_colour->setIcon(sample);
    // Without this the style's smaller default icon size would shrink the sample.
    m_colour->setIconSize(sample.size());
}

// Holds an int for each choice, a bool for each check box and the colour as text, under the names
// the settings use. Untouched rows are included too; KWSetting::setValue stays silent on values
// equal to its own.
QVariantMap KWSettingDlg::values() const
{
    QVariantMap values{ { pageBackground, m_colourName } };
    for (auto choice = m_choices.begin(); choice != m_choices.end(); ++choice)
        values.insert(choice.key(), choice.value()->currentIndex());
    for (auto check = m_checks.begin(); check != m_checks.end(); ++check)
        values.insert(check.key(), check.value()->isChecked());
    return values;
}

QString KWSettingDlg::provider() const { return m_provider->currentText(); }

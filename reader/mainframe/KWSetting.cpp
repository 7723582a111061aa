/*
 * Keeps a fixed set of named settings, each with the type of its start value. One constructor
 * fills the map from the table, the other copies what another settings object holds at that
 * moment, so later changes in one do not reach the other. setValue changes entries but adds none,
 * so a new setting needs a line in the table.
 */
#include "reader/mainframe/KWSetting.h"

#include <QStringList>

#include "ui/view/IKWDocViewScene.h"

static const QMap<QString, QVariant> &startValues()
{
    // The type of each literal counts: setValue converts to it, so 100 makes an int setting and
    // true a flag.
    static const QMap<QString, QVariant> values = {
        { "ToolEnabled", QVariantMap() }, // control id: 1 enabled, 2 left out
        { "RibbonXml", QVariantMap() },   // "ofd", "pdf": a definition in place of the built-in one
        { "OpenEnable", true },
        { "SaveEnable", true },
        { "SaveAsEnble", true },
        { "ExportEnable", true },
        { "ImportEnable", true },
        { "PrintEnable", true },
        { "CloseEnable", true },
        { "ExitEnable", true },
        { "SealSignEnable", true },
        { "CrossSignEnable", true },
        { "HandWriteSignEnable", true },
        { "TlScanSignEnable", true },
        { "TlKeySignEnable", true },
        { "VerifySignEnable", true },
        { "DeleteSignEnable", true },
        { "ShowDeleteSign", true },
        { "MenuBarVisible", true },
        { "ToolbarVisible", true },
        { "NavigatorVisible", true },
        { "DefaultNaviIndex", -2 }, // as the document asks
        { "SaveDocBeforeClose", false },
        { "CheckSignOnOpen", true },
        { "CeckSignOnPrint", false },
        { "ZoomPercent", 100 },
        { "PageLayout", OnePageContinuous },
        { "ZoomMode", FitWidth },
        { "FullScreen", 1 },
        { "OESProviderName", "" },
        { "PageBG", "#a0a0a0" },
        { "ShowMousePos", false },
    };
    return values;
}

KWSetting::KWSetting(QObject *parent)
    : IKWSetting(parent)
    , m_values(startValues())
{
}

KWSetting::KWSetting(IKWSetting *startValues, QObject *parent)
    : IKWSetting(parent)
{
    // The parameter hides the table function of the same name here, so the keys come from names().
    for (const QString &name : names())
        m_values.insert(name, startValues->value(name));
}

QStringList KWSetting::names() { return startValues().keys(); }

void KWSetting::setValue(const QString &name, const QVariant &value)
{
    const auto old = m_values.find(name);
    QVariant typed = value; // files and hosts hand over numbers and flags as text
    // Text "120" for ZoomPercent becomes the int 120 before it is compared, so "100" over 100
    // emits nothing. Text such as "abc" fails to convert and the old value stays.
    if (old == m_values.end() || !typed.convert(old->userType()) || typed == *old)
        return;
    *old = typed;
    // Sent after the value is stored, so a slot that calls value() reads the new one.
    emit valueChanged(name);
}

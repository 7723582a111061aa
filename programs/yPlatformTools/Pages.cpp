#include "programs/yPlatformTools/Pages.h"

#include "programs/yPlatformTools/ToolSettings.h"
#include "programs/yPlatformTools/yMarkAboutUsChildFrame.h"
#include "programs/yPlatformTools/yMarkCAChildFrame.h"
#include "programs/yPlatformTools/yMarkCheckUpdateChildFrame.h"
#include "programs/yPlatformTools/yMarkMainCfgChildFrame.h"
#include "programs/yPlatformTools/yMarkStartChildFrame.h"
#include "programs/yPlatformTools/yMarkUpdatePINChildFrame.h"
#include "programs/yPlatformTools/ySealChildFrame.h"

template <class Page> static ChildFrame *newPage(const QString &label, const QString &name, QWidget *parent)
{
    return new Page(label, name, parent);
}

static const ToolPage pages[] = {
    { "ymarkhome", "开始", newPage<yMarkStartChildFrame> },
    { "ycaassistant", "CA 证书", newPage<yMarkCAChildFrame> },
    { "yseal", "印章查看", newPage<ySealChildFrame> },
    { "yupdatepin", "修改密码", newPage<yMarkUpdatePINChildFrame> },
    { "ymaincfg", "常规设置", newPage<yMarkMainCfgChildFrame> },
    { "yaboutus", "关于我们", newPage<yMarkAboutUsChildFrame> },
    { "ycheckversion", "检查更新", newPage<yMarkCheckUpdateChildFrame> },
};

static QString s_argument;

QString pageArgument() { return s_argument; }
void setPageArgument(const QString &argument) { s_argument = argument; }

static bool isChosen(const QLatin1String &name)
{
    const QLatin1String seals("yseal"), start("ymarkhome");
    if (s_argument == seals)
        return name == seals;
    return name != start
        || (s_argument != QLatin1String("ymaincfg")
            && installedSetting("Global", "OnlyyPlatform") == QLatin1String("0"));
}

QList<ToolPage> chosenPages()
{
    QList<ToolPage> chosen;
    for (const ToolPage &page : pages) {
        if (isChosen(QLatin1String(page.name)))
            chosen.append(page);
    }
    return chosen;
}

QString firstPage()
{
    const bool byReader = s_argument == QLatin1String("ymaincfg");
    if (byReader || s_argument == QLatin1String("CAAssistant"))
        return QStringLiteral("ycaassistant");
    const QList<ToolPage> chosen = chosenPages();
    return chosen.isEmpty() ? QString() : QString::fromLatin1(chosen.first().name);
}

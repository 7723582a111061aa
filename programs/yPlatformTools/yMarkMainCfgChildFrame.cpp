#include "programs/yPlatformTools/yMarkMainCfgChildFrame.h"

#include <QComboBox>
#include <QFormLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>

#include "base/KWXmlConfig.h"
#include "programs/yPlatformTools/MessageBox.h"
#include "programs/yPlatformTools/PageParts.h"
#include "programs/yPlatformTools/Pages.h"
#include "programs/yPlatformTools/PlatformClient.h"
#include "ui/widgets/KWLongWork.h"
#include "ui/widgets/KWTools.h"
#include "ui/widgets/TextColours.h"

static const QString boxTitle = QStringLiteral("提示信息");

static QString userSetting(const char *key)
{
    return QString::fromStdString(platformSettings().value("Global", key)).trimmed();
}

yMarkMainCfgChildFrame::yMarkMainCfgChildFrame(const QString &label, const QString &name, QWidget *parent)
    : ChildFrame(label, name, parent)
    , m_scheme(new QComboBox)
    , m_server(new QLineEdit)
    , m_hint(new QLabel(QStringLiteral("服务器地址测试通过后将自动保存")))
    , m_state(new QLabel)
{
    auto *form = new QFormLayout;
    form->setHorizontalSpacing(dpiScaled(10));
    form->setVerticalSpacing(dpiScaled(20));
    form->setLabelAlignment(Qt::AlignRight | Qt::AlignVCenter);
    form->addRow(QStringLiteral("印章来源："), newSource("QCBSealSource", "SourceSeal"));
    form->addRow(QStringLiteral("证书来源："), newSource("QCBCertSource", "SourceCert"));
    form->addRow(QStringLiteral("服务器地址："), newServerRow());
    form->addRow(QString(), newHint());

    auto *rows = new QVBoxLayout(this);
    rows->setContentsMargins(dpiScaled(20), dpiScaled(10), dpiScaled(40), dpiScaled(10));
    rows->setSpacing(dpiScaled(20));
    rows->addWidget(newHeading(QStringLiteral("常规设置")));
    rows->addLayout(form);
    rows->addSpacing(dpiScaled(10));
    rows->addWidget(newHeading(QStringLiteral("插件服务")));
    rows->addLayout(newServiceRow());
    rows->addStretch(1);

    showServer(userSetting("Server"));
    m_initialServer = m_scheme->currentText() + m_server->text();
    const int periodMs = 5000;
    connect(&m_poll, &QTimer::timeout, this, &yMarkMainCfgChildFrame::CheckPluginsServer);
    m_poll.start(periodMs);
    CheckPluginsServer();
}

QComboBox *yMarkMainCfgChildFrame::newSource(const char *name, const char *key)
{
    const QStringList names{ QStringLiteral("自动"), QStringLiteral("UKey"), QStringLiteral("服务器") };
    auto *source = new QComboBox;
    source->setObjectName(QString::fromLatin1(name));
    source->addItems(names);
    source->setCurrentIndex(platformSource(key));
    connect(source, qOverload<int>(&QComboBox::activated), this, [=](int index) {
        if (index == platformSource(key))
            return;
        if (keep(key, QString::number(index)))
            hintAtReader(QStringLiteral("检测到设置更改，请重启阅读器"));
        else
            source->setCurrentIndex(platformSource(key));
    });
    return source;
}

QHBoxLayout *yMarkMainCfgChildFrame::newServerRow()
{
    m_scheme->setObjectName(QStringLiteral("QCBSevericeURL"));
    m_scheme->addItems({ QStringLiteral("http://"), QStringLiteral("https://") });
    m_server->setObjectName(QStringLiteral("QLEServiceURL"));
    m_server->setPlaceholderText(QStringLiteral("seal.example.com:8443"));
    auto *test = new QPushButton(QStringLiteral("测试"));
    test->setObjectName(QStringLiteral("MainCfgTestButton"));
    connect(test, &QPushButton::clicked, this, &yMarkMainCfgChildFrame::testServer);
    connect(m_server, &QLineEdit::returnPressed, this, &yMarkMainCfgChildFrame::testServer);
    auto *row = new QHBoxLayout;
    row->setSpacing(dpiScaled(8));
    row->addWidget(m_scheme);
    row->addWidget(m_server, 1);
    row->addWidget(test);
    return row;
}

QHBoxLayout *yMarkMainCfgChildFrame::newHint()
{
    const QString picture = themeFile(QStringLiteral("MessageBox/information.svg"));
    auto *mark = new QLabel;
    mark->setPixmap(svgPixmap(picture, dpiScaled(14), dpiScaled(14)));
    setTextColour(m_hint, quietText);
    auto *row = new QHBoxLayout;
    row->setSpacing(dpiScaled(6));
    row->addWidget(mark);
    row->addWidget(m_hint, 1);
    return row;
}

QHBoxLayout *yMarkMainCfgChildFrame::newServiceRow()
{
    m_state->setObjectName(QStringLiteral("StateLabel"));
    auto *restart = new QPushButton(QStringLiteral("重启"));
    restart->setObjectName(QStringLiteral("MainCfgRestartButton"));
    connect(restart, &QPushButton::clicked, this, &yMarkMainCfgChildFrame::restartService);
    auto *row = new QHBoxLayout;
    row->setSpacing(dpiScaled(20));
    row->addWidget(m_state);
    row->addWidget(restart);
    row->addStretch(1);
    return row;
}

// ---- the seal server ----

void yMarkMainCfgChildFrame::showServer(const QString &address)
{
    const QString end = QStringLiteral("://");
    const int schemeLength = address.indexOf(end);
    const bool isSecure = schemeLength <= 0 || address.startsWith(QLatin1String("https://"));
    m_scheme->setCurrentIndex(isSecure ? 1 : 0);
    m_server->setText(schemeLength > 0 ? address.mid(schemeLength + end.size()) : address);
}

void yMarkMainCfgChildFrame::testServer()
{
    const QString entered = m_server->text().trimmed();
    if (entered.contains(QLatin1String("://"))) // a whole address was pasted
        showServer(entered);
    const QString address = m_server->text().trimmed(), url = m_scheme->currentText() + address;
    if (address.isEmpty())
        return showProblem(QStringLiteral("服务器地址不能为空"));
    int failure = 0;
    doLongWork(this, QStringLiteral("正在测试服务器……"), [&] { failure = TestSealSvr(url); });
    if (failure != 0)
        return showProblem(QStringLiteral("服务器地址测试失败"));
    if (!keep("Server", url))
        return;
    MessageBox::ShowSuccessBox(this, boxTitle, QStringLiteral("服务器地址测试成功"));
    if (url != m_initialServer)
        hintAtReader(QStringLiteral("服务器地址设置成功，请重启阅读器"));
}

bool yMarkMainCfgChildFrame::keep(const char *key, const QString &value)
{
    const bool kept = platformSettings().setValue("Global", key, value.toStdString()) == KWXmlConfig::NoError;
    if (!kept)
        showProblem(QStringLiteral("设置保存失败"));
    return kept;
}

void yMarkMainCfgChildFrame::showProblem(const QString &text)
{
    MessageBox::ShowErrorBox(this, boxTitle, text);
}

// It read the settings when it started, and then started this program.
void yMarkMainCfgChildFrame::hintAtReader(const QString &hint)
{
    if (pageArgument() != QLatin1String("ymaincfg"))
        return;
    m_hint->setText(hint);
    setTextColour(m_hint, doubtText);
}

// ---- the local service ----

// One that hangs answers late or never: the window doesn't wait for it.
void yMarkMainCfgChildFrame::CheckPluginsServer()
{
    m_question = std::async(std::launch::async, [this] {
        const char *state = isPlatformServiceRunning() ? "正在运行"
            : isPlatformPortTaken()                    ? "已停止，端口被本机的其他用户占用"
                                                       : "已停止";
        QMetaObject::invokeMethod(this, [this, state] { showState(state); });
    });
}

void yMarkMainCfgChildFrame::showState(const char *state)
{
    m_state->setText(QStringLiteral("服务状态：") + QString::fromUtf8(state));
}

void yMarkMainCfgChildFrame::restartService()
{
    showState(restartPlatformService(this) ? "正在重启" : "已停止");
    m_poll.start(); // the new one gets a whole period to come up
}

// softseal [--store <folder>] [description.json]: makes a store for the soft seal.
// The PIN is asked for on the terminal, or is the first line of standard input.
#include <cstdio>

#include <termios.h>
#include <unistd.h>

#include <QFileInfo>
#include <QGuiApplication>

#include "base/KWSecret.h"
#include "crypto/seal_standard.h"
#include "platform/softseal/SoftStore.h"
#include "platform/pictures/StoreMaker.h"

static QByteArray readLine()
{
    QByteArray line;
    line.reserve(128); // so that no copy stays behind
    for (char c; read(STDIN_FILENO, &c, 1) == 1 && c != '\n' && line.size() < 127;)
        line.append(c);
    if (line.endsWith('\r'))
        line.chop(1);
    return line;
}

static QByteArray askHidden(const char *question)
{
    fputs(question, stderr);
    termios shown{};
    tcgetattr(STDIN_FILENO, &shown);
    termios hidden = shown;
    hidden.c_lflag &= ~tcflag_t(ECHO);
    tcsetattr(STDIN_FILENO, TCSAFLUSH, &hidden);
    const QByteArray line = readLine();
    tcsetattr(STDIN_FILENO, TCSAFLUSH, &shown);
    fputs("\n", stderr);
    return line;
}

static QString usage()
{
    QString text = QString::fromUtf8(R"(用法：softseal [--store 文件夹] [描述.json]
描述的例子（省略 image 时画一个圆形公章，省略日期时从现在起有效十年）：
{"subjects":[{"id":"UK00000001","name":"测试用户","orgName":"测试单位","type":"1","seals":[
  {"esID":"1001","name":"测试单位公章","sealDataType":"3","width":40,"height":40,"image":"a.png",
   "from":"2024-01-01 00:00:00","to":"2034-01-01 00:00:00"}]}]}
type：1 密钥，2 账号；sealDataType：1 图片)");
    for (const seal_standard &standard : seal_standards())
        text += QStringLiteral("，%1 %2").arg(standard.kind).arg(QString::fromLatin1(standard.name));
    return text;
}

static int fail(const QString &reason)
{
    fprintf(stderr, "softseal: %s\n", reason.toUtf8().constData());
    return 1;
}

int main(int argc, char **argv)
{
    qputenv("QT_QPA_PLATFORM", "offscreen"); // seals are drawn, but nothing is shown
    const QGuiApplication app(argc, argv);
    QStringList arguments = QGuiApplication::arguments().mid(1);
    StoreRequest request;
    request.store = SoftStore::defaultPath();
    if (arguments.size() > 1 && arguments[0] == QStringLiteral("--store")) {
        request.store = arguments[1];
        arguments = arguments.mid(2);
    }
    if (arguments.size() > 1 || (!arguments.isEmpty() && arguments[0].startsWith('-')))
        return fail(usage());
    if (!arguments.isEmpty()) {
        QFile file(arguments[0]);
        if (!file.open(QIODevice::ReadOnly))
            return fail(QStringLiteral("无法读取 %1").arg(arguments[0]));
        request.description = file.readAll();
        request.pictures = QFileInfo(file).path();
    }
    if (SoftStore(request.store).exists())
        return fail(QStringLiteral("%1 已有印章库，未作改动").arg(request.store));

    if (isatty(STDIN_FILENO)) {
        request.pin = askHidden("钥匙密码：");
        QByteArray again = askHidden("再次输入钥匙密码：");
        const bool same = again == request.pin;
        wipeSecret(&again);
        if (!same)
            return fail(QStringLiteral("两次输入的钥匙密码不一致"));
    } else
        request.pin = readLine();
    QStringList lines;
    QString error;
    const bool made = makeStore(request, &lines, &error);
    wipeSecret(&request.pin);
    if (!made)
        return fail(error);
    printf("%s\n%s\n", qUtf8Printable(request.store), qUtf8Printable(lines.join('\n')));
    return 0;
}

#include "platform/service/ComponentRunner.h"

#include <csignal>
#include <fcntl.h>
#include <poll.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

#include <QFile>
#include <QFileInfo>
#include <QUuid>

#include "base/KWPaths.h"
#include "base/KWSecret.h"
#include "base/SubProcess.h"

static const int FarewellMs = 2000; // for the child to end by itself, and then for its clean-up

// Only these run, whatever a caller asks for.
static const struct {
    const char *program;
    const char *unit; // its name in requests
} components[] = {
    { "yUserLogin", "yUserLogin" },
    { "ySealCrossPageSet", "ymSealCrossPageWndSet" },
    { "yHandwriting", "yHandwriting" },
    { "PagewellPrinter", "PagewellPrinter" },
};

// Callers may name a path, also one of another system.
static QString programOf(const QString &name)
{
    const QString bare = QFileInfo(QString(name).replace('\\', '/')).completeBaseName();
    for (const auto &component : components) {
        if (bare == QLatin1String(component.program) || bare == QLatin1String(component.unit))
            return getProgramPath(QLatin1String(component.program));
    }
    return {};
}

static pid_t startChild(const QString &program, const QByteArray &channel)
{
    const QByteArray path = QFile::encodeName(program);
    const pid_t parent = getpid(), child = fork();
    if (child != 0)
        return child;
    prctl(PR_SET_PDEATHSIG, SIGTERM); // no window stays that nobody listens to
    if (getppid() == parent) {
        dup2(STDERR_FILENO, STDOUT_FILENO); // what it prints is no reply
        dup2(open("/dev/null", O_RDONLY | O_CLOEXEC), STDIN_FILENO);
        execl(path.constData(), path.constData(), "-child", "-pipe", channel.constData(), nullptr);
    }
    _exit(127);
}

// Nobody waits for it, so its number stays its own as long as this process lives.
static bool hasEnded(pid_t child, int timeoutMs)
{
    for (int waited = 0;; waited += 20) {
        siginfo_t info = {};
        if (waitid(P_PID, id_t(child), &info, WEXITED | WNOHANG | WNOWAIT) != 0 || info.si_pid != 0)
            return true;
        if (waited >= timeoutMs)
            return false;
        usleep(20 * 1000);
    }
}

static void endChild(pid_t child)
{
    for (int signal : { SIGTERM, SIGKILL }) {
        if (!hasEnded(child, FarewellMs))
            kill(child, signal);
    }
}

// Nobody wants the reply any more when the other end of standard output is gone.
static void endWithCaller(pid_t child)
{
    std::thread([child] {
        pollfd caller = { STDOUT_FILENO, 0, 0 };
        while (poll(&caller, 1, -1) < 0) { }
        kill(child, SIGTERM);
    }).detach();
}

static QByteArray readRequest()
{
    QFile input;
    return input.open(STDIN_FILENO, QIODevice::ReadOnly) ? input.readAll() : QByteArray();
}

static bool writeReply(const QByteArray &reply)
{
    QFile output;
    return output.open(STDOUT_FILENO, QIODevice::WriteOnly) && output.write(reply) == reply.size()
        && output.flush();
}

int runComponentProgram(const QString &name)
{
    const QString program = programOf(name);
    const KWSecret request(readRequest());
    const QByteArray channel = "run-" + QUuid::createUuid().toByteArray(QUuid::Id128);
    SubProcessServer server("-pipe", channel);
    if (program.isEmpty() || !server.start())
        return 1;
    const pid_t child = startChild(program, channel);
    if (child < 0)
        return 1;
    signal(SIGPIPE, SIG_IGN);
    server.setChild(child);
    endWithCaller(child);
    QByteArray reply;
    const bool answered = server.write(request.bytes()) >= 0 && server.read(&reply) >= 0;
    server.stop(); // a child that reads on learns it
    endChild(child);
    const bool delivered = answered && writeReply(reply);
    wipeSecret(&reply);
    return delivered ? 0 : 1;
}

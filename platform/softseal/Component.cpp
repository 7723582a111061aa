/*
 * Runs a component in a separate yPlatform process and reads what its window replied.
 * runComponent() sends the request over a socket pair, collects the reply until the other end
 * closes, then waits for the process. readReply() lifts the secrets out of that reply before it is
 * parsed, and wipes the reply itself.
 */
#include "platform/softseal/Component.h"

#include <csignal>
#include <spawn.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <QFile>

#include "base/CJsonObject.h"
#include "base/KWPaths.h"
#include "base/KWSecret.h"
#include "base/UnixSocket.h"
#include "platform/softseal/ErrorText.h"

// yPlatform with `socket` as its standard input and output. The caller may be any program, with or without
// Qt.
static pid_t startRunner(const QByteArray &name, int socket)
{
    QByteArray program = QFile::encodeName(getProgramPath(QStringLiteral("yPlatform")));
    QByteArray run = "-run", component = name;
    char *const arguments[] = { program.data(), run.data(), component.data(), nullptr };
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    // The duplicates lose the close-on-exec flag that the pair was made with, so the runner keeps
    // these two and nothing else of it.
    posix_spawn_file_actions_adddup2(&actions, socket, STDIN_FILENO);
    posix_spawn_file_actions_adddup2(&actions, socket, STDOUT_FILENO);
    pid_t runner = -1;
    if (posix_spawn(&runner, program.constData(), &actions, nullptr, arguments, environ) != 0)
        runner = -1;
    posix_spawn_file_actions_destroy(&actions);
    return runner;
}

int runComponent(const QByteArray &name, const QByteArray &request, QByteArray *reply)
{
    const QByteArray platform = qgetenv("QT_QPA_PLATFORM");
    int ends[2]; // secrets go through it alone
    // On these Qt platforms no window can be seen, so nobody could answer.
    if (platform.startsWith("offscreen") || platform.startsWith("minimal")
        || socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0)
        return SoftWrongPin;
    const pid_t runner = startRunner(name, ends[1]);
    // While this process held a copy of that end, recv() below would never see the end of the
    // reply.
    close(ends[1]);
    reply->clear();
    if (runner > 0 && UnixSocket::sendAll(ends[0], request.constData(), request.size())) {
        // The runner reads its input to the end before it starts the component; this gives it that
        // end and leaves the way back open.
        shutdown(ends[0], SHUT_WR);
        char piece[65536];
        ssize_t count = 0;
        do { // the user takes his time
            count = recv(ends[0], piece, sizeof piece, 0);
            reply->append(piece, int(qMax<ssize_t>(count, 0)));
        } while (count > 0 || (count < 0 && errno == EINTR));
        explicit_bzero(piece, sizeof piece);
    }
    // Closed before the wait: after a failed send the runner may still be reading, and it learns
    // here that nothing more comes.
    close(ends[0]);
    int status = 0;
    while (runner > 0 && waitpid(runner, &status, 0) < 0 && errno == EINTR) { }
    // Looked at before the reply, so a runner ended this way counts as cancelled even if bytes had
    // come.
    if (WIFSIGNALED(status) && WTERMSIG(status) == SIGTERM) // whoever waits here has given up
        return SoftCancelled;
    return reply->isEmpty() ? SoftWrongPin : SoftOk;
}

// Takes a text out of JSON in place: a parser would leave copies of it behind. Empty without the key.
static QByteArray takeSecret(QByteArray *json, const char *key)
{
    QByteArray secret;
    const int name = json->indexOf('"' + QByteArray(key) + '"');
    // Without the key, i starts at the end and the result is empty, as it is for a value that is
    // no string.
    int i = name < 0 ? json->size() : json->indexOf(':', name) + 1;
    while (i < json->size() && isspace(uchar(json->at(i))))
        ++i;
    if (i >= json->size() || json->at(i) != '"')
        return secret;
    secret.reserve(json->size()); // growing leaves copies, too
    for (++i; i < json->size() && json->at(i) != '"'; ++i) {
        // The backslash is blanked and the next character taken as it stands, so a\"b gives a"b
        // and the quote does not end the text. Blanks keep the JSON valid and its length the same.
        if (json->at(i) == '\\' && i + 1 < json->size())
            (*json)[i++] = ' ';
        secret.append(json->at(i));
        (*json)[i] = ' ';
    }
    return secret;
}

int readReply(QByteArray *reply, ComponentReply *out)
{
    // Both must be taken before Parse(), because toStdString() and the parser copy all that is
    // left in the reply.
    QByteArray password = takeSecret(reply, "Password"), pin = takeSecret(reply, "PIN");
    out->pin = password.isEmpty() ? pin : password; // each window has its own words
    // With no password the PIN is the one handed out, and the caller still needs it.
    if (!password.isEmpty())
        wipeSecret(&pin);
    neb::CJsonObject json;
    const bool readable = json.Parse(reply->toStdString());
    wipeSecret(reply);
    // Readable JSON with another operation means that the user did not confirm; unreadable JSON
    // counts as a failure.
    if (!readable || json("Operation") != "Determine")
        return readable ? SoftCancelled : SoftWrongPin;
    const auto text = [&json](const char *key) { return QByteArray::fromStdString(json(key)); };
    out->subjectId = text("ID") + text("SubjectID");
    out->picture = QByteArray::fromBase64(text("imageData"));
    // A missing or malformed size becomes 0.
    out->widthMM = text("width").toInt();
    out->heightMM = text("height").toInt();
    return SoftOk;
}

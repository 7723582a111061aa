// The seal provider, called as the reader and the engine call it.
#ifndef TESTS_PLATFORM_PROVIDER_H
#define TESTS_PLATFORM_PROVIDER_H

#include <QByteArray>
#include <QObject>

#include "engine/table/oes_entries.h"

static const char testPin[] = "246810";

const ofd_sign_interface &provider(); // loaded from the built tree

// The two calls of an entry with one answer. Empty when refused, and then code tells why.
template <typename Call> QByteArray ask(const Call &call, int *code = nullptr)
{
    int length = 0;
    int result = call(nullptr, &length);
    QByteArray data(length + 1, '\0');
    if (result == 0)
        result = call(reinterpret_cast<unsigned char *>(data.data()), &length);
    data.truncate(result == 0 ? length : 0);
    if (code)
        *code = result;
    return data;
}

#define IN(data) reinterpret_cast<const unsigned char *>((data).constData()), (data).size()

QByteArray sealOf(const QByteArray &id);
void logIn();
QByteArray signWith(const QByteArray &sealId, const QByteArray &digest, const QByteArray &property = "{}",
    const QByteArray &time = {});
int verify(const QByteArray &seal, const QByteArray &digest, const QByteArray &signedValue);

// The plug-in through which other programs reach a provider. They call it by name, and it answers in JSON.
QObject *oesPlugin(bool fresh = false);
inline const char *plain(const char *text) { return text; }
inline const char *plain(const QByteArray &text) { return text.constData(); }
inline int plain(int number) { return number; }
inline qulonglong plain(qulonglong number) { return number; }
inline QGenericArgument argument(const char *const &text) { return { "char*", &text }; }
inline QGenericArgument argument(const int &number) { return { "int", &number }; }
inline QGenericArgument argument(const qulonglong &number) { return { "qulonglong", &number }; }
template <typename... Plain> QByteArray callPlainly(const char *name, Plain... arguments)
{
    char *answer = nullptr;
    const QReturnArgument<char *> result("char*", answer);
    const bool called = QMetaObject::invokeMethod(
        oesPlugin(), name, Qt::DirectConnection, result, argument(arguments)...);
    return called ? answer : "no such operation";
}
template <typename... Arguments> QByteArray callOes(const char *name, const Arguments &...arguments)
{
    return callPlainly(name, plain(arguments)...);
}

// Runs openssl; its output, or "failed: " and what it said.
QByteArray openssl(const QByteArray &arguments, const QByteArray &input = {});

#endif

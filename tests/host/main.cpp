// Another program with the reader in its window, to be looked at and driven by hand. It has a line for
// members of the control, and takes the same lines from its input:
//   OpenLocalFile ["/tmp/contract.ofd"]
//   CurPageNo
//   CurPageNo = 3
// Answers and events are printed.
#include <cstdio>
#include <unistd.h>

#include <QApplication>
#include <QJsonArray>
#include <QJsonDocument>
#include <QLabel>
#include <QLineEdit>
#include <QMetaMethod>
#include <QSocketNotifier>
#include <QVBoxLayout>

#include "automation/control/CQuorelReaderCtrl.h"

// A JSON document holds an array or an object, not a bare value, so the value is put into an
// array: 3 is printed as [3], no value as [null].
static QString shown(const QVariant &value)
{
    return QString::fromUtf8(
        QJsonDocument(QJsonArray{ QJsonValue::fromVariant(value) }).toJson(QJsonDocument::Compact));
}

// Text that is not a JSON array, the empty text too, gives an empty list.
static QVariantList valuesOf(const QString &json)
{
    return QJsonDocument::fromJson(json.toUtf8()).array().toVariantList();
}

class Host : public QWidget {
    Q_OBJECT
public:
    Host()
    {
        auto *layout = new QVBoxLayout(this);
        layout->addWidget(&m_line);
        layout->addWidget(&m_reader, 1);
        layout->addWidget(&m_said);
        connect(&m_line, &QLineEdit::returnPressed, this, [this] { run(m_line.text()); });
        const QMetaObject &type = CQuorelReaderCtrl::staticMetaObject;
        const QMetaMethod say = metaObject()->method(metaObject()->indexOfSlot("sayEvent()"));
        // Starts after the inherited methods, so only the control's own signals are connected. The
        // slot takes no arguments and therefore fits each of them.
        for (int i = type.methodOffset(); i < type.methodCount(); ++i) {
            if (type.method(i).methodType() == QMetaMethod::Signal)
                connect(&m_reader, type.method(i), this, say);
        }
    }
    // For "CurPageNo = 3" the name is CurPageNo and the rest "= 3", which becomes [ 3] and is read
    // as the value 3.
    void run(const QString &line)
    {
        const QString name = line.section(' ', 0, 0), rest = line.section(' ', 1).trimmed();
        QVariant result;
        CQuorelReaderCtrl::Status status = KWComponentObject::NoMember;
        if (rest.startsWith('='))
            status = m_reader.writeProperty(name, valuesOf('[' + rest.mid(1) + ']').value(0));
        else if (rest.isEmpty())
            status = m_reader.readProperty(name, &result);
        // A bare name may also be a method without arguments, so it is called when no such
        // property is found.
        if (status == KWComponentObject::NoMember)
            status = m_reader.call(name, valuesOf(rest), &result);
        say(QStringLiteral("%1: %2 %3").arg(name).arg(status).arg(shown(result)));
    }

private slots:
    // The index is valid only while a signal is being delivered to this slot.
    void sayEvent() { say(QString::fromLatin1(m_reader.metaObject()->method(senderSignalIndex()).name())); }

private:
    void say(const QString &text)
    {
        m_said.setText(text.left(100));
        printf("%s\n", qUtf8Printable(text));
        // Output into a pipe would otherwise wait in the buffer.
        fflush(stdout);
    }

    QLineEdit m_line;
    CQuorelReaderCtrl m_reader;
    QLabel m_said;
};

int main(int argc, char **argv)
{
    QApplication app(argc, argv);
    Host host;
    host.resize(1100, 800);
    host.show();
    QSocketNotifier input(STDIN_FILENO, QSocketNotifier::Read);
    // At the end of input stdin stays readable, so the notifier is turned off, or it would fire
    // without end.
    QObject::connect(&input, &QSocketNotifier::activated, [&] {
        char line[4096];
        if (fgets(line, sizeof line, stdin))
            host.run(QString::fromUtf8(line).trimmed());
        else
            input.setEnabled(false);
    });
    setvbuf(stdin, nullptr, _IONBF, 0); // the notifier sees what is left
    return app.exec();
}

#include "main.moc"

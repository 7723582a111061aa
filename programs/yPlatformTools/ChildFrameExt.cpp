#include "programs/yPlatformTools/ChildFrameExt.h"

#include <QDebug>
#include <QLibrary>
#include <QMetaMethod>

ChildFrameExt::ChildFrameExt(QWidget *parent)
    : ChildFrame(QString(), QString(), parent)
{
}

ChildFrameExt::~ChildFrameExt() { delete m_content; }

bool ChildFrameExt::Load(const QString &path)
{
    QLibrary library(path);
    const auto load = reinterpret_cast<QObject *(*)(QWidget *)>(library.resolve("LoadChildFrame"));
    if (!load)
        qWarning() << "no page in" << path << library.errorString();
    return load && Attach(load(parentWidget()));
}

static bool hasMethod(const QObject *object, const QByteArray &name)
{
    const QMetaObject *type = object->metaObject();
    for (int i = 0; i < type->methodCount(); ++i) {
        if (type->method(i).name() == name)
            return true;
    }
    return false;
}

bool ChildFrameExt::Attach(QObject *content)
{
    delete m_content;
    m_content = content;
    for (const char *method : { "Active", "IsActive", "GetLabel", "GetName", "OnResize" }) {
        if (!content || !hasMethod(content, method))
            return false;
    }
    return true;
}

template <typename Answer> Answer ChildFrameExt::ask(const char *method) const
{
    Answer answer{};
    if (m_content)
        QMetaObject::invokeMethod(m_content, method, Qt::DirectConnection,
            QReturnArgument<Answer>(QMetaType::typeName(qMetaTypeId<Answer>()), answer));
    return answer;
}

bool ChildFrameExt::Active(bool on)
{
    bool answer = false;
    if (m_content)
        QMetaObject::invokeMethod(
            m_content, "Active", Qt::DirectConnection, Q_RETURN_ARG(bool, answer), Q_ARG(bool, on));
    return answer;
}

bool ChildFrameExt::IsActive() const { return ask<bool>("IsActive"); }
QString ChildFrameExt::GetLabel() const { return ask<QString>("GetLabel"); }
QString ChildFrameExt::GetName() const { return ask<QString>("GetName"); }

void ChildFrameExt::OnResize()
{
    if (m_content)
        QMetaObject::invokeMethod(m_content, "OnResize", Qt::DirectConnection);
}

// What the plug-ins of the soft seal have in common.
#ifndef PLATFORM_SOFTSEAL_SOFTPLUGIN_H
#define PLATFORM_SOFTSEAL_SOFTPLUGIN_H

#include <QByteArray>

#include "base/KWSecret.h"

// Supplies the part of a plug-in interface that does not depend on its purpose: identity, version
// and lifetime. Release deletes the object, so it must come from new and its name pointers end
// with it. The answer buffer is static, one for each interface type and thread, and outlives the
// object.
template <class Interface> class SoftPlugin : public Interface {
public:
    SoftPlugin(const char *name, const char *description)
        : m_name(name)
        , m_description(description)
    {
    }

    char *GetName() override { return m_name.data(); }
    char *GetDesc() override { return m_description.data(); }
    char *GetVersion() override { return m_version.data(); }
    int Type() override { return 0; }
    int GetCapability() override { return 10; }
    int Release() override
    {
        delete this;
        return 0;
    }
    int RecycleMemory() override
    {
        // Wipes the calling thread's answer only; other threads keep theirs.
        wipeSecret(&handedOut());
        return 0;
    }

    // The plug-in's last answer to this thread.
    static QByteArray &handedOut()
    {
        static thread_local QByteArray bytes;
        return bytes;
    }

private:
    QByteArray m_name, m_description, m_version = "4.0";
};

#endif

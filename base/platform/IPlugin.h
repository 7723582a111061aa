// A plug-in of the seal platform.
#ifndef BASE_PLATFORM_IPLUGIN_H
#define BASE_PLATFORM_IPLUGIN_H

#include <QObject>

#include "base/KWExport.h"

// Texts are UTF-8. A returned pointer belongs to the plug-in and lasts until the same thread's next call.
class KW_EXPORT IPlugin : public QObject {
    Q_OBJECT
public:
    explicit IPlugin(QObject *parent = nullptr)
        : QObject(parent)
    {
    }

    virtual char *GetName() = 0; // the interface's name, by which it is found
    virtual char *GetDesc() = 0;
    virtual char *GetVersion() = 0;
    virtual int Type() = 0;
    virtual int Release() = 0;       // the object deletes itself
    virtual int RecycleMemory() = 0; // frees what it handed out
    virtual int GetCapability() = 0;
};

#endif

// A page that a library brings. It exports `extern "C" QObject *LoadChildFrame(QWidget *parent)`; its object
// has the operations of ChildFrame as invokable methods.
#ifndef PROGRAMS_YPLATFORMTOOLS_CHILDFRAMEEXT_H
#define PROGRAMS_YPLATFORMTOOLS_CHILDFRAMEEXT_H

#include <QPointer>

#include "programs/yPlatformTools/ChildFrame.h"

class ChildFrameExt : public ChildFrame {
    Q_OBJECT
public:
    explicit ChildFrameExt(QWidget *parent);
    ~ChildFrameExt() override;

    bool Load(const QString &path);
    bool Attach(QObject *content); // takes it; false when it lacks a method

    bool Active(bool on) override;
    bool IsActive() const override;
    QString GetLabel() const override;
    QString GetName() const override;
    void OnResize() override;

private:
    template <typename Answer> Answer ask(const char *method) const;

    QPointer<QObject> m_content; // when it is a widget, the parent may delete it first
};

#endif

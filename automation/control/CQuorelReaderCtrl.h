// The whole reader as a widget of another program. It runs in a program of its own, the automation server,
// which starts when the widget is first shown; until then, and without it, the widget shows its own name.
#ifndef AUTOMATION_CONTROL_CQUORELREADERCTRL_H
#define AUTOMATION_CONTROL_CQUORELREADERCTRL_H

#include <memory>

#include <QWidget>

#include "automation/component/KWComponentObject.h"

class CPluginMngr;

class KW_EXPORT CQuorelReaderCtrl : public QWidget {
    Q_OBJECT
    Q_CLASSINFO("ClassID", "{082ECC40-38F1-4E8F-82D3-216009A96686}")
    Q_CLASSINFO("InterfaceID", "{2B916F93-5CF7-4ADC-8414-15EABCEABC97}")
    Q_CLASSINFO("EventsID", "{13B1B3A1-3079-4888-9C9C-43265A76FF0F}")
public:
    // NoMember: nothing was asked, and the result stays as it was. Gone: the server has ended. NoServer: it
    // is not registered or does not start.
    using Status = KWComponentObject::Status;

    explicit CQuorelReaderCtrl(QWidget *parent = nullptr);
    ~CQuorelReaderCtrl() override; // closes the documents without saving

    // The methods and events, with their parameters. The properties stand in ControlMembers.cpp, too.
    static const KWComponentClass &type();

    // While the server works, this program's events are handled, its user's clicks and keys excepted. Who has
    // the control from kwLoadComponent invokes these three by name.
    Q_INVOKABLE KWComponentObject::Status call(
        const QString &method, const QVariantList &arguments = {}, QVariant *result = nullptr);
    Q_INVOKABLE KWComponentObject::Status readProperty(const QString &name, QVariant *value);
    Q_INVOKABLE KWComponentObject::Status writeProperty(const QString &name, const QVariant &value);

    QSize sizeHint() const override;

signals:
    void OnOpen();
    void OnSave();
    void OnSaveDone();
    void OnSaveAs();
    void OnSaveAsDone();
    void OnClose();
    void OnModifyChange();
    void OnZoomChange();
    void OnAddSignature(int index);
    void OnDelSignature(int index);
    void OnPageNoChange(const QString &status);
    void OnPrintStart();
    void OnPrintEnd();
    void OnPulginCreated(); // the server is there, and again when it is ready
    void OnFileDownloadFinished(bool success);
    void OnFileUploadFinished(bool success, const QString &response);
    void OnReaderEnded(); // with all that was not saved; a new one starts when the widget is shown again

protected:
    bool event(QEvent *event) override;
    void showEvent(QShowEvent *event) override;
    void resizeEvent(QResizeEvent *event) override;
    void focusInEvent(QFocusEvent *event) override;
    void paintEvent(QPaintEvent *event) override;

private:
    void raise(const QString &event, QVariantList arguments);

    std::unique_ptr<CPluginMngr> m_manager; // null until the widget is shown
};

#endif

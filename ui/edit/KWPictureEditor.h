// A picture that is being edited in place: its frame stays and is dragged, its
// ribbon tab is seen. Each change is in the document at once, and Escape takes
// the last one back.
#ifndef UI_EDIT_KWPICTUREEDITOR_H
#define UI_EDIT_KWPICTUREEDITOR_H

#include "ui/edit/ObjectEditor.h"

class KW_EXPORT KWPictureEditor : public ObjectEditor {
    Q_OBJECT
public:
    using ObjectEditor::ObjectEditor;

    int objectType() const override { return 1; }
    QString ribbonName() const override { return QStringLiteral("imageedit"); }
    bool begin(int page, int index, QPoint place) override;
    void end(bool keep) override;
    bool staysOpen() const override { return true; }
    void stepBegins() override;
    bool takeBackStep() override;

    // The next drag over the picture says what stays of it.
    bool isCropping() const { return m_cropping; }
    void setCropping(bool on)
    {
        m_cropping = on;
        emit croppingChanged(on);
    }

signals:
    void croppingChanged(bool on);

private:
    int m_page = 0, m_steps = 0;
    bool m_cropping = false, m_wasModified = false;
};

#endif

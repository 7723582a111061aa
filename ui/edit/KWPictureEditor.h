// A picture that is being edited in place: its frame stays and is dragged, its
// ribbon tab is seen. Each change is in the document at once.
#ifndef UI_EDIT_KWPICTUREEDITOR_H
#define UI_EDIT_KWPICTUREEDITOR_H

#include "ui/edit/ObjectEditor.h"

class KW_EXPORT KWPictureEditor : public ObjectEditor {
    Q_OBJECT
public:
    using ObjectEditor::ObjectEditor;

    int objectType() const override { return 1; }
    QString ribbonName() const override { return QStringLiteral("imageedit"); }
    bool begin(int, int index, QPoint) override { return index >= 0; }
    void end(bool) override { setCropping(false); }
    bool staysOpen() const override { return true; }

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
    bool m_cropping = false;
};

#endif

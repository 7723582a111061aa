/*
 * Declares the dialog, which keeps a starting value beside each editable field so that accept()
 * can tell what the user changed.
 */
#ifndef UI_ANNOT_ANNOTPROPSETTINGDLG_H
#define UI_ANNOT_ANNOTPROPSETTINGDLG_H

#include "document/AnnotRecords.h"
#include "ui/widgets/KWDialog.h"

class IKWDocAnnotManager;
class IKWDocViewScene;
class QDoubleSpinBox;
class QSpinBox;
class QTextEdit;
class QToolButton;

// Shows the properties of an annotation; accepting writes what was changed.
class KW_EXPORT AnnotPropSettingDlg : public KWDialog {
    Q_OBJECT
public:
    AnnotPropSettingDlg(const stAnnotProp &annot, IKWDocViewScene *view);

    void accept() override;

private:
    // Both colours are equal until the user chooses; an invalid one means that none was read.
    struct ColorButton {
        QToolButton *button = nullptr;
        QColor color, before;
    };

    IKWDocAnnotManager *annots() const;
    void showColor(const ColorButton &of);
    void choose(ColorButton *of);

    IKWDocViewScene *m_view;
    stAnnotProp m_annot;
    ColorButton m_stroke, m_fill;
    QSpinBox *m_transparency;
    QDoubleSpinBox *m_width;
    QTextEdit *m_remark;
    QString m_remarkBefore;
    // The percentage as shown, not the stored opacity.
    int m_transparencyBefore = 0;
    double m_widthBefore = 0;
};

#endif

// Puts a text on the pages that is so pale that only copies show it.
#ifndef UI_STAMP_KWANTIFAKEDIALOG_H
#define UI_STAMP_KWANTIFAKEDIALOG_H

#include "document/DocumentRecords.h"
#include "ui/widgets/KWDialog.h"

class IKWDocViewScene;
class MarkPagesRows;
class MarkPlaceRows;
class MarkPreview;
class MarkTextRows;
class QComboBox;
class QFormLayout;
class QSlider;

class KW_EXPORT KWAntiFakeDialog : public KWDialog {
    Q_OBJECT
public:
    explicit KWAntiFakeDialog(IKWDocViewScene *view);

    KWWatermarkParam mark() const; // as the user chose it
    void accept() override;        // once the mark is there

signals:
    void openTestFileClicked();

private:
    void addOpacityRow(QFormLayout *form);
    void redrawPreview();

    IKWDocViewScene *m_view;
    MarkPreview *m_preview;
    MarkTextRows *m_text;
    MarkPlaceRows *m_place;
    MarkPagesRows *m_pages;
    QComboBox *m_level, *m_kind;
    QSlider *m_transparency;
};

#endif

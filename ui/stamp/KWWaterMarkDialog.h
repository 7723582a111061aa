#ifndef UI_STAMP_KWWATERMARKDIALOG_H
#define UI_STAMP_KWWATERMARKDIALOG_H

#include "document/DocumentRecords.h"
#include "ui/widgets/KWDialog.h"

class ColorBox;
class IKWDocViewScene;
class MarkPagesRows;
class MarkPlaceRows;
class MarkPreview;
class MarkTextRows;
class QCheckBox;
class QComboBox;
class QFormLayout;
class QRadioButton;
class QSlider;
class QVBoxLayout;

// Puts a text or a picture over pages: into the document, or only for reading or printing it.
class KW_EXPORT KWWaterMarkDialog : public KWDialog {
    Q_OBJECT
public:
    explicit KWWaterMarkDialog(IKWDocViewScene *view);

    KWWatermarkParam mark() const; // as the user chose it
    void accept() override;        // once the watermark is there

private:
    struct Panel { // one of the two kinds
        QRadioButton *chosen;
        QCheckBox *tiled;
        QWidget *options;
        MarkPlaceRows *place;
    };

    QFormLayout *addPanel(QVBoxLayout *column, Panel *panel, const QString &name);
    void addTextOptions(QVBoxLayout *column);
    void addPictureOptions(QVBoxLayout *column);
    QVBoxLayout *newPreviewColumn();
    void slotLoadBtnClicked();
    void redraw();

    IKWDocViewScene *m_view;
    Panel m_text, m_image;
    MarkTextRows *m_words;
    MarkPagesRows *m_pages;
    MarkPreview *m_preview;
    ColorBox *m_color;
    QComboBox *m_scale, *m_position, *m_type;
    QSlider *m_transparency;
    QPixmap m_picture;
};

#endif

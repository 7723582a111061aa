// Puts a text on the pages that is so pale that only copies show it.
#ifndef UI_PANEL_KWANTIFAKEDIALOG_H
#define UI_PANEL_KWANTIFAKEDIALOG_H

#include "document/DocumentRecords.h"
#include "ui/widgets/KWDialog.h"

class IKWDocument;
class IKWDocViewScene;
class KWPageView;
class QComboBox;
class QFormLayout;
class QLineEdit;
class QSlider;
class QSpinBox;

class KW_EXPORT KWAntiFakeDialog : public KWDialog {
    Q_OBJECT
public:
    explicit KWAntiFakeDialog(IKWDocViewScene *view);

    KWWatermarkParam mark() const; // as the user chose it
    void accept() override;        // once the mark is there

signals:
    void openTestFileClicked();

private slots:
    void renderPage(); // in the size of the preview
    void redrawPreview();

private:
    struct Place { // along one side of the page
        QComboBox *side;
        QSpinBox *offset;
    };

    void addTextRows(QFormLayout *form);
    void addOpacityRow(QFormLayout *form);
    void addTargetRows(QFormLayout *form);
    Place addPlaceRow(QFormLayout *form, const QString &name, const QStringList &sides);
    QComboBox *newBox(const QStringList &texts, int current = 0);
    QSpinBox *newSpin(int most);

    IKWDocViewScene *m_view;
    IKWDocument *m_document;
    KWPageView *m_preview;
    QPixmap m_page;
    QComboBox *m_text, *m_font, *m_size, *m_slant, *m_level, *m_kind, *m_range;
    QSpinBox *m_angle;
    Place m_x, m_y;
    QSlider *m_transparency;
    QLineEdit *m_pages;
};

#endif

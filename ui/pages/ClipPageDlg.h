// Crops pages by margins and gives them another size. It changes the document itself.
#ifndef UI_PAGES_CLIPPAGEDLG_H
#define UI_PAGES_CLIPPAGEDLG_H

#include <memory>

#include <QImage>
#include <QPointer>
#include <QVector>

#include "ui/view/PageRenderer.h"
#include "ui/widgets/KWDialog.h"

class IKWDocument;
class IKWFixedChildFrame;
class PageChoice;
class QCheckBox;
class QComboBox;
class QDoubleSpinBox;
class QLabel;
class QRadioButton;
class QToolButton;

class KW_EXPORT ClipPageDlg : public KWDialog {
    Q_OBJECT
public:
    explicit ClipPageDlg(IKWFixedChildFrame *frame);
    ~ClipPageDlg() override;

    void setPageRange(const QString &pages); // empty: all
    void accept() override;

protected:
    bool eventFilter(QObject *watched, QEvent *event) override;

private:
    QWidget *newSettings();
    QWidget *newPreview();
    QDoubleSpinBox *newLength(const QString &name);

    QVector<int> pages() const;
    QRectF marginsPx() const; // left, top, right, bottom; all -1: each page keeps its own
    QSizeF targetSizePx(int page) const;
    QString whyNot(const QVector<int> &pages) const; // these pages cannot be cropped so; empty: they can
    void showPage(int index);
    void showMargins(); // of the page in the preview, as
    void showSize();    // its size
    void refreshPreview();
    void redrawPreview();

    IKWFixedChildFrame *m_frame;
    QPointer<IKWDocument> m_document;
    QCheckBox *m_hasMargins, *m_hasSize;
    QDoubleSpinBox *m_margins[4]; // left, top, right, bottom
    bool m_marginsTyped = false, m_sizeTyped = false;
    QRadioButton *m_fixed;
    PageChoice *m_range;
    QComboBox *m_sizes;
    QDoubleSpinBox *m_width, *m_height;

    QLabel *m_preview, *m_number, *m_size;
    QToolButton *m_buttons[4]; // first, previous, next, last
    PageRendererPointer m_renderer;
    QImage m_picture;            // of the page as it is now
    int m_page = 0, m_index = 0; // in the range
};

#endif

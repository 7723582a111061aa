// The print settings: printer, copies, paper, pages, how they lie on the sheets, and a preview of these. It
// prints nothing: KWPrintSet reads the choices. What differs between kinds of documents is what of a page can
// be left out; the subclasses offer that.
#ifndef UI_PRINT_KWABSTRACTPRINTDIALOG_H
#define UI_PRINT_KWABSTRACTPRINTDIALOG_H

#include <memory>
#include <optional>

#include <QPointer>

#include "ui/print/PreviewPicture.h"
#include "ui/print/PrintLayout.h"
#include "ui/print/Printers.h"
#include "ui/widgets/KWDialog.h"

class IKWDocument;
class QButtonGroup;
class QCheckBox;
class QComboBox;
class QGridLayout;
class QHBoxLayout;
class QLabel;
class QLineEdit;
class QPushButton;
class QRadioButton;
class QSpinBox;
class QStackedWidget;
class QVBoxLayout;

class KW_EXPORT KWAbstractPrintDialog : public KWDialog {
    Q_OBJECT
public:
    KWAbstractPrintDialog(IKWDocument *document, QWidget *parent);
    ~KWAbstractPrintDialog() override;

    void setPageInfo(int currentPage, int pageCount);
    void setCopies(int copies, bool editable);
    void setMostCopies(int copies); // that may be chosen
    // Offers only these of the installed ones; false: none is left, nothing changes.
    bool setPrinters(const QStringList &names, bool editable);
    void leaveOutFiles();                    // offers no printer that writes one
    void setPageRange(const QString &pages); // empty: as it is
    void setDoublePrint(bool on, bool editable);
    void setGrayPrint(bool on, bool editable);
    virtual void setContent(int content) = 0; // stPrintOptions::content
    virtual quint32 contentFlags() const = 0; // what is ticked, as KWPrintPageParams::flags

    // What follows goes by what the printer takes. It may be slow to say so: the window goes on meanwhile,
    // and the dialog may be gone afterwards.
    void askPrinter();
    PrintLayout layoutOfSheets() const;
    PrinterJob printerJob() const;
    quint32 printFlags() const; // contentFlags, and grey
    int dpi() const;
    QString pdfFile() const { return m_pdfFile; } // that was chosen, when a PDF file is written

    void accept() override;

public slots:
    void updatePreview();

protected:
    QWidget *contentArea() const { return m_content; } // for the subclass's boxes
    virtual bool printsAreas() const { return false; } // only the print areas of the pages
    virtual void methodChanged(int) { }                // a PrintLayout::Method
    IKWDocument *document() const { return m_document; }
    void showEvent(QShowEvent *event) override;
    void hideEvent(QHideEvent *event) override;

private:
    QWidget *newPreviewPane();
    QWidget *newSettingsPane();
    void addPrinterRows(QGridLayout *grid);
    void addPaperRows(QGridLayout *grid);
    void addRangeRows(QGridLayout *grid);
    void addMethodRows(QGridLayout *grid);
    QWidget *newSizePage();
    QWidget *newPosterPage();
    QWidget *newSeveralPage();
    template <class Widget> Widget *named(Widget *widget, const char *name);

    void onChanged();
    void onMethodChanged();
    void onPagesPerSheetChanged();
    void showProperties();
    void updatePages();
    void updateNavigation();
    void turnTo(int position);
    int step() const; // list entries that one preview shows
    int previewCount() const;
    bool printsLastPaperFirst() const;
    bool turnsOnShortEdge() const;
    QPageLayout paper() const; // that was chosen
    PrinterSheet sheet() const;
    void showPreview(const QImage &image, int request);
    void stopPreview();

    QPointer<IKWDocument> m_document;
    int m_currentPage = 1, m_pageCount = 0;
    int m_position = 0;   // of the first page shown, in the list
    QVector<int> m_pages; // in the order of printing
    QSizeF m_largest;     // that holds each of them; points
    QString m_pdfFile;
    std::optional<bool> m_shortEdge; // on which two-sided paper is turned; none: as its pages are read
    bool m_writesFiles = true;
    bool m_printerEditable = true, m_copiesEditable = true, m_doubleEditable = true;

    std::shared_ptr<PreviewThread> m_drawing; // a page may take its time
    int m_request = 0;
    PrinterFacts m_facts; // of the last printer that was asked
    bool m_asking = false;
    bool m_paperChosen = false; // by the user

    QWidget *m_content;
    QLabel *m_preview, *m_pageDesc;
    QPushButton *m_first, *m_previous, *m_next, *m_last, *m_properties, *m_ok;
    QComboBox *m_printer, *m_paper, *m_scope, *m_method, *m_scale, *m_pieces, *m_perSheet, *m_quality;
    QSpinBox *m_copies, *m_rows, *m_columns, *m_margin;
    QRadioButton *m_portrait, *m_landscape, *m_thisPage, *m_allPages, *m_somePages, *m_fit, *m_byScale;
    QLineEdit *m_range;
    QCheckBox *m_turns, *m_centred, *m_double, *m_grey, *m_reverse, *m_withMargin;
    QStackedWidget *m_methodPages;
};

// The dialog for this kind of document.
KW_EXPORT KWAbstractPrintDialog *newPrintDialog(IKWDocument *document, QWidget *parent);

#endif

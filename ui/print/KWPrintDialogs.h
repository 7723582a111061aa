// What of a page can be left out, by kind of document.
#ifndef UI_PRINT_KWPRINTDIALOGS_H
#define UI_PRINT_KWPRINTDIALOGS_H

#include "document/DocumentRecords.h"
#include "ui/print/KWAbstractPrintDialog.h"

class KW_EXPORT KWPrintPartsDialog : public KWAbstractPrintDialog {
    Q_OBJECT
public:
    KWPrintPartsDialog(IKWDocument *document, QWidget *parent);

    // 0x1 body, 0x2 annotations, 0x4 seals, 0x10 masks, 0x20 background templates; 0 changes nothing
    void setContent(int content) override;
    quint32 contentFlags() const override;

protected:
    bool printsAreas() const override;
    void methodChanged(int method) override;

private:
    QList<QCheckBox *> m_boxes;
    QCheckBox *m_areas;
    bool m_hasAreas = false;
};

class KW_EXPORT KWPrintFieldsDialog : public KWAbstractPrintDialog {
    Q_OBJECT
public:
    KWPrintFieldsDialog(IKWDocument *document, QWidget *parent);

    // 1 body, 3 with annotations, 8 form fields, 10 form fields and annotations; others change nothing
    void setContent(int content) override;
    quint32 contentFlags() const override;

private:
    QComboBox *m_what;
};

class KW_EXPORT KWPrintPictureDialog : public KWAbstractPrintDialog { // all of a picture
    Q_OBJECT
public:
    KWPrintPictureDialog(IKWDocument *document, QWidget *parent);
    void setContent(int) override { }
    quint32 contentFlags() const override { return PrintEverything; }
};

#endif

// What the dialogs that put marks on pages share: rows of a form that fill the record of a watermark, and the
// preview of the first page.
#ifndef UI_STAMP_MARKFORM_H
#define UI_STAMP_MARKFORM_H

#include <QPointer>

#include "document/DocumentRecords.h"
#include "document/IKWDocument.h"
#include "ui/stamp/KWPageView.h"

class IKWDocViewScene;
class QComboBox;
class QFormLayout;
class QLineEdit;
class QSlider;
class QSpinBox;

QFormLayout *newMarkForm();
QSlider *addTransparencyRow(QFormLayout *form); // percent

class KW_EXPORT MarkRows : public QObject { // they live as long as the parent
    Q_OBJECT
public:
    MarkRows(QFormLayout *form, QObject *parent)
        : QObject(parent)
        , m_form(form)
    {
    }
    virtual void fill(KWWatermarkParam *mark) const = 0;

signals:
    void changed();

protected:
    QComboBox *newBox(const QStringList &texts, int current = 0);
    QSpinBox *newSpin(int most, const QString &unit);
    void addRow(const QString &name, QWidget *first, QWidget *second = nullptr);

private:
    QFormLayout *m_form;
};

class KW_EXPORT MarkTextRows : public MarkRows { // words, font and size
    Q_OBJECT
public:
    MarkTextRows(QFormLayout *form, QObject *parent);
    void fill(KWWatermarkParam *mark) const override;

private:
    QComboBox *m_text, *m_font, *m_size;
};

class KW_EXPORT MarkPlaceRows : public MarkRows { // how it is turned, and where on the page
    Q_OBJECT
public:
    enum Slant { Rising, Level, Falling };
    MarkPlaceRows(QFormLayout *form, Slant slant, QObject *parent);
    void fill(KWWatermarkParam *mark) const override;

private:
    QComboBox *m_slant, *m_across, *m_down;
    QSpinBox *m_angle, *m_x, *m_y;
};

class KW_EXPORT MarkPagesRows : public MarkRows { // on which pages
    Q_OBJECT
public:
    MarkPagesRows(QFormLayout *form, QObject *parent);
    void fill(KWWatermarkParam *mark) const override;

private:
    QComboBox *m_range;
    QLineEdit *m_pages;
};

class KW_EXPORT MarkPreview : public KWPageView { // the first page with a mark, as the page will show it
    Q_OBJECT
public:
    explicit MarkPreview(IKWDocument *document);
    void setMark(const KWWatermarkParam &mark);

private:
    void fetchPage();
    void draw();

    QPointer<IKWDocument> m_document;
    KWWatermarkParam m_mark;
    QPixmap m_page;
};

enum MarkKind { WrittenMark, ShownMark, PrintedMark }; // as IKWDocWatermarkManager counts them

// Asks for the user's right to change the document, adds the mark and shows it. False: the dialog stays, and
// the user knows why.
KW_EXPORT bool addMark(QWidget *dialog, IKWDocViewScene *view, const KWWatermarkParam &mark, int kind);

#endif

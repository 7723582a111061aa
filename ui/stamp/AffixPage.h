// The pages on which a name stamp is made, one for each kind.
#ifndef UI_STAMP_AFFIXPAGE_H
#define UI_STAMP_AFFIXPAGE_H

#include <QWidget>

#include "ui/stamp/AffixEntry.h"

class KWDrawPicCtrl;
class QButtonGroup;
class QCheckBox;
class QComboBox;
class QFormLayout;
class QHBoxLayout;
class QLabel;
class QLineEdit;
class QPushButton;
class QSpinBox;
class QVBoxLayout;

class AffixPage : public QWidget { // the letters, the date and the preview, which all kinds have
    Q_OBJECT
public:
    explicit AffixPage(int affixType);

    virtual AffixEntry entry() const;
    virtual QString objection() const = 0; // empty: the stamp shows something

signals:
    void colorChosen(const QColor &color);

protected:
    QFormLayout *form() const { return m_form; }
    QVBoxLayout *top() const { return m_top; } // above the form
    void addLetterRows();                      // the last ones
    void addPlaceRow();                        // where the line stands below a picture
    QButtonGroup *addChoice(QHBoxLayout *row, const QStringList &texts);
    void updateImage();
    void resizeEvent(QResizeEvent *event) override;

private:
    QComboBox *newBox(const QStringList &texts, const QString &chosen = QString());
    void chooseColor();
    void showColor();

    const int m_type;
    QVBoxLayout *m_top;
    QFormLayout *m_form;
    QLabel *m_preview;
    QComboBox *m_font, *m_size, *m_date, *m_time;
    QPushButton *m_bold, *m_italic, *m_colorButton;
    QButtonGroup *m_place = nullptr;
    QColor m_color = Qt::black;
};

class AffixTextPage : public AffixPage {
    Q_OBJECT
public:
    AffixTextPage();
    AffixEntry entry() const override;
    QString objection() const override;

private:
    QLineEdit *m_name, *m_department;
    QButtonGroup *m_lines;
    QSpinBox *m_lineSpace, *m_fieldSpace;
};

class AffixPicturePage : public AffixPage {
    Q_OBJECT
public:
    AffixPicturePage();
    AffixEntry entry() const override;
    QString objection() const override;

private:
    QPixmap m_picture;
};

class AffixDrawingPage : public AffixPage {
    Q_OBJECT
public:
    AffixDrawingPage();
    AffixEntry entry() const override;
    QString objection() const override;

protected:
    bool eventFilter(QObject *watched, QEvent *event) override; // a stroke ended

private:
    KWDrawPicCtrl *m_pad;
};

#endif

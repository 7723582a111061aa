// The pen of the annotation tools: width, transparency and colour. It stands in a menu below the ribbon.
#ifndef UI_ANNOT_KWANNOTPANEL_H
#define UI_ANNOT_KWANNOTPANEL_H

#include <QWidget>

#include "base/KWExport.h"
#include "document/AnnotRecords.h"

class IKWMainWindow;
class QComboBox;
class QSlider;

class KW_EXPORT KWAnnotPanel : public QWidget {
    Q_OBJECT
public:
    explicit KWAnnotPanel(IKWMainWindow *window);

    // What new annotations look like, and the present user as who makes them. Annotation managers keep the
    // pointer.
    stAnnotParam *currentPen();
    void setAnnotType(int type);
    void setWidth(int width);
    void showControlsFor(int page); // 0 line, 1 colour

public slots:
    void on_selected_textcolor(int id); // 1 red, 2 black, 3 blue, 4 green, 6 asks

signals:
    void colorChosen();

protected:
    void focusInEvent(QFocusEvent *event) override;
    bool focusNextPrevChild(bool next) override;

private:
    struct Range {
        QSlider *slider;
        QComboBox *choice;
    };
    Range addRange(QWidget *page, const QString &label, int least, int step, int steps, const QString &unit);
    QWidget *makeLinePage();
    QWidget *makeColorPage();
    void setColor(const QColor &color);

    IKWMainWindow *m_window;
    stAnnotParam m_param;
    QSlider *m_width = nullptr, *m_transparency = nullptr;
    QWidget *m_pages[2];
};

#endif

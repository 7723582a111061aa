// Where the user writes his signature, for the program that asked for it or to keep it as a template.
#ifndef PROGRAMS_YHANDWRITING_HANDWRITINGWINDOW_H
#define PROGRAMS_YHANDWRITING_HANDWRITINGWINDOW_H

#include "programs/yHandwriting/yHandWritingView.h"
#include "ui/widgets/KWDialog.h"

class ColorCombox;
class QButtonGroup;
class QComboBox;
class QHBoxLayout;
class QToolButton;
class TemplateList;
struct DrawingStyle;

class HandwritingWindow : public KWDialog {
    Q_OBJECT
public:
    // Without templates, each who writes leaves nothing for the next.
    explicit HandwritingWindow(bool withTemplates = true);
    ~HandwritingWindow() override;

    static QByteArray exitReply(); // for the caller, when the user has closed the window

public slots:
    void accept() override; // leaves it open

signals:
    void written(const QByteArray &reply); // by every OK. It may hold a PIN.

protected:
    void keyPressEvent(QKeyEvent *event) override;

private:
    QHBoxLayout *newTools();
    QHBoxLayout *newButtons(bool withTemplates);
    void makeStyleFields();
    void showMode(DrawMode mode);
    void showStyle();
    DrawingStyle useStyle(); // that the fields show
    void changeStyle();
    void chooseSeal();
    void keepAsTemplate();
    void loadTemplate(const QString &name);
    bool tell(const char *text, bool question = false);
    void askForWriting(const char *text);

    yHandWritingView *m_view;
    QButtonGroup *m_tools;
    ColorCombox *m_color;
    QComboBox *m_penWidth, *m_fontFamily, *m_fontSize;
    QVector<QToolButton *> m_fontStyles; // bold, italic, underline, strike-out
    TemplateList *m_templates;
    QString m_subject, m_pin, m_keyOrAccount; // whose seal was chosen
};

#endif

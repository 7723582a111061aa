// Covers a window while something runs: a turning ring, what is done, and a way to stop it.
#ifndef UI_WIDGETS_KWBUSYMARK_H
#define UI_WIDGETS_KWBUSYMARK_H

#include <QApplication>
#include <QBasicTimer>
#include <QKeySequence>
#include <QPointer>
#include <QVector>
#include <QWidget>

#include "base/KWExport.h"

class QLabel;
class QPushButton;
class TypedAhead;

class KW_EXPORT KWBusyMark : public QWidget {
    Q_OBJECT
public:
    // The owner sets its geometry; a mark that covers its parent goes on to do so.
    KWBusyMark(const QString &text, QWidget *parent);
    ~KWBusyMark() override;

    void setText(const QString &text);
    void setCancelVisible(bool visible);
    // As long as the user has before him what it covers, he can only stop what runs: by the button or by
    // Escape. What he types may wait for its end; clicks never do, or they would hit what he does not see.
    // A question that has come since then, over the dialog `before`, he answers.
    void holdInput(bool typingWaits, QWidget *before = QApplication::activeModalWidget());
    void letLeave() { m_mayLeave = true; }                 // for another tab, or to close the window
    bool missedRelease() const { return m_missedRelease; } // of the mouse, elsewhere since then

signals:
    void cancelBtnClicked();

protected:
    void paintEvent(QPaintEvent *event) override;
    void resizeEvent(QResizeEvent *event) override;
    void showEvent(QShowEvent *event) override;
    void hideEvent(QHideEvent *event) override;
    void timerEvent(QTimerEvent *event) override;
    bool eventFilter(QObject *watched, QEvent *event) override;

private:
    QRect ringRect() const;
    bool refuses(QObject *watched, QEvent *event);
    bool isAsked(const QWidget *widget) const;
    bool leadsAway(const QWidget *widget, bool closes) const;
    bool leadsToAnotherTab(const QVector<QKeySequence> &keys) const;
    bool keep(QObject *watched, QEvent *event);

    QLabel *m_text;
    QPushButton *m_cancel;
    QBasicTimer m_timer;
    int m_angle = 0;
    bool m_holdsInput = false, m_typingWaits = false, m_mayLeave = false, m_missedRelease = false;
    QPointer<QWidget> m_before;
    QPointer<TypedAhead> m_typed;
};

#endif

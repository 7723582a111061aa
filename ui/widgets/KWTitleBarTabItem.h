// One tab of the strip in the title bar.
#ifndef UI_WIDGETS_KWTITLEBARTABITEM_H
#define UI_WIDGETS_KWTITLEBARTABITEM_H

#include <QWidget>

#include "base/KWExport.h"

// Flags: 1 the document has a permission password, 2 it is protected; either shows a lock.
class KW_EXPORT KWTitleBarTabItem : public QWidget {
    Q_OBJECT
public:
    explicit KWTitleBarTabItem(QWidget *parent = nullptr);

    QWidget *frame() const { return m_frame; }
    // Only kept for the caller: the tab neither owns the frame nor notices its deletion.
    void setFrame(QWidget *frame) { m_frame = frame; }
    QString text() const { return m_text; }
    void setText(const QString &text);
    void setTips(const QString &tips);
    int flags() const { return m_flags; }
    // The bits are joined to those already set: adding 2 to 1 gives 3, and removing 1 again leaves
    // 2, so the lock stays.
    void addFlags(int flags);
    void removeFlags(int flags);
    bool isModified() const { return m_modified; }
    void setModified(bool modified);
    void setClosable(bool closable); // true at first; the home tab is not
    void setCurrent(bool current);
    bool isCurrent() const { return m_current; }

    QSize sizeHint() const override;

signals:
    // Sent when the left button goes down outside the cross, without waiting for the release.
    void pressed();
    void closeClicked();
    // Sent when the right button is released; the place is in screen coordinates, ready for a
    // popup.
    void menuRequested(const QPoint &globalPos);

protected:
    void paintEvent(QPaintEvent *event) override;
    void mousePressEvent(QMouseEvent *event) override;
    void mouseMoveEvent(QMouseEvent *event) override;
    void mouseReleaseEvent(QMouseEvent *event) override;
    void enterEvent(QEvent *event) override;
    void leaveEvent(QEvent *event) override;
    void changeEvent(QEvent *event) override;

private:
    QRect closeRect() const;

    QWidget *m_frame = nullptr;
    QString m_text;
    int m_flags = 0;
    bool m_modified = false;
    bool m_closable = true;
    bool m_current = false;
    bool m_hovered = false;
    // Follows the moves of the mouse; paintEvent() uses it only while the cross shows.
    bool m_closeHovered = false;
    // Set by a left press on the cross and cleared by the next release. The middle button closes
    // without it.
    bool m_closePressed = false;
};

#endif

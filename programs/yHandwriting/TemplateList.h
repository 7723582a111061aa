// The kept drawings, in a list that opens over a button.
#ifndef PROGRAMS_YHANDWRITING_TEMPLATELIST_H
#define PROGRAMS_YHANDWRITING_TEMPLATELIST_H

#include <QFrame>

class QLabel;
class QListWidget;

class TemplateList : public QFrame {
    Q_OBJECT
public:
    explicit TemplateList(QWidget *parent);

    void openOver(const QWidget *button);

signals:
    void chosen(const QString &name);

private:
    void fill();
    void addRow(const QString &name, const QImage &thumbnail);

    QListWidget *m_rows;
    QLabel *m_none;
};

#endif

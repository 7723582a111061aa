// Shows one certificate, which the caller, a file dialog or a dropped file gives it.
#ifndef PROGRAMS_YCERTVIEW_CERTIFICATEWINDOW_H
#define PROGRAMS_YCERTVIEW_CERTIFICATEWINDOW_H

#include "programs/yCertView/CertificateRows.h"
#include "ui/widgets/KWDialog.h"

class QLabel;
class QPlainTextEdit;
class QPushButton;
class QStackedWidget;
class QTableWidget;

class CertificateWindow : public KWDialog {
    Q_OBJECT
public:
    CertificateWindow();

    void openFile(const QString &path);
    void showCertificate(const QByteArray &content); // DER, PEM or Base64; tells the user what is none

protected:
    void dragEnterEvent(QDragEnterEvent *event) override;
    void dropEvent(QDropEvent *event) override;

private:
    QWidget *newStartPage();
    QWidget *newGeneralTab();
    QWidget *newDetailsTab();
    void chooseFile();
    void exportCertificate();
    void showDetail(int row);

    QByteArray m_der;
    QVector<CertificateRow> m_rows;
    QStackedWidget *m_pages; // without a certificate, with one
    QLabel *m_subject, *m_issuer, *m_validity;
    QTableWidget *m_table;
    QPlainTextEdit *m_detail;
    QPushButton *m_export;
};

#endif

#ifndef UI_SIGNING_KWSIGNVERIFYRESULTDLG_H
#define UI_SIGNING_KWSIGNVERIFYRESULTDLG_H

#include <QVector>

#include "document/SealRecords.h"
#include "ui/widgets/KWDialog.h"

class QFormLayout;
class QLabel;
class QListWidget;
class QPushButton;
class QYMarkLabel;

// What a check found, a signature at a time: the verdict first, then who signed, when, and with which seal.
class KW_EXPORT KWSignVerifyResultDlg : public KWDialog {
    Q_OBJECT
public:
    KWSignVerifyResultDlg(
        bool batch, QWidget *parent); // batch: with a list of all. Deletes itself when closed

    bool setSignatures(const QVector<stSignVerifyInfo> &reports); // false: nothing to show, delete it

private:
    void showEntry(int index);
    void showSeal(const stSignVerifyInfo &report);
    void showCertificate(const stSignVerifyInfo &report, bool sealed);
    void addSigning(const stSignVerifyInfo &report, const char *timeCaption);
    void showTimestamp(const stSignVerifyInfo &report);
    void addHeading(const char *text);
    void addFact(const char *name, const QString &value); // left out when empty
    void openCertificate();

    QVector<stSignVerifyInfo> m_reports;
    int m_current = -1;
    QListWidget *m_list;
    QWidget *m_band;
    QLabel *m_icon, *m_verdict;
    QWidget *m_facts = nullptr;
    QFormLayout *m_form = nullptr;
    QWidget *m_room; // for the facts
    QYMarkLabel *m_picture;
    QPushButton *m_certificate;
};

#endif

// What every seal dialog asks for: whose seals, which one, and the PIN of its key.
#ifndef UI_SIGNING_SEALPANEL_H
#define UI_SIGNING_SEALPANEL_H

#include <QSettings>
#include <QWidget>

#include "base/KWExport.h"
#include "document/SealRecords.h"

class IKWOESManager;
class QCheckBox;
class QComboBox;
class QFormLayout;
class QLabel;
class KWPictureStrip;
class PinRow;
struct stOESInfo;

// What the user chose last in a seal dialog. Keys: "DefSysCfg/sign/...", "DefSysCfg/scansign/...".
class SealSettings : public QSettings {
public:
    explicit SealSettings(const char *file = "deflautCfg.ini");

    // The seal's place in the provider's list, where another company's may stand tomorrow: its identifier is
    // kept, too. -1: it is gone.
    int seal(const QString &key, const stOESInfo *provider) const;
    void keepSeal(const QString &key, const stOESInfo *provider, int place);
};

class SealPanel : public QWidget {
    Q_OBJECT
public:
    SealPanel(bool chooseProvider, QWidget *parent);

    virtual void setPageCount(int count) { m_pageCount = count; }
    virtual void leaveOutPlaces() { } // where the seal goes is known
    void leaveOutClosing();           // nothing is signed with it
    int sealCount() const;
    // Checks what was chosen, unlocks the key and keeps the choice for the next time. False: the panel says
    // why not.
    bool confirm();
    virtual stSealData sealRecord() const;

signals:
    void confirmed(); // as with the OK button

protected:
    // Empty: nothing speaks against the choice.
    virtual QString objection() { return QString(); }
    virtual void keepChoice(QSettings *) { }
    QFormLayout *ownRows() const { return m_ownRows; } // between the seals and the PIN
    int pageCount() const { return m_pageCount; }
    void focusInEvent(QFocusEvent *event) override;
    void keyPressEvent(QKeyEvent *event) override;
    void ready(); // once all rows stand

private:
    void onProviderChosen();
    void switchUser();
    void showProvider();
    void showUser(const QString &name);
    void onSealChosen();
    bool refuse(const QString &why);
    stOESInfo *provider() const;

    IKWOESManager *m_manager;
    const bool m_choosesProvider;
    int m_pageCount = 0;
    QComboBox *m_providers;
    QLabel *m_user, *m_error;
    KWPictureStrip *m_seals;
    QFormLayout *m_ownRows;
    PinRow *m_pin;
    QCheckBox *m_closedSeal;
};

#endif

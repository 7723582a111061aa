// The PIN of a key, asked for in a dialog.
#ifndef UI_SIGNING_PINROW_H
#define UI_SIGNING_PINROW_H

#include <QWidget>

class QCheckBox;
class QLineEdit;
struct stOESInfo;

class PinRow : public QWidget {
    Q_OBJECT
public:
    explicit PinRow(QWidget *parent = nullptr);

    // Hidden for one who knows the PIN himself. `known`: where the user had none remembered here.
    void setProvider(stOESInfo *provider, const QString &known = QString());
    void setKeyOf(const QByteArray &id); // of the provider's seal or certificate that is to sign
    void type(QKeyEvent *event); // begins the PIN anew
    // Unlocks that key. Empty: done, else what speaks against it.
    QString unlock();

signals:
    void edited();

private:
    stOESInfo *m_provider = nullptr;
    QByteArray m_id;
    QString m_key, m_known;
    QLineEdit *m_pin;
    QCheckBox *m_remember;
};

#endif

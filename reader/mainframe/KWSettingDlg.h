// The reader's settings: seals, saving, and how a document first shows.
#ifndef READER_MAINFRAME_KWSETTINGDLG_H
#define READER_MAINFRAME_KWSETTINGDLG_H

#include <QHash>
#include <QVariant>

#include "ui/widgets/KWDialog.h"

class IKWSetting;
class QCheckBox;
class QComboBox;
class QFormLayout;
class QPushButton;

class KWSettingDlg : public KWDialog {
    Q_OBJECT
public:
    KWSettingDlg(QWidget *parent, IKWSetting *setting, const QStringList &providers, const QString &provider);

    QVariantMap values() const; // host settings by name
    QString provider() const;

private:
    void addChoice(QFormLayout *form, const QString &name, const QString &label, const QStringList &texts);
    void addCheck(QFormLayout *form, const QString &name, const QString &text);
    void chooseColour();
    void showColour();

    IKWSetting *m_setting;
    QComboBox *m_provider;
    QHash<QString, QComboBox *> m_choices; // the index is the value
    QHash<QString, QCheckBox *> m_checks;
    QPushButton *m_colour;
    QString m_colourName;
};

#endif

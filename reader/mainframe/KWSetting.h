// The host settings of one main window, or their start values.
#ifndef READER_MAINFRAME_KWSETTING_H
#define READER_MAINFRAME_KWSETTING_H

#include <QMap>

#include "base/IKWSetting.h"

class KWSetting : public IKWSetting {
    Q_OBJECT
public:
    explicit KWSetting(QObject *parent = nullptr); // the built-in start values
    KWSetting(IKWSetting *startValues, QObject *parent);

    static QStringList names();

    QVariant value(const QString &name) override { return m_values.value(name); }
    void setValue(const QString &name, const QVariant &value) override;

private:
    QMap<QString, QVariant> m_values;
};

#endif

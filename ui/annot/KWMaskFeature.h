#ifndef UI_ANNOT_KWMASKFEATURE_H
#define UI_ANNOT_KWMASKFEATURE_H

#include "ui/frame/KWFrameFeature.h"

// Display masks cover what the window shows, and not what lies below. Before such a document goes a way on
// which that goes along, its user is told, and may make a copy without it.
class KW_EXPORT KWMaskFeature : public KWFrameFeature {
    Q_OBJECT
public:
    using KWFrameFeature::KWFrameFeature;

    void changeControls(KWControlTable *all) override;
    bool maySave() override;
    bool maySeal(); // asked before the user chooses a seal
    bool mayReadFile(const QString &verb) override { return mayLeaveMasks(verb); }

protected:
    struct Road {
        const char *control, *verb;
    };
    virtual QVector<Road> roads() const; // on which it goes along, beside saving
    virtual bool hasMasks() = 0;
    virtual QString whatMasksAre() const = 0;
    virtual bool writeMaskedCopy(const QString &path) = 0;

    void maskAdded() { m_accepted.clear(); }
    bool mayLeaveMasks(const QString &verb); // behind, in this window; empty: only offers the copy
    bool mayLoseMasks();

private:
    void saveMasked();

    QStringList m_accepted; // verbs, for the masks that are there
};

#endif

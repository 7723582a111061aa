#ifndef READER_FRAMES_PDF_DISPLAYMASKFEATURE_H
#define READER_FRAMES_PDF_DISPLAYMASKFEATURE_H

#include <memory>
#include <mutex>

#include "base/KWProgress.h"
#include "ui/annot/KWMaskFeature.h"

class DisplayMasks;

// Masks over the pages of a PDF window, and the copy that has them burnt in.
class DisplayMaskFeature : public KWMaskFeature {
    Q_OBJECT
public:
    using KWMaskFeature::KWMaskFeature;

    KWCommandTable commands() override;
    KWControlTable controls() override;
    void changeControls(KWControlTable *all) override;
    void updateControls(int parts) override;
    void partsMade() override;
    bool mayClose() override { return mayLoseMasks(); }
    void documentEnds() override;

    bool saveFileWithDispMask(const QString &path);

protected:
    QVector<Road> roads() const override;
    bool hasMasks() override;
    QString whatMasksAre() const override;
    bool writeMaskedCopy(const QString &path) override { return saveFileWithDispMask(path); }

private:
    void tellOnce();

    DisplayMasks *m_masks = nullptr;
    bool m_told = false;                    // what masks are not
    std::shared_ptr<KWProgress> m_progress; // of the copy that was begun last
    std::mutex m_saving;                    // held while one is written
};

#endif

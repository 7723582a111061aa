#ifndef READER_FRAMES_PDF_DISPLAYMASKFEATURE_H
#define READER_FRAMES_PDF_DISPLAYMASKFEATURE_H

#include <memory>
#include <mutex>

#include "base/KWProgress.h"
#include "ui/frame/KWFrameFeature.h"

class DisplayMasks;

// Masks over the pages of a PDF window, and the copy that has them burnt in.
class DisplayMaskFeature : public KWFrameFeature {
    Q_OBJECT
public:
    using KWFrameFeature::KWFrameFeature;

    KWCommandTable commands() override;
    KWControlTable controls() override;
    void changeControls(KWControlTable *all) override;
    void partsMade() override;
    bool maySave() override;
    void documentEnds() override;

    bool saveFileWithDispMask(const QString &path);

private:
    void tellOnce();
    bool mayLeaveMasks(const QString &verb); // behind, in this window
    void saveMasked();

    DisplayMasks *m_masks = nullptr;
    QStringList m_accepted;                 // verbs, for the masks that are there
    bool m_told = false;                    // what masks are not
    std::shared_ptr<KWProgress> m_progress; // of the copy that was begun last
    std::mutex m_saving;                    // held while one is written
};

#endif

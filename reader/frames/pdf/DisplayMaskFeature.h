#ifndef READER_FRAMES_PDF_DISPLAYMASKFEATURE_H
#define READER_FRAMES_PDF_DISPLAYMASKFEATURE_H

#include <atomic>
#include <mutex>

#include "ui/window/KWFrameFeature.h"

class DisplayMasks;

// Masks over the pages of a PDF window, and the copy that has them burnt in.
class DisplayMaskFeature : public KWFrameFeature {
    Q_OBJECT
public:
    using KWFrameFeature::KWFrameFeature;

    KWCommandTable commands() override;
    KWControlTable controls() override;
    void partsMade() override;
    void documentEnds() override;

    bool saveFileWithDispMask(const QString &path);

private:
    DisplayMasks *m_masks = nullptr;
    std::atomic<bool> m_stopped{ false };
    std::mutex m_saving; // held while a copy is written
};

#endif

// New documents, conversion, splitting, merging and export from the window of a document.
#ifndef UI_JOBS_KWJOBSFEATURE_H
#define UI_JOBS_KWJOBSFEATURE_H

#include "ui/frame/KWFrameFeature.h"

class KW_EXPORT KWJobsFeature : public KWFrameFeature {
    Q_OBJECT
public:
    using KWFrameFeature::KWFrameFeature;

    KWControlTable controls() override;

    bool createFromFiles(); // asks with the merge dialog

private:
    QString suffix() const; // of new documents: they are of this one's kind
    bool createFromFile();  // asks for the file
    bool openUntitled(const QString &path);
};

#endif

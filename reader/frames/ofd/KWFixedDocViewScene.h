#ifndef READER_FRAMES_OFD_KWFIXEDDOCVIEWSCENE_H
#define READER_FRAMES_OFD_KWFIXEDDOCVIEWSCENE_H

#include "ui/view/KWDocViewScene.h"

class IKWFixedChildFrame;

// The page view of an OFD window. Its object editor is a layer, which KWObjectEditFeature adds.
class KWFixedDocViewScene : public KWDocViewScene {
    Q_OBJECT
public:
    KWFixedDocViewScene(IKWMainWindow *window, IKWFixedChildFrame *frame, QWidget *parent);

public slots:
    void clearPrintArea();
};

#endif

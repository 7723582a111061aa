// What the windows of OFD and PDF documents can do: a line for each subject. This is the one place outside
// its own files that a new feature touches.
#include "ui/window/SharedFeatures.h"

#include "ui/annot/KWAnnotFeature.h"
#include "ui/jobs/KWExportFeature.h"
#include "ui/jobs/KWJobsFeature.h"
#include "ui/pages/KWPageEditFeature.h"
#include "ui/pages/KWPagesFeature.h"
#include "ui/panel/KWPropertiesFeature.h"
#include "ui/print/KWPrintFeature.h"
#include "ui/signing/KWAutoSealFeature.h"
#include "ui/signing/KWProtectionFeature.h"
#include "ui/signing/KWSealingFeature.h"
#include "ui/signing/KWVerifyingFeature.h"
#include "ui/stamp/KWMarksFeature.h"
#include "ui/stamp/KWStampFeature.h"
#include "ui/view/KWTextFeature.h"
#include "ui/window/KWDamageFeature.h"
#include "ui/window/KWFixedChildFrame.h"
#include "ui/window/KWMenuFeature.h"

void addSharedFeatures(KWFixedChildFrame *frame)
{
    frame->addFeature(new KWMenuFeature(frame));
    frame->addFeature(new KWPagesFeature(frame));
    frame->addFeature(new KWTextFeature(frame));
    frame->addFeature(new KWMarksFeature(frame));
    frame->addFeature(new KWExportFeature(frame));
    frame->addFeature(new KWJobsFeature(frame));
    frame->addFeature(new KWPageEditFeature(frame));
    frame->addFeature(new KWAnnotFeature(frame));
    frame->addFeature(new KWPropertiesFeature(frame));
    frame->addFeature(new KWPrintFeature(frame));
    frame->addFeature(new KWSealingFeature(frame));
    frame->addFeature(new KWVerifyingFeature(frame));
    frame->addFeature(new KWAutoSealFeature(frame));
    frame->addFeature(new KWProtectionFeature(frame));
    frame->addFeature(new KWStampFeature(frame));
    frame->addFeature(new KWDamageFeature(frame)); // its bar stands above that of the verdicts
}

/*
 * Lets a window's frame receive its shared features in one call.
 */
#ifndef UI_WINDOW_SHAREDFEATURES_H
#define UI_WINDOW_SHAREDFEATURES_H

class KWFixedChildFrame;

void addSharedFeatures(KWFixedChildFrame *frame);

#endif

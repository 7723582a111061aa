// What a screen reader learns of the page view: the page's number and its text.
#ifndef UI_VIEW_ACCESSIBLEPAGES_H
#define UI_VIEW_ACCESSIBLEPAGES_H

class KWDocViewScene;

void makeAccessible(KWDocViewScene *view);

#endif

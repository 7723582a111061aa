// Some documents may be printed a few times only: how often that was done by this user.
#ifndef UI_PRINT_PRINTEDCOPIES_H
#define UI_PRINT_PRINTEDCOPIES_H

class IKWDocument;

int copiesLeft(IKWDocument *document); // -1: any number
void countCopies(IKWDocument *document, int copies);

#endif

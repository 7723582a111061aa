// Marks what a library shows to the others; everything else stays hidden.
#ifndef BASE_KWEXPORT_H
#define BASE_KWEXPORT_H

#define KW_EXPORT __attribute__((visibility("default")))

#endif

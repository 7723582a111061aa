// Prints one document for the parent process.
#ifndef PROGRAMS_PAGEWELLPRINTER_PRINTJOB_H
#define PROGRAMS_PAGEWELLPRINTER_PRINTJOB_H

struct PrintRequest;

enum PrintResult { NotPrinted = 0, Printed = 1, NoDocument = 3 }; // the program's exit codes

// Asks the user how, unless a preset says it, and tells him what went wrong. Comes back when it is printed.
PrintResult printForParent(PrintRequest request);

#endif

// What every program does once its application object stands.
#ifndef PROGRAMS_COMMON_PROGRAMSTART_H
#define PROGRAMS_COMMON_PROGRAMSTART_H

void prepareProgram();

#endif

// The store of the tests: the key UK00000001 and the account "ceshi".
#ifndef TESTS_PROGRAMS_STORE_H
#define TESTS_PROGRAMS_STORE_H

constexpr char storePin[] = "24\"68\\10";

#endif

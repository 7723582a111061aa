/* The seal provider in $KW_REAL_PROVIDER, which does as told by the file $KW_NASTY: "OES_Sign hang" lets this
   entry hang for as long as that stands there ($KW_NASTY.hangs exists meanwhile), "ask" start a program and
   wait for it, "fail" lets it fail, "slow" answer after a second, and "nonsense" answer lengths that cannot
   be. */
#include <dlfcn.h>
#include <spawn.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/wait.h>
#include <unistd.h>

#include "engine/table/oes_entries.h"

/* Wraps a real seal library behind exported functions of the same names. A call first asks the
   order file what its entry shall do, then fails, hands out an impossible length, or passes its
   arguments on unchanged. ENTRY builds these functions from a name, a parameter list, an argument
   list and the length to spoil. The order file is read anew for each question, so a test can
   change the behaviour between calls and end a hang while the call is still running. */
#define EXPORT __attribute__((visibility("default")))
enum { FINE, FAIL, NONSENSE };

/* Matches the whole first line against the two words joined by one space, so the file holds one
   order at a time. A file that cannot be opened means no order. */
static int is_told(const char *entry, const char *how)
{
    char line[100] = "", wanted[100];
    FILE *file = fopen(getenv("KW_NASTY") ? getenv("KW_NASTY") : "", "r");
    if (!file)
        return 0;
    /* An empty file counts as an empty line, which matches no order since a wanted text has at
       least its space. */
    if (!fgets(line, sizeof line, file))
        line[0] = 0;
    fclose(file);
    /* fgets keeps the newline; without one, strcspn gives the end of the text, so both forms
       compare alike. */
    line[strcspn(line, "\n")] = 0;
    snprintf(wanted, sizeof wanted, "%s %s", entry, how);
    return strcmp(line, wanted) == 0;
}

/* Waits here, in the caller's thread, and tells ENTRY how to go on. An entry without an order
   costs five looks at the file and yields FINE. */
static int behave(const char *entry)
{
    if (is_told(entry, "slow"))
        sleep(1);
    if (is_told(entry, "hang")) {
        char mark[4096];
        /* With the orders in /tmp/n the mark is /tmp/n.hangs; it tells a test that the call has
           really got here. */
        snprintf(mark, sizeof mark, "%s.hangs", getenv("KW_NASTY"));
        fclose(fopen(mark, "w"));
        /* Looks again every 20 ms, so a changed or deleted order file frees the call soon
           afterwards. A freed call still fails and does not reach the real library. */
        while (is_told(entry, "hang"))
            usleep(20000);
        remove(mark);
        return FAIL;
    }
    if (is_told(entry, "ask")) {
        char *const program[] = { "sleep", "60", NULL }, *const nothing[] = { NULL };
        pid_t child;
        /* The child's number is set only when the start succeeded, so waiting depends on that. The
           wait lasts until the child ends, a minute if nobody stops it. */
        if (posix_spawnp(&child, program[0], NULL, NULL, program, nothing) == 0)
            waitpid(child, NULL, 0);
        return FAIL;
    }
    return is_told(entry, "fail") ? FAIL : is_told(entry, "nonsense") ? NONSENSE : FINE;
}

/* Loads the library at the first call and keeps the handle; a failed load is tried again next
   time. RTLD_LOCAL keeps its names, equal to those exported here, out of the global scope. */
static void *real(const char *entry)
{
    static void *library;
    if (!library)
        library = dlopen(getenv("KW_REAL_PROVIDER"), RTLD_NOW | RTLD_LOCAL);
    return library ? dlsym(library, entry) : NULL;
}

/* IN(seal) becomes "seal, seal_len", the pair that the parameter macros declare. */
#define IN(n) n, n##_len
/* The parameter list serves twice, for the function and for the pointer type it calls through, so
   both signatures agree. An entry that the real library lacks returns the same code as an ordered
   failure. With NULL as answer_length there is nothing to spoil, and "nonsense" goes on to the
   real function. */
#define ENTRY(name, parameters, arguments, answer_length)                                                    \
    EXPORT int name parameters                                                                               \
    {                                                                                                        \
        int *length = answer_length;                                                                         \
        const int how = behave(#name);                                                                       \
        int(*entry) parameters = (int(*) parameters)real(#name);                                             \
        if (how == FAIL || !entry)                                                                           \
            return 0x0D003007;                                                                               \
        if (how == NONSENSE && length) {                                                                     \
            *length = -7;                                                                                    \
            return 0;                                                                                        \
        }                                                                                                    \
        return entry arguments;                                                                              \
    }

/* Where several values are handed out, just the length named last is spoiled, here name_len; the
   others stay untouched. */
ENTRY(OES_GetProviderInfo, (OES_OUT(name), OES_OUT(company), OES_OUT(version), OES_OUT(extend)),
    (IN(name), IN(company), IN(version), IN(extend)), name_len)
ENTRY(OES_GetSealList, (OES_OUT(list)), (IN(list)), list_len)
ENTRY(OES_GetSeal, (OES_IN(id), OES_OUT(seal)), (IN(id), IN(seal)), seal_len)
ENTRY(OES_GetSealImage, (OES_IN(seal), int render, OES_OUT(picture), int *width, int *height),
    (IN(seal), render, IN(picture), width, height), picture_len)
ENTRY(OES_GetSealInfo,
    (OES_IN(seal), OES_OUT(id), OES_OUT(version), OES_OUT(vender), OES_OUT(type), OES_OUT(name),
        OES_OUT(certificate), OES_OUT(start), OES_OUT(end), OES_OUT(date), OES_OUT(signer), OES_OUT(method)),
    (IN(seal), IN(id), IN(version), IN(vender), IN(type), IN(name), IN(certificate), IN(start), IN(end),
        IN(date), IN(signer), IN(method)),
    id_len)
ENTRY(OES_GetSignDateTime, (OES_OUT(time)), (IN(time)), time_len)
ENTRY(OES_GetSignMethod, (OES_OUT(method)), (IN(method)), method_len)
ENTRY(OES_GetDigestMethod, (OES_OUT(method)), (IN(method)), method_len)
ENTRY(OES_Sign,
    (OES_IN(seal), OES_IN(property), OES_IN(digest), OES_IN(method), OES_IN(time), OES_OUT(value)),
    (IN(seal), IN(property), IN(digest), IN(method), IN(time), IN(value)), value_len)
ENTRY(OES_Verify,
    (OES_IN(seal), OES_IN(property), OES_IN(digest), OES_IN(method), OES_IN(time), OES_IN(value), int online),
    (IN(seal), IN(property), IN(digest), IN(method), IN(time), IN(value), online), NULL)
ENTRY(OES_CancelSeal, (OES_IN(value)), (IN(value)), NULL)
ENTRY(OES_GetErrMessage, (unsigned long code, OES_OUT(text)), (code, IN(text)), text_len)
ENTRY(OES_Login, (OES_IN(pin)), (IN(pin)), NULL)
ENTRY(OES_Logout, (void), (), NULL)
ENTRY(OES_SetFileType, (int type), (type), NULL)
ENTRY(OES_CheckCertStatus, (const char *certificate, const char *time), (certificate, time), NULL)
ENTRY(OES_HandWrite, (OES_SEAL_TEXTS),
    (IN(es_id), IN(name), IN(type), IN(image_data), IN(image_type), IN(width), IN(height), IN(create_date),
        IN(creator), IN(valid_begin), IN(valid_end), IN(seal_data_type), IN(seal_data_b64)),
    es_id_len)

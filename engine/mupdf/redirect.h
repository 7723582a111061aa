#ifndef ENGINE_MUPDF_REDIRECT_H
#define ENGINE_MUPDF_REDIRECT_H

// Declares both names of a redirected function (redirections.txt) as the library's header has it. So the
// compiler tells when another version wants other arguments.
#define KW_REDIRECT(function) extern "C" decltype(function) __real_##function, __wrap_##function

#endif

#include "Platform/Exit.h"

#include <cstdio>
#include <cstdlib>

#include <unistd.h>

#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/lsan_interface.h>
#endif

namespace Corvane::Platform
{

void Exit(int code)
{
    fflush(stdout);
    fcloseall(); // files of scripts; unlike fflush it waits for no thread that is reading
#ifdef __SANITIZE_ADDRESS__
    __lsan_do_leak_check(); // ends the program itself when it finds something
#endif
    _exit(code);
}

namespace
{

/// Exit handlers run newest first, so those of a driver that is loaded later would take it apart under the thread that
/// draws. What the exiting thread owns goes before all of them: this makes our handler the newest once more.
struct ExitCatcher
{
    ExitCatcher() { Register(); }
    ~ExitCatcher() { Register(); }

    static void Register()
    {
        on_exit([](int code, void*) { Exit(code); }, nullptr);
    }
};

}

void CatchNormalExit()
{
    thread_local const ExitCatcher catcher;
}

}
